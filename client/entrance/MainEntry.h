#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "client/core/IMetaLogic.h"

namespace QELBase::Plugin {

/// Starts the native core and keeps it running: nothing of the network reaches the client but from inside its
/// frame step.
///
/// The boot component adds it, fills the settings and runs Init(). Its end shuts the native core down. The
/// core's state is the process's, so a second one beside it does next to nothing. Main thread only.
class MainEntry : public engine::Component {
public:
    using Text = std::optional<std::string>;

    // Settings, handed on as they are.
    Text platform;
    /// The pair of keys for the back end; never logged.
    Text ak;
    Text sk;
    Text env;
    Text dataPath;
    Text deviceId;
    Text deviceName;
    Text clientVersion;
    Text clientChannel = "";
    Text apiGatewayDomain = "";
    Text businessDomain = "";
    Text log = "0";
    Text logLevel = "-1";
    Text metaCapabilityDomain = "";

    /// Ends when the native core runs. After a failure it runs `onInitQELBaseError`, waits two seconds and
    /// tries again, without end.
    engine::Task<> Init(Telvo::Zuzi::QEL::MetaCore::IMetaLogic::ONINITQELBASEERROR onInitQELBaseError);

    /// The current risk facts as JSON; a change reaches the native core at once.
    const Text& risk() const { return _risk; }
    void Setrisk(Text risk);

    void OnFrame() override;
    void OnDestroyed() override;

    /// For IFrameService::SetLogCallback, when somebody wants to read along.
    static void FrameLogCallback(int32_t level, const std::string& text);

    BOOST_DESCRIBE_CLASS(MainEntry, (engine::Component), (), (), ())

private:
    static void FrameInitCallback(int32_t code);

    Text _risk = "";
    bool _started = false;

    /// The last answer of the native core; 0 while it runs.
    inline static int32_t errorCode = -1;
    /// The running attempt was answered.
    inline static bool callback = false;
};

}  // namespace QELBase::Plugin
