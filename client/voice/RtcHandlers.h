#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {
class NetworkAvatar;
}

namespace Telvo::Zuzi::QEL::Rtc {

/// Has another player heard while near enough. Stands on that player's avatar and lives as long.
class RtcOtherPlayerHandler : public engine::Component {
public:
    void OnStarted() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RtcOtherPlayerHandler, (engine::Component), (), (), ())

private:
    void Check();
    void Unsubscribe();

    engine::Ref<MetaCore::NetworkAvatar> _networkAvatar;
    /// Who was subscribed: an avatar's id may be gone before the handler.
    std::optional<uint64_t> cachedPlayerId;
    /// Of real time.
    double lastUpdateTime = 0;
};

/// Has the speakers of a meeting heard, wherever they are. RtcManager has the one.
class RtcMeetingSpeakerHandler : public engine::Component {
public:
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RtcMeetingSpeakerHandler, (engine::Component), (), (), ())

private:
    /// As of the last check.
    std::vector<int64_t> m_speakers;
    /// Of real time.
    double lastUpdateTime = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
