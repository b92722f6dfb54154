#pragma once

#include <cstdint>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Delegate.h"
#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::CloudController::Protocol {

/// Comes with every configuration; its names are also the bus topics that tell of the stream.
enum class GRPCChannelStatusMsg { Connected = 0, Disconnected = 1 };
BOOST_DESCRIBE_ENUM(GRPCChannelStatusMsg, Connected, Disconnected)

struct IPEndPoint {
    /// A number, never a host's name.
    std::string Address;
    int32_t Port = 0;

    bool operator==(const IPEndPoint&) const = default;
};

/// Texts by name that the server pushes while the client runs.
///
/// An empty text with `Connected` means that this connection doesn't have the configuration, with
/// `Disconnected` that the stream broke before it came. Nothing reconnects by itself: whoever needs the
/// stream asks IsStarted() and calls Reconnect(). Main thread only, callbacks included.
class ICloudControllerManager : public APPFramework::Protocol::IService {
public:
    using Callback = engine::Delegate<void(const std::string& text, GRPCChannelStatusMsg status)>;

    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"CloudStorage", "Cloud"}; }

    /// `ak` and `sk` sign the connection; the other texts tell the server who is there.
    virtual void Init(const IPEndPoint& ipEndPoint, const std::string& ak, const std::string& sk,
                      const std::string& channel, const std::string& clientVersion,
                      const std::string& devicedId, const std::string& osVersion, const std::string& platform,
                      const std::string& stage, const std::string& clientHotFixVersion) = 0;
    /// For the application's end; the service isn't used again.
    virtual void Dispose() = 0;

    /// Hears every text of that name, beginning with a known one inside the call.
    virtual void Subscribe(const std::string& configName, Callback callBack) = 0;
    /// Ends the last subscription of this callback.
    virtual void UnSubscribe(const std::string& configName, const Callback& callBack) = 0;
    /// Answers a known text inside the call, any other once it is pushed. When the server seems to have said
    /// all, the answer is an empty text, and a later push calls once more.
    virtual void GetCloudControl(const std::string& configName, Callback callBack) = 0;
    virtual bool CheckHasConfig(const std::string& configName) = 0;
    /// True while the text of that name waits to be downloaded or is on its way.
    virtual bool CheckHasTaskURL(const std::string& configName) = 0;

    virtual void SwitchEnviroment(const IPEndPoint& newIpEndPoint) = 0;
    virtual void Disconnect() = 0;
    /// Forgets all texts and opens a new stream, whatever became of the old one.
    virtual void Reconnect() = 0;
    /// False once the stream has ended, in whatever way.
    virtual bool IsStarted() = 0;
};

}  // namespace Telvo::Zuzi::QEL::CloudController::Protocol
