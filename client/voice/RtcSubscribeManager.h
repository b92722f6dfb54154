#pragma once

#include <cstdint>
#include <vector>

#include "client/framework/Singleton.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::Rtc {

namespace Protocol {
class INearRoomRtcService;
}

/// Keeps the list of players whom the user should hear in the near room (see RtcClient). Passes changes on to
/// the room once a second.
///
/// The number of nearby players is limited: when the limit is reached, further players are ignored until a
/// place is free. There's no limit for speakers of a meeting, and a speaker never counts as a nearby player.
/// While the near room isn't joined, the list stays empty.
class RtcSubscribeManager : public VR::Singleton2<RtcSubscribeManager> {
public:
    /// Direction, distance and volumes of a player's voice, in the units of INearRoomRtcService.
    struct SubscribeInfo {
        uint64_t userId = 0;
        float horiAngle = 0, vertAngle = 0, distance = 0;
        int32_t nearVolume = 0, mixerVolume = 0;
        /// The camera's rotation around the vertical axis when `horiAngle` was measured, in degrees.
        float viewAngleBefore = 0;
    };

    /// Lets the user hear a nearby player, or updates the direction and volume of a player who is heard
    /// already.
    void SubscribeNearby(uint64_t userId, float horiAngle, float vertAngle, float distance,
                         int32_t nearVolume, int32_t mixerVolume);
    void UnsubscribeNearby(uint64_t userId);
    /// Lets the user hear a speaker of a meeting, who then doesn't count as a nearby player any more.
    void SubscribeSpeaker(uint64_t userId, int32_t nearVolume, int32_t mixerVolume);
    void UnsubscribeSpeaker(uint64_t userId);
    // The next two functions take effect at once, not just with the next update of the room. They do nothing
    // while the near room isn't joined.
    void UnsubscribeAllNearby();
    void UnsubscribeAllSpeakers();

    // NearbyCount() returns how many nearby players the user hears at the moment. TotalSubscribeCount() adds
    // the speakers of a meeting.
    int32_t NearbyCount() const { return static_cast<int32_t>(m_nearby.subscribed.size()); }
    int32_t TotalSubscribeCount() const {
        return NearbyCount() + static_cast<int32_t>(m_speakers.subscribed.size());
    }

    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RtcSubscribeManager, (VR::Singleton2<RtcSubscribeManager>), (), (), ())

private:
    struct Group {
        /// The group's name in the log.
        const char* name;
        /// `wanted`: the players whom the user should hear. `subscribed`: those to whom the near room was
        /// subscribed at its last update. Both identify players by their network ids.
        engine::OrderedMap<uint64_t, SubscribeInfo> wanted;
        std::vector<uint64_t> subscribed;
    };

    bool IsWanted(uint64_t userId) const {
        return m_speakers.wanted.Has(userId) || m_nearby.wanted.Has(userId);
    }
    void UpdateSubscriptions();
    void UnsubscribeUnwanted(Group& group, Protocol::INearRoomRtcService& room) const;
    static void SubscribeWanted(Group& group, int32_t volumePercent, Protocol::INearRoomRtcService& room);
    static void UnsubscribeAll(Group& group);

    Group m_speakers{"Speaker", {}, {}}, m_nearby{"Nearby", {}, {}};
    /// Time when `m_speakers` and `m_nearby` were last passed on to the near room, in seconds of real time.
    double lastUpdateTime = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
