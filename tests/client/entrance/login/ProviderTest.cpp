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
        Phone().SetText(number);
        app->RunFrame();
        GetCode().Press();
    }
    void SignIn(const std::string& code = "001234") {
        Code().SetText(code);
        app->RunFrame();
        LogIn().Press();
    }
    static void Select(InputField& field) {
        engine::ui::PointerData pointer;
        engine::ui::Send<engine::ui::DownHandler>(&field.Owner(), pointer);
    }
};

TEST_F(Provider, EventsChangeNothingWhileTheyAreHeard) {
    EventCenter center;
    Lines lines;
    const auto note = [&lines](const char* who) {
        return [&lines, who](EventType type, const engine::Payload&) {
            lines.push_back(who + (" " + engine::EnumName(type)));
        };
    };
    const EventListenerDel late = note("late"), leaving = note("leaving");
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
    app->RunFrame();
    app->RunFrame();
    EXPECT_EQ(lines, (Lines{"leaving Init", "late Init", "late Logout", "late Logout", "late OnLogout",
                            "late OnLogout", "late UnInit", "late UnInit"}));
    center.RemoveListener(leaving);
    center.RemoveListener(late);
    lines.clear();
    center.Send(EventType::Logout);
    EXPECT_EQ(lines, Lines{"late Logout"});
}

TEST_F(Provider, SignsInByPhoneAndRemembersIt) {
    EXPECT_FALSE(Service().IsLogin());
    OpenWindow();
    EXPECT_EQ(AwaitEvent("LoginUILoaded"), (Lines{"Init", "LoginUILoaded"}));
    // The user types the last digit and presses Return in the same frame.
    Phone().SetText(Number);
    Phone().ProcessKey({.code = engine::ui::KeyCode::Return});
    EXPECT_EQ(AwaitEvent("OnGet"), (Lines{"GetVerifyNumber", "OnGetVerifyNumberSuccessed"}));

    // The user changes the number after the code was requested. The code still belongs to the first number.
    Phone().SetText("13900000000");
    SignIn("000000");
    EXPECT_FALSE(LogIn().IsInteractable());
    EXPECT_EQ(AwaitEvent("OnSMS"), (Lines{"VerifyNumberLogin", "OnSMSError 30002"}));
    EXPECT_EQ(Tip(), "Error");
    const auto expired = std::make_shared<MetaCore::Message::SMSErrorInfo>();
    expired->resultCode = 30001;
    Center().Send(EventType::OnSMSError, expired);
    AwaitEvent("OnSMS");
    EXPECT_EQ(TextOf("Tips/Error"), "验证码不存在或已经过期,请重新输入");
    SignIn();
    EXPECT_EQ(AwaitEvent("OnLogin"), (Lines{"VerifyNumberLogin", "OnLoginSucceed"}));
    EXPECT_FALSE(Window());
    const VerifyResult result = Service().VerifyResult();
    EXPECT_EQ(result.displayName, "用户1234");
    EXPECT_TRUE(server.Options().accounts->IsValidToken(result.vr_account_id, result.vr_token));
    secrets.insert(secrets.end(), {result.vr_token, result.kavro});
    EXPECT_FALSE(MetaCore::GlobalData::Instance().isAnonymousLogin);
    EXPECT_EQ(LoginRestAPI::LoginRestAPICookie(), "KAVRO=" + result.kavro);

    EXPECT_TRUE(Service().IsLogin());
    EXPECT_EQ(AwaitEvent("StopLooper"), Lines{"StopLooperLoginCheck"});
    Service().Logout();
    EXPECT_EQ(AwaitEvent("OnLogout"), (Lines{"Logout", "OnLogout"}));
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

TEST_F(Provider, SignsInByACodeThatIsConfirmedElsewhere) {
    OpenWindow();
    app->RunFrame();
    const std::string page = server.Url("/app/login?redirect=vask%3A%2F%2Forbix.login");
    EXPECT_EQ(browser.Calls(), Lines{"load " + page});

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
    EXPECT_EQ(state(phone, "answer", open), "over") << "nobody knows whose device that is";
    phone.Visit(begun.At("address").AsText());
    EXPECT_EQ(state(phone, "answer", open), "done");
    EXPECT_EQ(state(phone, "wait", open), "over") << "the code alone gives nobody the cookie";
    EXPECT_EQ(phone.set, "");
    EXPECT_EQ(state(panel, "wait", own), "done");
    const std::string kavro = phone.cookie.substr(phone.cookie.find('=') + 1);
    EXPECT_TRUE(panel.set.starts_with("ENKAVRO=" + kavro + ";")) << panel.set;
    EXPECT_EQ(state(panel, "wait", own), "over") << "once";

    browser.cookies = {{"other", "x"}, {"ENKAVRO", kavro}};
    secrets.push_back(kavro);
    heard.clear();
    browser.PageAt(0)->component->message.Raise("orbix.login");
    EXPECT_EQ(AwaitEvent("OnLogin"), Lines{"OnLoginSucceed"});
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
    AwaitEvent("again");
    EXPECT_EQ(Service().VerifyResult().vr_account_id, result.vr_account_id);
}

TEST_F(Provider, ItsCodeComesBackWithTheNetwork) {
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

TEST_F(Provider, OnlyOurOwnPagesGetTheAccountsCookies) {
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

TEST_F(Provider, WhoClosesTheWindowHasNotSignedIn) {
    OpenWindow();
    AwaitEvent("LoginUILoaded");
    Window()->Owner().Find("Close")->GetComponent<Button>()->Press();
    EXPECT_FALSE(Window());
    EXPECT_EQ(AwaitEvent("OnLogin"), (Lines{"StopLooperLoginCheck", "OnLoginFail"}));
    OpenWindow();
    EXPECT_TRUE(Window());
}

TEST_F(Provider, VisitorsEnterAndAFailureMayBeTriedAgain) {
    server.AddFault("/vr/account/platform/auth/v1/anonymous/login", {.times = 1, .status = 500});
    for (const bool fails : {true, false}) {
        Service().Login();
        OpenWindow();
        EXPECT_EQ(Windows().ChildCount(), 1u) << "one window at a time";
        heard.clear();
        Visitor().Press();
        EXPECT_FALSE(Window());
        const Lines expected = {"AnonymousLogin", "StopLooperLoginCheck",
                                fails ? "OnLoginFail" : "OnLoginSucceed"};
        EXPECT_EQ(AwaitEvent("OnLogin"), expected);
        EXPECT_EQ(Service().VerifyResult().vr_token.empty(), fails);
        if (!fails) continue;
        const auto failure = engine::JsonData::Parse(*last.Get<std::string>());
        EXPECT_EQ(failure.Keys(), (Lines{"status_code", "error_code", "message", "error_tips"}));
        EXPECT_EQ(failure.At("status_code").AsInt(), 500);
        EXPECT_EQ(failure.At("error_code").AsInt(), -2147483647);
        EXPECT_EQ(failure.At("error_tips").AsText(), "游客账号登录失败");
    }
    EXPECT_TRUE(MetaCore::GlobalData::Instance().isAnonymousLogin);
    EXPECT_FALSE(Service().IsLogin()) << "visitors choose again at each start";
}

TEST_F(Provider, AServerThatNeverAnswersIsAFailure) {
    server.AddFault("/vr/account/platform/auth/v1/anonymous/login", {.silent = true});
    std::string failure;
    LoginRestAPI::Login(true, nullptr, [&](const std::string& text) { failure = text; });
    Run(15);
    EXPECT_EQ(failure, "");
    Run(2);
    EXPECT_THAT(failure, testing::HasSubstr("No response in time"));
}

TEST_F(Provider, NumbersAreCheckedBeforeAnybodyIsAsked) {
    OpenWindow();
    const std::pair<const char*, const char*> numbers[] = {
        {"1380000123", ""},
        {"23800001234", "WrongNumber"},
        {"138000012345", "WrongNumber"},
        {"", ""},
        {"1380000123a", ""},
        {Number, ""},
    };
    for (const auto& [number, tip] : numbers) {
        Phone().SetText(number);
        EXPECT_EQ(Tip(), tip) << number;
        EXPECT_EQ(GetCode().Enabled(), number == Number) << number;
    }
    AskForCode("12000001234");
    EXPECT_EQ(AwaitEvent("OnSMS").back(), "OnSMSError 3");
    EXPECT_EQ(Tip(), "WrongNumber") << "the account service knows better";
}

TEST_F(Provider, AnotherCodeMayBeAskedForAfterAMinute) {
    OpenWindow();
    AskForCode();
    AwaitEvent("OnGet");
    const auto button = [] { return TextOf("CodeRow/GetCode"); };
    EXPECT_EQ(button(), "验证码已发送（60）");
    Run(3);
    EXPECT_EQ(button(), "验证码已发送（57）");
    Center().Send(EventType::OnGetVerifyNumberSuccessed);
    EXPECT_EQ(button(), "验证码已发送（60）");
    Run(6);
    EXPECT_EQ(Tip(), "CodeSent") << "five seconds more";
    Run(1.5);
    EXPECT_EQ(Tip(), "");

    // A dialog hides the login window during the minute in which no new code can be requested.
    SceneObject* dialog = SceneObject::Create("Dialog", nullptr, true);
    Vask::Internal::UI::VaskUI::Instance()->Open(dialog);
    Run(60);
    Vask::Internal::UI::VaskUI::Instance()->Close(dialog);
    Run(0.1);
    EXPECT_EQ(button(), "获取短信验证码");
    EXPECT_TRUE(GetCode().Enabled());
    Select(Code());
    Code().SetText("654321");
    GetCode().Press();
    EXPECT_EQ(Code().Text(), "") << "the next one would be typed behind it";
    // In the client, pressing the button for a new code takes the focus from the code field. Press() doesn't,
    // so do it here.
    Code().DeactivateInputField();
    Center().Send(EventType::OnGetVerifyNumberSuccessed);
    EXPECT_TRUE(engine::ui::EventSystem::IsTyping());
}

TEST_F(Provider, SomeAreSentToTheirPhone) {
    OpenWindow();
    const std::pair<int32_t, const char*> codes[] = {
        {14, "帐号异常"}, {30000, "请至手机继续登录"}, {77, "欢迎登录泰沃帐号"}};
    for (const auto& [code, title] : codes) {
        const auto error = std::make_shared<MetaCore::Message::SMSErrorInfo>();
        error->resultCode = code;
        Center().Send(EventType::OnSMSError, error);
        EXPECT_EQ(TextOf("Title"), title);
        EXPECT_EQ(LogIn().Owner().ActiveInHierarchy(), code == 77);
        Get<Button>("Buttons/TwoButtons/Right/OtherAccount").Press();
    }
}

class ProviderOnAPhone : public Provider {
protected:
    ProviderOnAPhone() : Provider("phone") {}
};

TEST_F(ProviderOnAPhone, TheAccountServiceAsksItself) {
    OpenWindow();
    EXPECT_EQ(heard, Lines{"Init"});
    ASSERT_TRUE(Window());
    AskForCode();
    AwaitEvent("OnGet");
    SignIn();
    AwaitEvent("OnLoginSucceed");
    EXPECT_FALSE(Window());
    heard.clear();
    Service().Login();
    EXPECT_EQ(AwaitEvent("OnLogin"), Lines{"OnLoginSucceed"}) << "it knows who it is";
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

TEST_F(ProviderInAHeadset, AKeypadFillsTheFieldThatWasPressed) {
    OpenWindow();
    const SceneObject& keypad = *Window()->Owner().Find("Keypad");
    EXPECT_FALSE(keypad.Active());
    Select(Phone());
    EXPECT_TRUE(keypad.Active());
    Type("1380000123");
    Key("Enter").Press();
    EXPECT_EQ(Tip(), "WrongNumber");
    Type("55");
    Key("Backspace").Press();
    Key("Backspace").Press();
    Type("4");
    EXPECT_EQ(Phone().Text(), Number);
    Key("Enter").Press();
    AwaitEvent("OnGet");
    EXPECT_FALSE(Key("Enter").Enabled());
    // From now on, the keypad writes into the field for the code.
    Key("Backspace").Press();
    Type("001234");
    app->RunFrame();
    LogIn().Press();
    AwaitEvent("OnLoginSucceed");
    EXPECT_FALSE(Window());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Login
