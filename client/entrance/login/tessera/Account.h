#pragma once

#include "client/entrance/login/EventCenter.h"
#include "client/framework/device/TesseraManager.h"

namespace Telvo::Zuzi::QEL::Login::Tessera {

/// Stands between the event center of the sign-in service and the account SDK: hands over what windows want,
/// tells what the SDK answers, and fetches account id and token for who has signed in.
class Account {
public:
    // Who the application is at the account service; its key is the deployment's.
    static constexpr const char *APPID = "1", *TPL = "vask", *APPNAME = "ostrel";

    static void Init();
    static void UnInit();
    /// With the SDK's own sign-in.
    static void Login();
    static void Logout();
    static bool IsLogin() { return VR::TesseraManager::Instance().IsLogin(); }

    /// Whoever signed in last did so on a web page.
    static inline bool isWebViewLogin = false;
    /// The web panel's page has signed somebody in: goes on with the cookie that it has left.
    static void TakeWebLogin();

private:
    /// Owns the handlers, so that they are found again.
    static Account self;

    /// Takes the handlers out, and puts them in with `on`.
    void Connect(bool on);

    void OnLoginEvent(EventType type, const engine::Payload& payload);
    void OnTesseraGetVerifyNumberSuccess();
    void OnTesseraLoginSucceed(const VR::TesseraLoginModel& model) { Succeed(model, false); }
    void Succeed(const VR::TesseraLoginModel& model, bool fromWeb);
    void OnTesseraLoginFail(int32_t code, const std::string& message);
    void OnTesseraLogout();
    void OnTesseraSMSError(bool needBack, int32_t code, const std::string& message);
    void OnTesseraSendAuthSMS();
};

}  // namespace Telvo::Zuzi::QEL::Login::Tessera
