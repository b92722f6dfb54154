#pragma once

#include <functional>
#include <string>

#include "client/framework/Singleton.h"
#include "engine/device/Java.h"

namespace Telvo::VR::Vask {

/// Requests login data and images from the application on the user's own phone. Only works if the client
/// itself runs on a phone in the cloud. Callbacks run on the main thread.
///
///     CloudPhoneManager& phone = CloudPhoneManager::Instance();
///     phone.OnGotLoginInfo = [&] { SignIn(phone.sessionKavro); };
///     phone.Call_Init();
///     phone.RequestLoginInfo();
class CloudPhoneManager : public Singleton<CloudPhoneManager> {
public:
    bool IsCloudEnv = false;
    /// Each callback may replace itself while it runs.
    std::function<void()> OnGotLoginInfo, OnGotImageInfo, OnError;
    /// For scripts only: the client neither sets nor calls this callback.
    std::function<void(const std::string&)> OnGotInfo;
    /// The user's login cookie, received from the user's phone. It's a secret, and isn't stored anywhere
    /// else.
    std::string sessionKavro;
    std::string imageUrl;

    /// Checks whether the client runs on a phone in the cloud instead of the user's own phone, and stores the
    /// result in IsCloudEnv. If so, subscribes to the replies from the user's phone, but only once, even if
    /// this is called again.
    void Call_Init();
    bool CheckIsCloudEnv(const engine::JavaObject& context);
    void RequestLoginInfo();
    void RequestCameraImageInfo();
    void RequestImageInfo();

private:
    void SendRequest(const char* request);
    engine::JavaObject MakeCallback();
    void OnReply(const std::string& jsonStr);

    engine::JavaObject m_service, m_callback;
};

/// Sends each of CloudPhoneManager's requests once, to test the setup of a cloud phone.
class OperationSdkTestMono : public engine::Component {
public:
    void OnCreated() override { CloudPhoneManager::Instance().Call_Init(); }
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(OperationSdkTestMono, (engine::Component), (), (), ())
};

}  // namespace Telvo::VR::Vask
