#pragma once

#include "client/entrance/login/ILoginService.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Login::PhoneNum {

/// Signs the user in at the client's own back end, with a phone number and a code instead of the account SDK.
/// Remembers the account. This service isn't in use: Tessera::LoginService is registered instead.
class LoginService : public ILoginService {
public:
    static void Init();
    static void UnInit();

    /// Signs in without a window if the back end still accepts the remembered account. Otherwise, opens the
    /// login window.
    void Login() override;
    bool IsLogin() override;
    void Logout() override;
    QEL::Login::VerifyResult& VerifyResult() override { return m_verifyResult; }
    QEL::Login::EventCenter& EventCenter() override { return m_eventCenter; }

    /// Closes the login window if it's open.
    void Clean();

private:
    void CheckRememberedAccount(const std::string& accountId, const std::string& token, int signInNumber);
    void OpenWindow();
    void OnLoginEvent(EventType type, const engine::Payload& payload);

    QEL::Login::VerifyResult m_verifyResult;
    QEL::Login::EventCenter m_eventCenter;
    engine::Ref<engine::SceneObject> m_window;
};

/// Creates the service. This class has no Provider() function, so ServiceManager doesn't register it.
class LoginServiceFetcher : public APPFramework::Core::CachedServiceFetcher<ILoginService> {
protected:
    std::shared_ptr<ILoginService> CreateService() override { return std::make_shared<LoginService>(); }
};

}  // namespace Telvo::Zuzi::QEL::Login::PhoneNum
