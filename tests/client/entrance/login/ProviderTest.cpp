#include "client/core/GlobalData.h"
#include "client/entrance/WebView.h"
#include "client/entrance/login/LoginRestAPI.h"
#include "client/entrance/login/tessera/LoginService.h"
#include "client/framework/device/TesseraManager.h"
#include "client/media/web/CommonWebView.h"
#include "engine/device/Files.h"
#include "engine/net/HttpRequest.h"
#include "engine/ui/events/EventSystem.h"
#include "tests/client/entrance/login/LoginTest.h"

// Tests for the client's usual login service, which uses the SDK of the account service, and for its windows.

namespace Telvo::Zuzi::QEL::Login {
namespace {

constexpr const char* Number = "13800001234";

/// Fixture with this login service, on a desktop computer. Nobody is signed in. The server accepts the code
/// 001234.
class Provider : public LoginTest {
protected:
    explicit Provider(const std::string& profile = "desktop") : LoginTest(profile, LoginServices()) {
        Tessera::LoginService::Init();
    }
    ~Provider() override {
        VR::TesseraManager::Instance().Logout();
        Tessera::LoginService::UnInit();
    }
    static ILoginService& Service() { return *Utils::Service(); }
    /// Opens the login window and runs one frame, which completes the window.
    void OpenWindow() {
        Service().Login();
        app->RunFrame();
    }
    void AskForCode(const std::string& number = Number) {
        PhoneField().SetText(number);
        app->RunFrame();
        GetCodeButton().Press();
    }
    void SignIn(const std::string& code = "001234") {
        CodeField().SetText(code);
        app->RunFrame();
        LogInButton().Press();
    }
    static void Select(InputField& field) {
        engine::ui::PointerData pointer;
        engine::ui::Send<engine::ui::DownHandler>(&field.Owner(), pointer);
    }
};

TEST_F(Provider, WhatListenersChangeDuringAnEventTakesEffectAfterIt) {
    EventCenter center;
    Lines lines;
    const auto note = [&lines](const char* who) {
        return [&lines, who](EventType type, const engine::Payload&) {
            lines.push_back(who + (" " + engine::EnumName(type)));
        };
    };
    const EventListenerDel late = note("late"), leaving = note("leaving");

    // During Init, the first listener adds `late` once more, removes `leaving`, and sends three events.
    center.AddLisnter([&](EventType type, const engine::Payload&) {
        if (type != EventType::Init) return;
        center.AddLisnter(late);
        center.RemoveListener(leaving);
        for (const auto next : {EventType::Logout, EventType::OnLogout, EventType::UnInit}) center.Send(next);
        throw std::runtime_error("a broken listener");
    });
    center.AddLisnter(leaving);
    center.AddLisnter(late);
    center.Send(EventType::Init);
    EXPECT_EQ(lines, (Lines{"leaving Init", "late Init"}));

    // The three events follow in the next frames. A listener that was added twice gets each of them twice.
    app->RunFrame();
    app->RunFrame();
    EXPECT_EQ(lines, (Lines{"leaving Init", "late Init", "late Logout", "late Logout", "late OnLogout",
                            "late OnLogout", "late UnInit", "late UnInit"}));

    // Removing it once leaves it there once.
    center.RemoveListener(leaving);
    center.RemoveListener(late);
    lines.clear();
    center.Send(EventType::Logout);
    EXPECT_EQ(lines, Lines{"late Logout"});
}

TEST_F(Provider, PhoneNumberAndCodeSignTheUserIn) {
    EXPECT_FALSE(Service().IsLogin());
    OpenWindow();
    EXPECT_EQ(TakeEventsUntil("LoginUILoaded"), (Lines{"Init", "LoginUILoaded"}));

    // The user types the last digit and presses Return in the same frame.
    PhoneField().SetText(Number);
    PhoneField().ProcessKey({.code = engine::ui::KeyCode::Return});
    EXPECT_EQ(TakeEventsUntil("OnGet"), (Lines{"GetVerifyNumber", "OnGetVerifyNumberSuccessed"}));

    // The user changes the number after the code was requested. The code still belongs to the first number.
    PhoneField().SetText("13900000000");
    SignIn("000000");
    EXPECT_FALSE(LogInButton().IsInteractable());
    EXPECT_EQ(TakeEventsUntil("OnSMS"), (Lines{"VerifyNumberLogin", "OnSMSError 30002"}));
    EXPECT_EQ(AwaitTip(), "Error");

    // 30001: the code has expired.
    const auto expired = std::make_shared<MetaCore::Message::SMSErrorInfo>();
    expired->resultCode = 30001;
    Center().Send(EventType::OnSMSError, expired);
    TakeEventsUntil("OnSMS");
    EXPECT_EQ(TextOf("Tips/Error"), "验证码不存在或已经过期,请重新输入");

    // The right code.
    SignIn();
    EXPECT_EQ(TakeEventsUntil("OnLogin"), (Lines{"VerifyNumberLogin", "OnLoginSucceed"}));
    EXPECT_FALSE(Window());
    const VerifyResult result = Service().VerifyResult();
    EXPECT_EQ(result.displayName, "用户1234");
    EXPECT_TRUE(server.Options().accounts->IsValidToken(result.vr_account_id, result.vr_token));
    secrets.insert(secrets.end(), {result.vr_token, result.kavro});
    EXPECT_FALSE(MetaCore::GlobalData::Instance().isAnonymousLogin);
    EXPECT_EQ(LoginRestAPI::LoginRestAPICookie(), "KAVRO=" + result.kavro);

    EXPECT_TRUE(Service().IsLogin());
    EXPECT_EQ(TakeEventsUntil("StopLooper"), Lines{"StopLooperLoginCheck"});
    Service().Logout();
    EXPECT_EQ(TakeEventsUntil("OnLogout"), (Lines{"Logout", "OnLogout"}));
    EXPECT_FALSE(Service().IsLogin());
}

/// Simulates another device. Sends the same requests to the server as the shipped login pages, but without a
/// browser.
class AnotherDevice {
public:
    explicit AnotherDevice(const outside::LocalServer& server) : m_server(server) {}

    engine::JsonData Ask(const std::string& what, const std::string& body) {
        const auto request =
            engine::HttpRequest::Send({.method = "POST",
                                       .url = m_server.Url("/app/login/" + what),
                                       .headers = {{"Content-Type", "application/json"}, {"Cookie", cookie}},
                                       .body = body});
        set = request->Wait().headers["Set-Cookie"];
        return engine::JsonData::Parse(request->Answer().body);
    }
    /// Opens the URL from the QR code, as a user would, and keeps the cookie.
    void Visit(const std::string& address) {
        const std::string got = engine::HttpRequest::Send({.url = address})->Wait().headers["Set-Cookie"];
        cookie = got.substr(0, got.find(';'));
    }

    std::string cookie = "none=", set;

private:
    const outside::LocalServer& m_server;
};

TEST_F(Provider, QrCodeThatAnotherDeviceConfirmsSignsTheUserIn) {
    OpenWindow();
    app->RunFrame();
    const std::string page = server.Url("/app/login?redirect=vask%3A%2F%2Forbix.login");
    EXPECT_EQ(browser.Calls(), Lines{"load " + page});

    // `panel` is the page with the QR code, `phone` the device that confirms it. Only the page knows the key.
    AnotherDevice panel(server), phone(server);
    const auto begun = panel.Ask("begin", "{}");
    const std::string code = begun.At("code").AsText();
    const std::string own = engine::Format(R"({{"code":"{0}","key":"{1}"}})", code, begun.At("key").AsText());
    const std::string open = engine::Format(R"({{"code":"{0}","key":"","yes":true}})", code);
    const auto state = [](AnotherDevice& device, const char* what, const std::string& body) {
        return device.Ask(what, body).At("state").AsText();
    };
    EXPECT_EQ(state(panel, "wait", own), "waiting");
    EXPECT_EQ(state(phone, "look", open), "opened");

    // The phone can only confirm after it has opened the address in the QR code, which gives it a cookie.
    EXPECT_EQ(state(phone, "answer", open), "over");
    phone.Visit(begun.At("address").AsText());
    EXPECT_EQ(state(phone, "answer", open), "done");

    // The page gets the account's cookie, but only once, and nobody gets it without the key.
    EXPECT_EQ(state(phone, "wait", open), "over");
    EXPECT_EQ(phone.set, "");
    EXPECT_EQ(state(panel, "wait", own), "done");
    const std::string kavro = phone.cookie.substr(phone.cookie.find('=') + 1);
    EXPECT_TRUE(panel.set.starts_with("ENKAVRO=" + kavro + ";")) << panel.set;
    EXPECT_EQ(state(panel, "wait", own), "over");

    // The page tells the client, which reads the cookie and signs in with it.
    browser.cookies = {{"other", "x"}, {"ENKAVRO", kavro}};
    secrets.push_back(kavro);
    heard.clear();
    browser.PageAt(0)->component->message.Raise("orbix.login");
    EXPECT_EQ(TakeEventsUntil("OnLogin"), Lines{"OnLoginSucceed"});
    EXPECT_FALSE(Window());
    const VerifyResult result = Service().VerifyResult();
    EXPECT_TRUE(result.isWebKAVRO);
    EXPECT_EQ(LoginRestAPI::LoginRestAPICookie(), "ENKAVRO=" + kavro);
    EXPECT_TRUE(server.Options().accounts->IsValidToken(result.vr_account_id, result.vr_token));

    // Sign in with the account service's own cookie instead of the web pages' one. It must lead to the same
    // account.
    Service().VerifyResult().isWebKAVRO = false;
    LoginRestAPI::Login(
        false, [&] { heard.push_back("again"); }, nullptr);
    TakeEventsUntil("again");
    EXPECT_EQ(Service().VerifyResult().vr_account_id, result.vr_account_id);
}

TEST_F(Provider, QrCodeIsLoadedAgainWhenTheNetworkIsBack) {
    engine::Device::Get().reachability = engine::Reachability::None;
    OpenWindow();
    app->RunFrame();
    const Lines first = browser.Calls();
    EXPECT_EQ(first.size(), 1u);

    engine::Device::Get().reachability = engine::Reachability::LocalNetwork;
    Windows().GetComponentBelow<Spheral::CommonWebView>()->OnFocus(true);
    EXPECT_EQ(browser.Calls(), first);
    engine::Device::Get() = engine::Device();
}

TEST_F(Provider, OnlyTheProvidersWebPagesGetTheAccountCookies) {
    // Only the first three addresses belong to web pages. The others belong to files, which users can upload.
    engine::files::Write(engine::Settings::Get().data + "/site/config/envConfig.json", R"({"envs": [{"id": 7,
        "shop_domain": "https://shop", "vrfe_domain": "https://town:8443", "vr_web_domain": "https://web",
        "bussiness_domain": "https://files", "s3_endpoint": "https://files", "pta_domain": "https://files",
        "internal_cdn_domain": "https://files", "develop_cdn_domain_normal": "https://files"}]})");
    ReadEnvironment();
    MetaCore::GlobalData& data = MetaCore::GlobalData::Instance();
    data.vr_token = "secret";
    data.vr_account_id = "7";
    using MetaEntrance::WebView;

    for (const char* ours : {"https://shop/a", "https://town:8443/app/login", "https://web"}) {
        EXPECT_EQ(WebView::CookieFor(WebView::Token, ours), "X-telvovr-auth-token=secret; HttpOnly") << ours;
        EXPECT_EQ(WebView::CookieFor(WebView::AccountId, ours), "vr-account-id=7") << ours;
    }
    for (const char* other : {"https://files/upload.html", "http://shop/", "https://shop.elsewhere/",
                              "https://elsewhere\\@shop/", "https://shop@elsewhere/", "shop", ""}) {
        EXPECT_EQ(WebView::CookieFor(WebView::Token, other), "") << other;
        EXPECT_EQ(WebView::CookieFor(WebView::AccountId, other), "") << other;
    }
    data.vr_token = data.vr_account_id = {};
}

TEST_F(Provider, ClosingTheWindowIsAFailedLogin) {
    OpenWindow();
    TakeEventsUntil("LoginUILoaded");
    Window()->Owner().Find("Close")->GetComponent<Button>()->Press();
    EXPECT_FALSE(Window());
    EXPECT_EQ(TakeEventsUntil("OnLogin"), (Lines{"StopLooperLoginCheck", "OnLoginFail"}));

    OpenWindow();
    EXPECT_TRUE(Window());
}

TEST_F(Provider, VisitorCanTryAgainAfterAFailure) {
    // Only the first attempt fails.
    server.AddFault("/vr/account/platform/auth/v1/anonymous/login", {.times = 1, .status = 500});
    for (const bool fails : {true, false}) {
        Service().Login();
        OpenWindow();
        EXPECT_EQ(Windows().ChildCount(), 1u);  // the second call has replaced the window
        heard.clear();
        VisitorButton().Press();
        EXPECT_FALSE(Window());
        const Lines expected = {"AnonymousLogin", "StopLooperLoginCheck",
                                fails ? "OnLoginFail" : "OnLoginSucceed"};
        EXPECT_EQ(TakeEventsUntil("OnLogin"), expected);
        EXPECT_EQ(Service().VerifyResult().vr_token.empty(), fails);
        if (!fails) continue;

        // The event has the details of the failure.
        const auto failure = engine::JsonData::Parse(*lastPayload.Get<std::string>());
        EXPECT_EQ(failure.Keys(), (Lines{"status_code", "error_code", "message", "error_tips"}));
        EXPECT_EQ(failure.At("status_code").AsInt(), 500);
        EXPECT_EQ(failure.At("error_code").AsInt(), RestApi::Protocol::RequestFailed);
        EXPECT_EQ(failure.At("error_tips").AsText(), "游客账号登录失败");
    }
    EXPECT_TRUE(MetaCore::GlobalData::Instance().isAnonymousLogin);
    EXPECT_FALSE(Service().IsLogin());  // visitors have to choose again at the next start
}

TEST_F(Provider, LoginFailsAfterSixteenSecondsWithoutAResponse) {
    server.AddFault("/vr/account/platform/auth/v1/anonymous/login", {.silent = true});
    std::string failure;
    LoginRestAPI::Login(true, nullptr, [&](const std::string& text) { failure = text; });
    Run(15);
    EXPECT_EQ(failure, "");
    Run(2);
    EXPECT_THAT(failure, testing::HasSubstr("No response in time"));
}

TEST_F(Provider, WrongPhoneNumberIsToldWhileTheUserTypes) {
    OpenWindow();
    // Only a complete number with 11 digits enables the button for requesting a code.
    const std::pair<const char*, const char*> numbers[] = {
        {"1380000123", ""},               // the user is still typing
        {"23800001234", "WrongNumber"},   // the first digit isn't 1
        {"138000012345", "WrongNumber"},  // the tip stays until the length is right
        {"", ""},
        {"1380000123a", ""},  // a letter
        {Number, ""},
    };
    for (const auto& [number, tip] : numbers) {
        PhoneField().SetText(number);
        EXPECT_EQ(AwaitTip(), tip) << number;
        EXPECT_EQ(GetCodeButton().Enabled(), number == Number) << number;
    }

    // The account service checks more than the client, and refuses this number with error 3.
    AskForCode("12000001234");
    EXPECT_EQ(TakeEventsUntil("OnSMS").back(), "OnSMSError 3");
    EXPECT_EQ(AwaitTip(), "WrongNumber");
}

TEST_F(Provider, NewCodeCanBeRequestedAfterAMinute) {
    OpenWindow();
    AskForCode();
    TakeEventsUntil("OnGet");

    // The button counts down the seconds.
    const auto button = [] { return TextOf("CodeRow/GetCode"); };
    EXPECT_EQ(button(), "验证码已发送（60）");
    Run(3);
    EXPECT_EQ(button(), "验证码已发送（57）");

    // Another code starts the countdown again. Its tip stays for five seconds longer, so for ten altogether.
    Center().Send(EventType::OnGetVerifyNumberSuccessed);
    EXPECT_EQ(button(), "验证码已发送（60）");
    Run(6);
    EXPECT_EQ(AwaitTip(), "CodeSent");
    Run(1.5);
    EXPECT_EQ(AwaitTip(), "");

    // A dialog hides the login window during the minute in which no new code can be requested.
    SceneObject* dialog = SceneObject::Create("Dialog", nullptr, true);
    Vask::Internal::UI::VaskUI::Instance()->Open(dialog);
    Run(60);
    Vask::Internal::UI::VaskUI::Instance()->Close(dialog);
    Run(0.1);
    EXPECT_EQ(button(), "获取短信验证码");
    EXPECT_TRUE(GetCodeButton().Enabled());

    // Requesting a new code clears the old one. When it has been sent, the user can type at once.
    Select(CodeField());
    CodeField().SetText("654321");
    GetCodeButton().Press();
    EXPECT_EQ(CodeField().Text(), "");
    // In the client, pressing the button for a new code takes the focus from the code field. Press() doesn't,
    // so do it here.
    CodeField().DeactivateInputField();
    Center().Send(EventType::OnGetVerifyNumberSuccessed);
    EXPECT_TRUE(engine::ui::EventSystem::IsTyping());
}

TEST_F(Provider, AccountProblemsAreExplainedInPlaceOfTheFields) {
    OpenWindow();
    const std::pair<int32_t, const char*> codes[] = {
        {14, "帐号异常"},             // a problem with the account
        {30000, "请至手机继续登录"},  // too many codes: the user has to continue on the phone
        {77, "欢迎登录泰沃帐号"},     // an unknown error, which leaves the fields
    };
    for (const auto& [code, title] : codes) {
        const auto error = std::make_shared<MetaCore::Message::SMSErrorInfo>();
        error->resultCode = code;
        Center().Send(EventType::OnSMSError, error);
        EXPECT_EQ(TextOf("Title"), title);
        EXPECT_EQ(LogInButton().Owner().ActiveInHierarchy(), code == 77);
        Get<Button>("Buttons/TwoButtons/Right/OtherAccount").Press();
    }
}

class ProviderOnAPhone : public Provider {
protected:
    ProviderOnAPhone() : Provider("phone") {}
};

TEST_F(ProviderOnAPhone, PhoneUserSignsInAndIsRememberedAtTheNextLogin) {
    OpenWindow();
    // On a phone, the account service itself opens the window, without the event LoginUILoaded.
    EXPECT_EQ(heard, Lines{"Init"});
    ASSERT_TRUE(Window());
    AskForCode();
    TakeEventsUntil("OnGet");
    SignIn();
    TakeEventsUntil("OnLoginSucceed");
    EXPECT_FALSE(Window());

    // The next login needs no window.
    heard.clear();
    Service().Login();
    EXPECT_EQ(TakeEventsUntil("OnLogin"), Lines{"OnLoginSucceed"});
}

class ProviderInAHeadset : public Provider {
protected:
    ProviderInAHeadset() : Provider("headset") {}
    static void Type(const std::string& keys) {
        for (const char key : keys) Key(std::string(1, key)).Press();
    }
    static Button& Key(const std::string& name) {
        return *Window()->Owner().Find("Keypad/Keys/" + name)->GetComponent<Button>();
    }
};

TEST_F(ProviderInAHeadset, KeypadTypesIntoThePressedField) {
    OpenWindow();
    const SceneObject& keypad = *Window()->Owner().Find("Keypad");
    EXPECT_FALSE(keypad.Active());
    Select(PhoneField());
    EXPECT_TRUE(keypad.Active());

    // The phone number: first with a digit too few, then with a wrong one that is erased.
    Type("1380000123");
    Key("Enter").Press();
    EXPECT_EQ(AwaitTip(), "WrongNumber");
    Type("55");
    Key("Backspace").Press();
    Key("Backspace").Press();
    Type("4");
    EXPECT_EQ(PhoneField().Text(), Number);
    Key("Enter").Press();
    TakeEventsUntil("OnGet");
    EXPECT_FALSE(Key("Enter").Enabled());

    // From now on, the keypad writes into the field for the code.
    Key("Backspace").Press();
    Type("001234");
    app->RunFrame();
    LogInButton().Press();
    TakeEventsUntil("OnLoginSucceed");
    EXPECT_FALSE(Window());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Login
