#pragma once

#include "client/entrance/login/EventCenter.h"
#include "client/framework/device/TesseraManager.h"

namespace Telvo::Zuzi::QEL::Login::Tessera {

/// Connects the login service's event center with the account SDK. Passes requests from login windows on to
/// the SDK, and sends the SDK's responses as events. After a sign-in, also requests the account id and the
/// token for the worlds.
class Account {
public:
    // The names by which the account service knows this application. The secret key is in Deployment.
    static constexpr const char *APPID = "1", *TPL = "vask", *APPNAME = "ostrel";

    static void Init();
    static void UnInit();
    /// Opens the account SDK's own sign-in screen.
    static void Login();
    static void Logout();
    static bool IsLogin() { return VR::TesseraManager::Instance().IsLogin(); }

    /// Whether the last sign-in was on a web page.
    static inline bool isWebViewLogin = false;
    /// Completes a sign-in on the login window's web page, with the cookie that the page has set.
    static void CompleteWebLogin();

private:
    /// Owner of the event handlers. RemoveHandlers() needs the same object again.
    static Account s_instance;

    void AddHandlers();
    void RemoveHandlers();

    void OnLoginEvent(EventType type, const engine::Payload& payload);
    void OnTesseraGetVerifyNumberSuccess();
    void OnTesseraLoginSucceed(const VR::TesseraLoginModel& model) { OnSignedIn(model, /*fromWeb=*/false); }
    void OnSignedIn(const VR::TesseraLoginModel& model, bool fromWeb);
    void OnTesseraLoginFail(int32_t code, const std::string& message);
    void OnTesseraLogout();
    void OnTesseraSMSError(bool needBack, int32_t code, const std::string& message);
    void OnTesseraSendAuthSMS();
};

}  // namespace Telvo::Zuzi::QEL::Login::Tessera
