#include "client/entrance/login/phonenum/Account.h"
#include "client/entrance/login/phonenum/LoginService.h"
#include "client/framework/ServiceFetcher.h"
#include "engine/device/ProtectedStore.h"
#include "tests/client/entrance/login/LoginTest.h"

// Tests for the login service that works without the SDK of the account service.

namespace Telvo::Zuzi::QEL::Login::PhoneNum {
namespace {

/// Registers the login service under test. The client itself registers another one.
class RegisteredFetcher : public APPFramework::Core::ServiceFetcher<ILoginService, LoginService> {};

/// Fixture with this login service and an empty store for the account.
class PhoneNumber : public LoginTest {
protected:
    explicit PhoneNumber(const std::string& profile = "phone")
        : LoginTest(profile, APPFramework::Assembly::Of<RegisteredFetcher>("Test")) {
        engine::ProtectedStore::Replace(std::make_unique<engine::MemoryStore>());
        UI::UIManager::Instance();
        LoginService::Init();
    }
    ~PhoneNumber() override {
        LoginService::UnInit();
        engine::ProtectedStore::Replace(nullptr);
    }
    static ILoginService& Service() { return *Utils::Service(); }
    static void SendCode(const std::string& code) {
        using Info = MetaCore::Message::AccountVerifyNumberLoginInfo;
        Center().Send(EventType::VerifyNumberLogin, std::make_shared<Info>(Info{Number, code}));
    }
    static std::string Stored(const char* name) {
        return engine::ProtectedStore::Get().Read(name).value_or("none");
    }
    /// Returns the login window. This login service opens it on the UI root, not among the entry windows.
    static LoginWindow& OpenedWindow() {
        return *UI::UIManager::Instance()->Owner().GetComponentBelow<LoginWindow>();
    }
};

TEST_F(PhoneNumber, SignedInUserIsRememberedUntilTheLogout) {
    // The second call doesn't open a second window.
    Service().Login();
    Service().Login();
    EXPECT_EQ(UI::UIManager::Instance()->GetUIWindowCount(), 1u);
    heard.clear();

    // The user can try again after a wrong code.
    Center().Send(EventType::GetVerifyNumber, Number);
    EXPECT_EQ(TakeEventsUntil("OnGetVerifyNumberSuccessed"),
              (Lines{"GetVerifyNumber", "OnGetVerifyNumberSuccessed"}));
    SendCode("1");
    EXPECT_EQ(TakeEventsUntilLoginEnds(), (Lines{"VerifyNumberLogin", "OnSMSError 30002", "OnLoginFail"}));
    EXPECT_TRUE(OpenedWindow().Owner().ActiveInHierarchy());
    SendCode(Code);
    EXPECT_EQ(TakeEventsUntilLoginEnds().back(), "OnLoginSucceed");
    EXPECT_EQ(TakeEventsUntil("StopLooperLoginCheck").back(), "StopLooperLoginCheck");
    const VerifyResult user = Service().VerifyResult();
    secrets.push_back(user.vr_token);  // must not be logged
    EXPECT_TRUE(Service().IsLogin());
    EXPECT_EQ(Stored("account_id"), user.vr_account_id);
    EXPECT_EQ(Stored("token"), user.vr_token);

    // At the next start, only the store still has the account.
    Service().VerifyResult().Reset();
    Service().Login();
    EXPECT_EQ(TakeEventsUntilLoginEnds(), Lines{"OnLoginSucceed"});
    EXPECT_EQ(Service().VerifyResult(), user);

    // If the server has forgotten the user, the login window opens again.
    server.Run([&] { server.Options().accounts->Remove(user.vr_account_id); });
    Service().Login();
    EXPECT_EQ(TakeEventsUntil("LoginUILoaded"), Lines{"LoginUILoaded"});

    Service().Logout();
    EXPECT_FALSE(Service().IsLogin());
    EXPECT_EQ(Stored("account_id"), "");
    EXPECT_EQ(Stored("token"), "");
}

TEST_F(PhoneNumber, InvalidResponseIsReportedAsAnError) {
    const std::string path = "/vr/account/platform/auth/v1/verification_code/";
    const std::pair<const char*, const char*> responses[] = {
        {"a web page", "<html>"},
        {"no data", "{}"},
        {"a list", "[1]"},
        {"a text in place of the error's number", R"({"error_code":"suc0000"})"},
    };
    for (const auto& [what, body] : responses) {
        SCOPED_TRACE(what);
        const auto answer = [text = std::string(body)](const outside::Request&, outside::Reply reply) {
            reply.Send(text);
        };
        server.Run([&] {
            server.Route("POST", path + "get", answer);
            server.Route("POST", path + "verify", answer);
        });
        Center().Send(EventType::GetVerifyNumber, Number);
        EXPECT_EQ(TakeEventsUntil("OnSMSError").back(), "OnSMSError -1");
        SendCode(Code);
        EXPECT_EQ(TakeEventsUntilLoginEnds(), (Lines{"VerifyNumberLogin", "OnSMSError -1", "OnLoginFail"}));
    }

    // A response with an error status is reported with this status.
    server.AddFault(path + "get", {.status = 503});
    Center().Send(EventType::GetVerifyNumber, Number);
    EXPECT_EQ(TakeEventsUntil("OnSMSError").back(), "OnSMSError 503");
}

class PhoneNumberInAHeadset : public PhoneNumber {
protected:
    PhoneNumberInAHeadset() : PhoneNumber("headset") {}
};

TEST_F(PhoneNumberInAHeadset, WindowShowsOneButtonTwoOrNone) {
    Service().Login();
    auto& window = dynamic_cast<QEL::Login::Login&>(OpenedWindow());
    // Returns the name and the place of each visible button.
    const auto buttons = [&] {
        Lines found;
        for (const Button* button : window.Owner().Find("Panel/Buttons")->GetComponentsBelow<Button>())
            found.push_back(button->Owner().Name() + ": " + button->Owner().Parent()->Name());
        return found;
    };
    EXPECT_EQ(buttons(), (Lines{"Login: Right", "Visitor: Left"}));

    constexpr int OnlyLogin = 1, UnknownMode = 3;
    window.SetButtonMode(OnlyLogin);
    EXPECT_EQ(buttons(), Lines{"Login: Centre"});
    window.SetButtonMode(UnknownMode);
    EXPECT_EQ(buttons(), Lines());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Login::PhoneNum
