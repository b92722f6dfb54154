#pragma once

#include "client/entrance/login/ILoginService.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Login::PhoneNum {

/// Signs in with phone number and code at the client's own back end, without the account SDK, and remembers
/// the account. No fetcher of it is registered: the account service's provider serves instead.
class LoginService : public ILoginService {
public:
    static void Init();
    static void UnInit();

    /// Silently, when the back end still knows the remembered account.
    void Login() override;
    bool IsLogin() override;
    void Logout() override;
    QEL::Login::VerifyResult& VerifyResult() override { return m_verifyResult; }
    QEL::Login::EventCenter& EventCenter() override { return m_eventCenter; }

    /// Closes the login window that is open.
    void Clean();

private:
    void OpenWindow();
    void OnLoginEvent(EventType type, const engine::Payload& payload);

    QEL::Login::VerifyResult m_verifyResult;
    QEL::Login::EventCenter m_eventCenter;
    engine::Ref<engine::SceneObject> loginUIObject;
};

/// Without a key, so that no walk over a module's fetchers finds it.
class LoginServiceFetcher : public APPFramework::Core::CachedServiceFetcher<ILoginService> {
protected:
    std::shared_ptr<ILoginService> CreateService() override { return std::make_shared<LoginService>(); }
};

}  // namespace Telvo::Zuzi::QEL::Login::PhoneNum
