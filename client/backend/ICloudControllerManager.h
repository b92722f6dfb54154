#pragma once

#include <cstdint>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Delegate.h"
#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::CloudController::Protocol {

/// Status that callbacks get with each text. When the stream connects or breaks, a message without data is
/// posted on the message bus, with the name of the value as its topic.
enum class GRPCChannelStatusMsg { Connected = 0, Disconnected = 1 };
BOOST_DESCRIBE_ENUM(GRPCChannelStatusMsg, Connected, Disconnected)

struct IPEndPoint {
    /// IP address, not a host name.
    std::string Address;
    int32_t Port = 0;

    bool operator==(const IPEndPoint&) const = default;
};

/// Cloud control: the server sends named configuration texts when the client connects, and again whenever one
/// changes. Once the server has been silent for two seconds, the initial data counts as complete.
///
/// If the server hasn't sent a text, callbacks get an empty text with the status `Connected`. If the stream
/// breaks while a callback waits in GetCloudControl(), it gets an empty text with `Disconnected`. The service
/// doesn't reconnect by itself: if IsStarted() returns false, call Reconnect(). Use the service on the main
/// thread only; callbacks run there.
class ICloudControllerManager : public APPFramework::Protocol::IService {
public:
    using Callback = engine::Delegate<void(const std::string& text, GRPCChannelStatusMsg status)>;

    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"CloudStorage", "Cloud"}; }

    /// Connects to the server. `accessKey` and `secretKey` are the key pair that signs the request. The other
    /// texts describe the client and its device to the server.
    virtual void Init(const IPEndPoint& ipEndPoint, const std::string& accessKey,
                      const std::string& secretKey, const std::string& channel,
                      const std::string& clientVersion, const std::string& deviceId,
                      const std::string& osVersion, const std::string& platform, const std::string& stage,
                      const std::string& clientHotFixVersion) = 0;
    /// Ends the stream, and forgets all callbacks and all configuration texts that have arrived. Call this
    /// when the application ends, and don't use the service afterwards.
    virtual void Dispose() = 0;

    /// Calls `callBack` with every text that arrives for `configName`. If the text is known already, the
    /// first call happens before this function returns. If the server has sent its initial data without this
    /// text, `callBack` immediately gets an empty text.
    virtual void Subscribe(const std::string& configName, Callback callBack) = 0;
    /// Removes `callBack`. If it's subscribed several times, removes only the last subscription.
    virtual void UnSubscribe(const std::string& configName, const Callback& callBack) = 0;
    /// Calls `callBack` with the text for `configName`: immediately if it's known already, otherwise when it
    /// arrives.
    ///
    /// If the server's initial data doesn't contain the text, `callBack` gets an empty text when that data is
    /// complete. If it's complete already, `callBack` gets the empty text immediately, and is called again if
    /// the text arrives later.
    virtual void GetCloudControl(const std::string& configName, Callback callBack) = 0;
    /// Returns whether the text for `configName` has arrived. Also logs all texts that have arrived.
    virtual bool CheckHasConfig(const std::string& configName) = 0;
    /// Returns whether the text for `configName` is being downloaded or waits for its download.
    virtual bool CheckHasTaskURL(const std::string& configName) = 0;

    virtual void SwitchEnviroment(const IPEndPoint& newIpEndPoint) = 0;
    virtual void Disconnect() = 0;
    /// Forgets all configuration texts that have arrived, and opens a new stream, in which the server sends
    /// them again. If the old stream is still open, ends it.
    virtual void Reconnect() = 0;
    /// Returns whether the stream is open. The stream ends after an error, or when the server has sent
    /// everything.
    virtual bool IsStarted() = 0;
};

}  // namespace Telvo::Zuzi::QEL::CloudController::Protocol
