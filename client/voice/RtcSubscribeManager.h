#pragma once

#include <cstdint>
#include <vector>

#include "client/framework/Singleton.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::Rtc {

namespace Protocol {
class INearRoomRtcService;
}

/// Whom the near room plays. Others say whom they want to hear; once a second the room is told what has
/// changed.
///
/// Speakers of a meeting come before players nearby, and only the latter are counted: the first ones keep
/// their places. While the near room isn't joined, nobody is wanted.
class RtcSubscribeManager : public VR::Singleton2<RtcSubscribeManager> {
public:
    /// Where a voice comes from and how loud; see INearRoomRtcService.
    struct SubscribeInfo {
        uint64_t userId = 0;
        float horiAngle = 0, vertAngle = 0, distance = 0;
        int32_t nearVolume = 0, mixerVolume = 0;
        /// Where the user looked when it was measured: degrees to the right.
        float look = 0;
    };

    void SubscribeNearby(uint64_t userId, float horiAngle, float vertAngle, float distance,
                         int32_t nearVolume, int32_t mixerVolume);
    void UnsubscribeNearby(uint64_t userId);
    void SubscribeSpeaker(uint64_t userId, int32_t nearVolume, int32_t mixerVolume);
    void UnsubscribeSpeaker(uint64_t userId);
    // At once, as long as the room is joined.
    void UnsubscribeAllNearby();
    void UnsubscribeAllSpeakers();

    // As the room has it.
    int32_t NearbyCount() const { return static_cast<int32_t>(m_nearby.subscribed.size()); }
    int32_t TotalSubscribeCount() const {
        return NearbyCount() + static_cast<int32_t>(m_speakers.subscribed.size());
    }

    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RtcSubscribeManager, (VR::Singleton2<RtcSubscribeManager>), (), (), ())

private:
    struct Group {
        /// For the log.
        const char* name;
        engine::OrderedMap<uint64_t, SubscribeInfo> wanted;
        std::vector<uint64_t> subscribed;
    };

    bool IsWanted(uint64_t userId) const {
        return m_speakers.wanted.Has(userId) || m_nearby.wanted.Has(userId);
    }
    void Reconcile();
    void DropUnwanted(Group& group, Protocol::INearRoomRtcService& room) const;
    static void Update(Group& group, int32_t volume, Protocol::INearRoomRtcService& room);
    static void UnsubscribeAll(Group& group);

    Group m_speakers{"Speaker", {}, {}}, m_nearby{"Nearby", {}, {}};
    /// Of real time.
    double lastUpdateTime = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
