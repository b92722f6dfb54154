#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "client/core/IMetaLogic.h"

namespace QELBase::Plugin {

/// Starts the native core, which handles the network traffic of all native libraries, and updates it in every
/// frame. During this update, the libraries deliver their responses and events.
///
/// The boot component adds a MainEntry, fills in the settings and runs Init(). When the MainEntry is
/// destroyed, it shuts the native core down. There is only one native core in the process, so don't create a
/// second MainEntry. Main thread only.
class MainEntry : public engine::Component {
public:
    using Text = std::optional<std::string>;

    // Settings for the native core, passed on unchanged as FrameOptions.
    Text platform;
    /// The next two are the key pair for the back end. Never log them.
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
    /// The next two set whether the native core writes a log, and its log level.
    Text log = "0";
    Text logLevel = "-1";
    Text metaCapabilityDomain = "";

    /// Starts the native core. After a failure, runs `onError`, waits two seconds and tries again, until a
    /// start succeeds.
    engine::Task<> Init(Telvo::Zuzi::QEL::MetaCore::IMetaLogic::ONINITQELBASEERROR onError);

    /// Returns the data with which the server detects fraud, as JSON. Once Init() has been called, Setrisk()
    /// also sends each change to the native core.
    const Text& risk() const { return _risk; }
    void Setrisk(Text risk);

    void OnFrame() override;
    void OnDestroyed() override;

    /// Writes a message of the native core to the client's log. To see these messages while debugging, pass
    /// this function to IFrameService::SetLogCallback().
    static void FrameLogCallback(int32_t level, const std::string& text);

    BOOST_DESCRIBE_CLASS(MainEntry, (engine::Component), (), (), ())

private:
    static void FrameInitCallback(int32_t code);

    Text _risk = "";
    /// Whether Init() has been called.
    bool _started = false;

    /// Result code of the last attempt to start the native core; 0 if the core is running.
    inline static int32_t s_resultCode = -1;
    /// Whether the native core has reported the result of its latest start.
    inline static bool s_hasResult = false;
};

}  // namespace QELBase::Plugin
