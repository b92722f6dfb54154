#include "client/entrance/login/tessera/LoginService.h"

#include "client/backend/HttpProtocol.h"
#include "client/entrance/login/Utils.h"
#include "client/entrance/login/tessera/Account.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/framework/App.h"
#include "client/framework/device/TesseraManager.h"
#include "client/media/web/CommonWebView.h"

namespace Telvo::Zuzi::QEL::Login::Tessera {

using APPFramework::Utility::App;
using Vask::Internal::UI::VaskUI;

void LoginService::Init() { Account::Init(); }

void LoginService::UnInit() {
    if (const auto service = std::dynamic_pointer_cast<LoginService>(Utils::Service())) service->Clean();
    Account::UnInit();
}

void LoginService::Login() {
    switch (App::Platform()) {
        case App::ANDROID:
        case App::IOS:
            // On phones, the account SDK shows its own sign-in screen.
            Account::Login();
            break;
        case App::VR:
        case App::WINDOWS:
        case App::OSX:
            // Elsewhere, a login window asks for a phone number and a code.
            OpenWindow();
            break;
        default:
            break;
    }
}

/// Returns whether a user is signed in. If so, also copies their name, picture and session cookie to
/// VerifyResult().
bool LoginService::IsLogin() {
    VR::TesseraManager& sdk = VR::TesseraManager::Instance();
    if (!sdk.IsLogin()) return false;
    // If the user signed in during an earlier run of the client, VerifyResult() may still be empty.
    if (const auto model = sdk.GetLoginModel()) {
        m_verifyResult.displayName = model->displayName;
        m_verifyResult.userAvatar = model->userAvatar;
        m_verifyResult.kavro = model->kavro;
    }
    return true;
}

void LoginService::Logout() { Account::Logout(); }

void LoginService::OpenWindow() {
    Clean();
    m_window = Utils::MakeWindow("UI/LoginWindow");
    if (!m_window) return;
    m_eventCenter.AddLisnter({this, &LoginService::OnLoginEvent});
    m_eventCenter.Send(EventType::LoginUILoaded, m_window);  // for downloaded modules
    // On phones, Login() doesn't call this function. So every device that isn't a headset is a desktop.
    const bool isDesktop = App::Platform() != App::VR;
    if (isDesktop) ShowWebLogin();
    VaskUI::Instance()->Open(m_window.Get());
}

/// Shows a web page with a QR code, with which the user can sign in by phone.
void LoginService::ShowWebLogin() {
    const auto panel = m_window->GetComponentBelow<Spheral::CommonWebView>(/*withInactive=*/true);
    if (!panel) return;

    const auto loadPage = [panel = panel.Get()] {
        // After the sign-in, the page redirects to vask://orbix.login. The web view doesn't open such
        // addresses, but passes them on to `onMessage`.
        panel->LoadUrl(RestApi::Protocol::HttpProtocol::WEB_LOGIN_URL() +
                       "?redirect=vask%3A%2F%2Forbix.login");
    };
    const auto onMessage = [](const std::string& path) {
        if (path == "orbix.login") Account::CompleteWebLogin();
    };
    // If the user closes the page, report a failed sign-in. The user is then asked whether to try again.
    const auto onClose = [this] {
        Clean();
        m_eventCenter.Send(EventType::OnLoginFail);
    };
    loadPage();
    panel->refreshClickEvent += {panel.Get(), loadPage};
    panel->_webView->message += {panel.Get(), onMessage};
    panel->closeClickEvent += {panel.Get(), onClose};
}

void LoginService::OnLoginEvent(EventType type, const engine::Payload&) {
    if (type == EventType::OnLoginSucceed) Clean();
}

void LoginService::Clean() {
    // Without a window, there is no listener to remove. Don't even try: during an event, listeners are
    // removed only at its end, so this could remove the listener of a window that opens meanwhile.
    if (!m_window) return;
    m_eventCenter.RemoveListener({this, &LoginService::OnLoginEvent});
    Utils::CloseWindow(m_window.Get());
}

}  // namespace Telvo::Zuzi::QEL::Login::Tessera
