#pragma once

#include <functional>
#include <string>

#include "client/framework/Singleton.h"
#include "engine/device/Java.h"

namespace Telvo::VR::Vask {

/// When the client runs on a phone in the cloud: asks the application on the user's own phone for what is
/// only there. Answers come on the main thread.
///
///     CloudPhoneManager& phone = CloudPhoneManager::Instance();
///     phone.OnGotLoginInfo = [&] { SignIn(phone.sessionKavro); };
///     phone.Call_Init();
///     phone.RequestLoginInfo();
class CloudPhoneManager : public Singleton<CloudPhoneManager> {
public:
    bool IsCloudEnv = false;
    /// Each may take itself away while it runs.
    std::function<void()> OnGotLoginInfo, OnGotImageInfo, OnError;
    /// For scripts among themselves.
    std::function<void(const std::string&)> OnGotInfo;
    /// Signs the user in. A secret: it's kept nowhere else.
    std::string sessionKavro;
    std::string imageUrl;

    /// Finds out where the client runs. Calling it again asks again and listens once.
    void Call_Init();
    bool CheckIsCloudEnv(const engine::JavaObject& context);
    void RequestLoginInfo();
    void RequestCameraImageInfo();
    void RequestImageInfo();

private:
    void Ask(const char* request);
    void Hear(const std::string& jsonStr);

    engine::JavaObject m_service, m_callback;
};

/// Asks for everything once, for whoever sets up a cloud phone.
class OperationSdkTestMono : public engine::Component {
public:
    void OnCreated() override { CloudPhoneManager::Instance().Call_Init(); }
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(OperationSdkTestMono, (engine::Component), (), (), ())
};

}  // namespace Telvo::VR::Vask
