#pragma once

#include "client/entrance/login/ILoginService.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Login::Tessera {

/// Signs in with the account service. Phones show the account SDK's own sign-in; elsewhere a login window
/// asks for phone number and code, which Account hands to the SDK. Desktops also show a code that a phone
/// reads to confirm there.
class LoginService : public ILoginService {
public:
    /// Before anybody signs in; the device has to be there.
    static void Init();
    static void UnInit();

    void Login() override;
    bool IsLogin() override;
    void Logout() override;
    QEL::Login::VerifyResult& VerifyResult() override { return m_verifyResult; }
    QEL::Login::EventCenter& EventCenter() override { return m_eventCenter; }

    /// Closes the login window that is open.
    void Clean();

private:
    void OpenWindow();
    void ShowWebLogin();
    void OnLoginEvent(EventType type, const engine::Payload& payload);

    QEL::Login::VerifyResult m_verifyResult;
    QEL::Login::EventCenter m_eventCenter;
    engine::Ref<engine::SceneObject> loginUIObject;
};

}  // namespace Telvo::Zuzi::QEL::Login::Tessera
