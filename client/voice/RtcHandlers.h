#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {
class NetworkAvatar;
}

namespace Telvo::Zuzi::QEL::Rtc {

/// Lets the user hear another player who is near enough. This component is on that player's avatar.
class RtcOtherPlayerHandler : public engine::Component {
public:
    void OnStarted() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RtcOtherPlayerHandler, (engine::Component), (), (), ())

private:
    void UpdateSubscription();
    void Unsubscribe();

    engine::Ref<MetaCore::NetworkAvatar> _networkAvatar;
    /// The player's id, stored when the player first comes near enough to be heard. This component needs its
    /// own copy, because the avatar may be destroyed first.
    std::optional<uint64_t> cachedPlayerId;
    /// Time when this component last checked the distance, in seconds of real time.
    double lastUpdateTime = 0;
};

/// Lets the user hear the speakers of a meeting from any distance. RtcManager creates the only instance.
class RtcMeetingSpeakerHandler : public engine::Component {
public:
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RtcMeetingSpeakerHandler, (engine::Component), (), (), ())

private:
    /// The meeting's speakers at the last check. The next check compares the current speakers with this list,
    /// to find those who were removed.
    std::vector<int64_t> m_previousSpeakers;
    /// Time when the list of speakers was last checked, in seconds of real time.
    double lastUpdateTime = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
