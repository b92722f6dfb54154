#pragma once

#include "client/entrance/login/ILoginService.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Login::Tessera {

/// Signs the user in at the account service. On phones, the account SDK shows its own sign-in screen. On
/// other devices, a login window asks for a phone number and a code, which Account passes on to the SDK. On
/// desktops, this window also shows a QR code, with which the user can sign in by phone.
class LoginService : public ILoginService {
public:
    /// Sets up the account SDK. Call this before the first sign-in, once the device's Java classes are
    /// available.
    static void Init();
    static void UnInit();

    void Login() override;
    bool IsLogin() override;
    void Logout() override;
    QEL::Login::VerifyResult& VerifyResult() override { return m_verifyResult; }
    QEL::Login::EventCenter& EventCenter() override { return m_eventCenter; }

    /// Closes the login window if it's open.
    void Clean();

private:
    void OpenWindow();
    void ShowWebLogin();
    void OnLoginEvent(EventType type, const engine::Payload& payload);

    QEL::Login::VerifyResult m_verifyResult;
    QEL::Login::EventCenter m_eventCenter;
    engine::Ref<engine::SceneObject> m_window;
};

}  // namespace Telvo::Zuzi::QEL::Login::Tessera
