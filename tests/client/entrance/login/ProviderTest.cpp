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

/// Fixture with this login service, on a desktop computer. Nobody is signed in.
class Provider : public LoginTest {
protected:
    explicit Provider(const std::string& profile = "desktop") : LoginTest(profile, LoginServices()) {
        Tessera::LoginService::Init();
    }
    ~Provider() override {
        VR::TesseraManager::Instance().Logout();
        Tessera::LoginService::UnInit();
        engine::Device::Get() = {};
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
    /// Asks for a code, and waits until it has been sent.
    void GetCode() {
        AskForCode();
        TakeEventsUntil("OnGetVerifyNumberSuccessed");
    }
    void SignIn(const std::string& code = Code) {
        CodeField().SetText(code);
        app->RunFrame();
        LogInButton().Press();
    }
    /// Does what happens when the account service answers with this error.
    static void ReportError(int32_t code) {
        const auto error = std::make_shared<MetaCore::Message::SMSErrorInfo>();
        error->resultCode = code;
        Center().Send(EventType::OnSMSError, error);
    }
    static void Select(InputField& field) {
        engine::ui::PointerData pointer;
        engine::ui::Send<engine::ui::DownHandler>(&field.Owner(), pointer);
    }
};

TEST_F(Provider, WhatListenersChangeDuringAnEventTakesEffectAfterIt) {
    EventCenter center;
    Lines lines;
    // Returns a listener that writes a line for each event: its name, and the event.
    const auto makeListener = [&lines](const std::string& name) -> EventListenerDel {
        return [&lines, name](EventType type, const engine::Payload&) {
            lines.push_back(name + " " + engine::EnumName(type));
        };
    };
    const EventListenerDel added = makeListener("added"), removed = makeListener("removed");
    center.AddLisnter([&](EventType type, const engine::Payload&) {
        if (type != EventType::Init) return;
        center.AddLisnter(added);
        center.RemoveListener(removed);
        for (const auto next : {EventType::Logout, EventType::OnLogout, EventType::UnInit}) center.Send(next);
        throw std::runtime_error("a broken listener");
    });
    center.AddLisnter(removed);
    center.Send(EventType::Init);
    EXPECT_EQ(lines, Lines{"removed Init"});

    // The events that were sent meanwhile follow in the next frame.
    lines.clear();
    app->RunFrame();
    app->RunFrame();
    EXPECT_EQ(lines, (Lines{"added Logout", "added OnLogout", "added UnInit"}));

    // A listener that was added twice gets each event twice. Removing it once leaves it there once.
    lines.clear();
    center.AddLisnter(added);
    center.Send(EventType::Logout);
    EXPECT_EQ(lines, (Lines{"added Logout", "added Logout"}));
    lines.clear();
    center.RemoveListener(added);
    center.Send(EventType::Logout);
    EXPECT_EQ(lines, Lines{"added Logout"});
}

TEST_F(Provider, PhoneNumberAndCodeSignTheUserIn) {
    EXPECT_FALSE(Service().IsLogin());
    OpenWindow();
    EXPECT_EQ(TakeEventsUntil("LoginUILoaded"), (Lines{"Init", "LoginUILoaded"}));

    // The Return key requests a code, even in the frame of the last digit.
    PhoneField().SetText(Number);
    PhoneField().ProcessKey({.code = engine::ui::KeyCode::Return});
    EXPECT_EQ(TakeEventsUntil("OnGetVerifyNumberSuccessed"),
              (Lines{"GetVerifyNumber", "OnGetVerifyNumberSuccessed"}));
    // The code belongs to this number, even if the field has another one by now.
    PhoneField().SetText("13900000000");

    // The user can try again after a wrong code and after an expired one.
    SignIn("000000");
    EXPECT_FALSE(LogInButton().IsInteractable());  // until the server has answered
    EXPECT_EQ(TakeEventsUntil("OnSMSError"), (Lines{"VerifyNumberLogin", "OnSMSError 30002"}));
    EXPECT_EQ(AwaitTip(), "Error");
    constexpr int32_t CodeExpired = 30001;
    ReportError(CodeExpired);
    EXPECT_EQ(TextOf("Tips/Error"), "验证码不存在或已经过期,请重新输入");  // "… has expired, enter it again"
    heard.clear();
    SignIn();
    EXPECT_EQ(TakeEventsUntilLoginEnds(), (Lines{"VerifyNumberLogin", "OnLoginSucceed"}));
    EXPECT_FALSE(Window());

    const VerifyResult result = Service().VerifyResult();
    secrets.insert(secrets.end(), {result.vr_token, result.kavro});  // must not be logged
    EXPECT_EQ(result.displayName, "用户1234");  // "user", and the end of the first number
    EXPECT_TRUE(server.Options().accounts->IsValidToken(result.vr_account_id, result.vr_token));
    EXPECT_FALSE(MetaCore::GlobalData::Instance().isAnonymousLogin);
    // This cookie proves the account to the server.
    EXPECT_EQ(LoginRestAPI::LoginRestAPICookie(), "KAVRO=" + result.kavro);

    // The user stays signed in until the logout.
    EXPECT_EQ(TakeEventsUntil("StopLooperLoginCheck"), Lines{"StopLooperLoginCheck"});
    EXPECT_TRUE(Service().IsLogin());
    Service().Logout();
    EXPECT_EQ(TakeEventsUntil("OnLogout"), (Lines{"Logout", "OnLogout"}));
    EXPECT_FALSE(Service().IsLogin());
}

/// A browser, as far as the shipped login pages need one: sends their requests to the server.
class Browser {
public:
    explicit Browser(const outside::LocalServer& server) : m_server(server) {}

    engine::JsonData Post(const std::string& path, const std::string& body) {
        const auto request =
            engine::HttpRequest::Send({.method = "POST",
                                       .url = m_server.Url("/app/login/" + path),
                                       .headers = {{"Content-Type", "application/json"}, {"Cookie", cookie}},
                                       .body = body});
        receivedCookie = request->Wait().headers["Set-Cookie"];
        return engine::JsonData::Parse(request->Answer().body);
    }
    /// Opens the URL from the QR code, as a user would, and keeps the cookie.
    void Visit(const std::string& address) {
        const std::string got = engine::HttpRequest::Send({.url = address})->Wait().headers["Set-Cookie"];
        cookie = got.substr(0, got.find(';'));
    }

    /// `cookie`: sent with each request. `receivedCookie`: from the response to the last Post().
    std::string cookie = "none=", receivedCookie;

private:
    const outside::LocalServer& m_server;
};

/// Fixture for signing in with a QR code: `page` shows the code in the login window, and `phone` confirms it.
/// Everybody can read the code, but only the page knows the key.
class QrCode : public Provider {
protected:
    /// Sends a request about the code. Returns the new state of the sign-in, which is "over" if the server
    /// refuses the request.
    std::string PostFromPage(const char* path) {
        return page.Post(path, engine::Format(R"({{"code":"{0}","key":"{1}"}})", code, key))
            .At("state")
            .AsText();
    }
    std::string PostFromPhone(const char* path) {
        return phone.Post(path, engine::Format(R"({{"code":"{0}","key":"","yes":true}})", code))
            .At("state")
            .AsText();
    }

    Browser page{server}, phone{server};
    const engine::JsonData begun = page.Post("begin", "{}");
    const std::string code = begun.At("code").AsText(), key = begun.At("key").AsText();
};

TEST_F(QrCode, ConfirmedCodeSignsTheUserIn) {
    OpenWindow();
    app->RunFrame();
    const std::string url = server.Url("/app/login?redirect=vask%3A%2F%2Forbix.login");
    EXPECT_EQ(browser.TakeCalls(), Lines{"load " + url});

    // The phone can only confirm after it has opened the address in the QR code, which gives it a cookie.
    EXPECT_EQ(PostFromPage("wait"), "waiting");
    EXPECT_EQ(PostFromPhone("look"), "opened");
    EXPECT_EQ(PostFromPhone("answer"), "over");
    phone.Visit(begun.At("address").AsText());
    EXPECT_EQ(PostFromPhone("answer"), "done");

    // Only the page gets the account's cookie, and only once.
    const std::string cookie = phone.cookie.substr(phone.cookie.find('=') + 1);
    EXPECT_EQ(PostFromPhone("wait"), "over");
    EXPECT_EQ(phone.receivedCookie, "");
    EXPECT_EQ(PostFromPage("wait"), "done");
    EXPECT_TRUE(page.receivedCookie.starts_with("ENKAVRO=" + cookie + ";")) << page.receivedCookie;
    EXPECT_EQ(PostFromPage("wait"), "over");

    // The page tells the client, which signs in with the cookie.
    browser.cookies = {{"other", "x"}, {"ENKAVRO", cookie}};
    secrets.push_back(cookie);
    heard.clear();
    browser.PageAt(0)->component->message.Raise("orbix.login");
    EXPECT_EQ(TakeEventsUntilLoginEnds(), Lines{"OnLoginSucceed"});
    EXPECT_FALSE(Window());
    const VerifyResult result = Service().VerifyResult();
    EXPECT_TRUE(result.isWebKAVRO);
    EXPECT_EQ(LoginRestAPI::LoginRestAPICookie(), "ENKAVRO=" + cookie);
    EXPECT_TRUE(server.Options().accounts->IsValidToken(result.vr_account_id, result.vr_token));

    // The account service has a cookie of its own, which leads to the same account.
    Service().VerifyResult().isWebKAVRO = false;
    const auto onSuccess = [&] { heard.push_back("signed in again"); };
    LoginRestAPI::Login(/*anonymous=*/false, onSuccess, nullptr);
    EXPECT_TRUE(Until([&] { return !heard.empty() && heard.back() == "signed in again"; }));
    EXPECT_EQ(Service().VerifyResult().vr_account_id, result.vr_account_id);
}

TEST_F(Provider, QrCodeIsLoadedAgainWhenTheNetworkIsBack) {
    engine::Device::Get().reachability = engine::Reachability::None;
    OpenWindow();
    app->RunFrame();
    const Lines firstLoad = browser.TakeCalls();
    EXPECT_EQ(firstLoad.size(), 1u);

    // The page notices the network when the client's window gets the focus.
    engine::Device::Get().reachability = engine::Reachability::LocalNetwork;
    Windows().GetComponentBelow<Spheral::CommonWebView>()->OnFocus(true);
    EXPECT_EQ(browser.TakeCalls(), firstLoad);
}

TEST_F(Provider, OnlyTheProvidersWebPagesGetTheAccountCookies) {
    // The first three addresses belong to web pages, the others to files, which users can upload.
    engine::files::Write(engine::Settings::Get().data + "/site/config/envConfig.json", R"({"envs": [{"id": 7,
        "shop_domain": "https://shop", "vrfe_domain": "https://town:8443", "vr_web_domain": "https://web",
        "bussiness_domain": "https://files", "s3_endpoint": "https://files", "pta_domain": "https://files",
        "internal_cdn_domain": "https://files", "develop_cdn_domain_normal": "https://files"}]})");
    ReadEnvironment();
    MetaCore::GlobalData& data = MetaCore::GlobalData::Instance();
    data.vr_token = "secret";
    data.vr_account_id = "ann";

    using MetaEntrance::WebView;
    for (const char* page : {"https://shop/a", "https://town:8443/app/login", "https://web"}) {
        EXPECT_EQ(WebView::CookieFor(WebView::Token, page), "X-telvovr-auth-token=secret; HttpOnly") << page;
        EXPECT_EQ(WebView::CookieFor(WebView::AccountId, page), "vr-account-id=ann") << page;
    }
    const std::pair<const char*, const char*> others[] = {
        {"users' files", "https://files/upload.html"},
        {"no encryption", "http://shop/"},
        {"another host", "https://shop.elsewhere/"},
        {"another host before a backslash", "https://elsewhere\\@shop/"},
        {"user name before another host", "https://shop@elsewhere/"},
        {"no URL", "shop"},
        {"no text", ""},
    };
    for (const auto& [what, address] : others) {
        EXPECT_EQ(WebView::CookieFor(WebView::Token, address), "") << what;
        EXPECT_EQ(WebView::CookieFor(WebView::AccountId, address), "") << what;
    }
    data.vr_token = data.vr_account_id = {};
}

TEST_F(Provider, ClosingTheWindowIsAFailedLogin) {
    OpenWindow();
    TakeEventsUntil("LoginUILoaded");
    Window()->Owner().Find("Close")->GetComponent<Button>()->Press();
    EXPECT_FALSE(Window());
    EXPECT_EQ(TakeEventsUntilLoginEnds(), (Lines{"StopLooperLoginCheck", "OnLoginFail"}));

    // The user can try again.
    OpenWindow();
    EXPECT_TRUE(Window());
}

TEST_F(Provider, VisitorCanTryAgainAfterAFailure) {
    const auto enterAsVisitor = [this] {
        Service().Login();
        OpenWindow();
        EXPECT_EQ(Windows().ChildCount(), 1u);  // the second login window has replaced the first
        heard.clear();
        VisitorButton().Press();
        EXPECT_FALSE(Window());
        return TakeEventsUntilLoginEnds();
    };
    server.AddFault("/vr/account/platform/auth/v1/anonymous/login", {.times = 1, .status = 500});
    EXPECT_EQ(enterAsVisitor(), (Lines{"AnonymousLogin", "StopLooperLoginCheck", "OnLoginFail"}));
    EXPECT_TRUE(Service().VerifyResult().vr_token.empty());
    const auto failure = engine::JsonData::Parse(*lastPayload.Get<std::string>());
    EXPECT_EQ(failure.Keys(), (Lines{"status_code", "error_code", "message", "error_tips"}));
    EXPECT_EQ(failure.At("status_code").AsInt(), 500);
    EXPECT_EQ(failure.At("error_code").AsInt(), RestApi::Protocol::RequestFailed);
    EXPECT_EQ(failure.At("error_tips").AsText(), "游客账号登录失败");  // "visitor login failed"

    EXPECT_EQ(enterAsVisitor(), (Lines{"AnonymousLogin", "StopLooperLoginCheck", "OnLoginSucceed"}));
    EXPECT_FALSE(Service().VerifyResult().vr_token.empty());
    EXPECT_TRUE(MetaCore::GlobalData::Instance().isAnonymousLogin);
    EXPECT_FALSE(Service().IsLogin());  // visitors have to choose again at the next start
}

TEST_F(Provider, LoginFailsAfterSixteenSecondsWithoutAResponse) {
    server.AddFault("/vr/account/platform/auth/v1/anonymous/login", {.silent = true});
    std::string failure;
    const auto onFailure = [&](const std::string& text) { failure = text; };
    LoginRestAPI::Login(/*anonymous=*/true, nullptr, onFailure);
    Run(15);
    EXPECT_EQ(failure, "");
    Run(2);
    EXPECT_THAT(failure, testing::HasSubstr("No response in time"));
}

TEST_F(Provider, OnlyACompletePhoneNumberEnablesTheButtonForACode) {
    OpenWindow();
    const std::pair<const char*, const char*> wrongNumbers[] = {
        {"1380000123", ""},               // the user is still typing
        {"23800001234", "WrongNumber"},   // the first digit isn't 1
        {"138000012345", "WrongNumber"},  // a digit too many, so the tip stays
        {"", ""},
        {"1380000123a", ""},  // a letter
    };
    for (const auto& [number, tip] : wrongNumbers) {
        PhoneField().SetText(number);
        EXPECT_EQ(AwaitTip(), tip) << number;
        EXPECT_FALSE(GetCodeButton().Enabled()) << number;
    }
    PhoneField().SetText(Number);
    EXPECT_EQ(AwaitTip(), "");
    EXPECT_TRUE(GetCodeButton().Enabled());

    // The account service can still refuse a number that looks right.
    AskForCode("12000001234");
    EXPECT_EQ(TakeEventsUntil("OnSMSError").back(), "OnSMSError 3");
    EXPECT_EQ(AwaitTip(), "WrongNumber");
}

TEST_F(Provider, AnotherCodeCanBeRequestedAfterAMinute) {
    OpenWindow();
    GetCode();
    EXPECT_EQ(TextOf("CodeRow/GetCode"), "验证码已发送（60）");  // "code sent", and the seconds
    Run(3);
    EXPECT_EQ(TextOf("CodeRow/GetCode"), "验证码已发送（57）");

    // If another code is sent, the countdown starts again. The tip stays for five seconds for each code.
    Center().Send(EventType::OnGetVerifyNumberSuccessed);
    EXPECT_EQ(TextOf("CodeRow/GetCode"), "验证码已发送（60）");
    Run(6);
    EXPECT_EQ(AwaitTip(), "CodeSent");
    Run(1.5);
    EXPECT_EQ(AwaitTip(), "");

    // The time also passes while a dialog hides the login window.
    SceneObject* dialog = SceneObject::Create("Dialog", nullptr, true);
    Vask::Internal::UI::VaskUI::Instance()->Open(dialog);
    Run(60);
    Vask::Internal::UI::VaskUI::Instance()->Close(dialog);
    Run(0.1);
    EXPECT_EQ(TextOf("CodeRow/GetCode"), "获取短信验证码");  // "get a code"
    EXPECT_TRUE(GetCodeButton().Enabled());

    // Requesting a new code clears the old one.
    Select(CodeField());
    CodeField().SetText("654321");
    GetCodeButton().Press();
    EXPECT_EQ(CodeField().Text(), "");
    // In the client, pressing that button takes the focus from the field. When the code has been sent, the
    // field has the focus again.
    CodeField().DeactivateInputField();
    Center().Send(EventType::OnGetVerifyNumberSuccessed);
    EXPECT_TRUE(engine::ui::EventSystem::IsTyping());
}

TEST_F(Provider, AccountProblemsAreExplainedInPlaceOfTheFields) {
    OpenWindow();
    constexpr int32_t AccountProblem = 14, TooManyCodes = 30000;
    const std::pair<int32_t, const char*> errors[] = {
        {AccountProblem, "帐号异常"},        // "account problem"
        {TooManyCodes, "请至手机继续登录"},  // "continue on your phone"
    };
    for (const auto& [code, title] : errors) {
        ReportError(code);
        EXPECT_EQ(TextOf("Title"), title);
        EXPECT_FALSE(LogInButton().Owner().ActiveInHierarchy());
        Get<Button>("Buttons/TwoButtons/Right/OtherAccount").Press();
        EXPECT_TRUE(LogInButton().Owner().ActiveInHierarchy());
    }

    // An unknown error leaves the fields visible.
    constexpr int32_t UnknownError = 77;
    ReportError(UnknownError);
    EXPECT_EQ(TextOf("Title"), "欢迎登录泰沃帐号");  // "welcome"
    EXPECT_TRUE(LogInButton().Owner().ActiveInHierarchy());
}

class ProviderOnAPhone : public Provider {
protected:
    ProviderOnAPhone() : Provider("phone") {}
};

TEST_F(ProviderOnAPhone, PhoneUserSignsInAndIsRememberedAtTheNextLogin) {
    OpenWindow();
    EXPECT_EQ(heard, Lines{"Init"});  // on a phone, the account service opens its own window
    ASSERT_TRUE(Window());
    GetCode();
    SignIn();
    TakeEventsUntil("OnLoginSucceed");
    EXPECT_FALSE(Window());

    // The next login needs no window.
    heard.clear();
    Service().Login();
    EXPECT_EQ(TakeEventsUntilLoginEnds(), Lines{"OnLoginSucceed"});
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

TEST_F(ProviderInAHeadset, HeadsetUserSignsInWithTheKeypad) {
    OpenWindow();
    const SceneObject& keypad = *Window()->Owner().Find("Keypad");
    EXPECT_FALSE(keypad.Active());
    Select(PhoneField());
    EXPECT_TRUE(keypad.Active());

    // The user forgets the last digit, then types two wrong ones and erases them.
    Type("1380000123");
    Key("Enter").Press();
    EXPECT_EQ(AwaitTip(), "WrongNumber");
    Type("55");
    Key("Backspace").Press();
    Key("Backspace").Press();
    Type("4");
    EXPECT_EQ(PhoneField().Text(), Number);
    Key("Enter").Press();
    TakeEventsUntil("OnGetVerifyNumberSuccessed");
    EXPECT_FALSE(Key("Enter").Enabled());  // it can only request one code

    // From now on, the keypad writes into the field for the code.
    Key("Backspace").Press();  // there's nothing to erase
    Type(Code);
    app->RunFrame();
    LogInButton().Press();
    TakeEventsUntil("OnLoginSucceed");
    EXPECT_FALSE(Window());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Login
