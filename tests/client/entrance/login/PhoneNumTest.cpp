#include "client/entrance/login/phonenum/Account.h"
#include "client/entrance/login/phonenum/LoginService.h"
#include "client/framework/ServiceFetcher.h"
#include "engine/device/ProtectedStore.h"
#include "tests/client/entrance/login/LoginTest.h"

// Tests for the login service that works without the SDK of the account service.

namespace Telvo::Zuzi::QEL::Login::PhoneNum {
namespace {

constexpr const char* Number = "13800001234";

/// Registers the login service under test. The client itself registers another one.
class RegisteredFetcher : public APPFramework::Core::ServiceFetcher<ILoginService, LoginService> {};

/// Fixture with this login service and an empty store for the account. The server accepts the code 001234.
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
    static std::string Stored(const char* name) {
        return engine::ProtectedStore::Get().Read(name).value_or("none");
    }
    /// Returns the login window. This login service opens it on the UI root, not among the entry windows.
    static LoginWindow& Opened() {
        return *UI::UIManager::Instance()->Owner().GetComponentBelow<LoginWindow>();
    }
};

TEST_F(PhoneNumber, SignedInUserIsRememberedAtTheNextStart) {
    // A second call doesn't open a second window.
    Service().Login();
    Service().Login();
    EXPECT_EQ(UI::UIManager::Instance()->GetUIWindowCount(), 1u);
    heard.clear();

    // The user requests a code, types a wrong one, and then the right one.
    Center().Send(EventType::GetVerifyNumber, Number);
    EXPECT_EQ(TakeEventsUntil("OnGet"), (Lines{"GetVerifyNumber", "OnGetVerifyNumberSuccessed"}));
    using Info = MetaCore::Message::AccountVerifyNumberLoginInfo;
    Center().Send(EventType::VerifyNumberLogin, std::make_shared<Info>(Info{Number, "1"}));
    EXPECT_EQ(TakeEventsUntil("OnLogin"), (Lines{"VerifyNumberLogin", "OnSMSError 30002", "OnLoginFail"}));
    EXPECT_TRUE(Opened().Owner().ActiveInHierarchy());
    Center().Send(EventType::VerifyNumberLogin, std::make_shared<Info>(Info{Number, "001234"}));
    EXPECT_EQ(TakeEventsUntil("OnLogin").back(), "OnLoginSucceed");
    EXPECT_EQ(TakeEventsUntil("StopLooper").back(), "StopLooperLoginCheck");

    // The account is stored.
    const VerifyResult who = Service().VerifyResult();
    secrets.push_back(who.vr_token);
    EXPECT_TRUE(Service().IsLogin());
    EXPECT_EQ(Stored("account_id"), who.vr_account_id);
    EXPECT_EQ(Stored("token"), who.vr_token);

    // Simulate the next start of the client.
    Service().VerifyResult().Reset();
    Service().Login();
    EXPECT_EQ(TakeEventsUntil("OnLogin"), Lines{"OnLoginSucceed"});
    EXPECT_EQ(Service().VerifyResult(), who);

    // If the server no longer knows the account, the login window opens again.
    server.Run([&] { server.Options().accounts->Remove(who.vr_account_id); });
    Service().Login();
    EXPECT_EQ(TakeEventsUntil("LoginUILoaded"), Lines{"LoginUILoaded"});

    Service().Logout();
    EXPECT_FALSE(Service().IsLogin());
    EXPECT_EQ(Stored("account_id") + Stored("token"), "");
}

TEST_F(PhoneNumber, InvalidResponseIsReportedAsAnError) {
    // Error -1 stands for a response without the expected data.
    const std::string path = "/vr/account/platform/auth/v1/verification_code/";
    using Info = MetaCore::Message::AccountVerifyNumberLoginInfo;
    for (const std::string body : {"<html>", "{}", "[1]", R"({"error_code":"suc0000"})"}) {
        SCOPED_TRACE(body);
        const auto answer = [body](const outside::Request&, outside::Reply reply) { reply.Send(body); };
        server.Run([&] {
            server.Route("POST", path + "get", answer);
            server.Route("POST", path + "verify", answer);
        });
        Center().Send(EventType::GetVerifyNumber, Number);
        EXPECT_EQ(TakeEventsUntil("OnSMS").back(), "OnSMSError -1");
        Center().Send(EventType::VerifyNumberLogin, std::make_shared<Info>(Info{Number, "1"}));
        EXPECT_EQ(TakeEventsUntil("OnLogin"), (Lines{"VerifyNumberLogin", "OnSMSError -1", "OnLoginFail"}));
    }

    server.AddFault(path + "get", {.status = 503});
    Center().Send(EventType::GetVerifyNumber, Number);
    EXPECT_EQ(TakeEventsUntil("OnSMS").back(), "OnSMSError 503");
}

class PhoneNumberInAHeadset : public PhoneNumber {
protected:
    PhoneNumberInAHeadset() : PhoneNumber("headset") {}
};

TEST_F(PhoneNumberInAHeadset, WindowShowsOneButtonTwoOrNone) {
    Service().Login();
    auto& window = dynamic_cast<QEL::Login::Login&>(Opened());
    // Returns the place and the name of each visible button.
    const auto shown = [&] {
        std::string names;
        for (const Button* button : window.Owner().Find("Panel/Buttons")->GetComponentsBelow<Button>())
            names += button->Owner().Parent()->Name() + " " + button->Owner().Name() + " ";
        return names;
    };
    EXPECT_EQ(shown(), "Right Login Left Visitor ");

    window.SetButtonMode(1);  // only the button for signing in
    EXPECT_EQ(shown(), "Centre Login ");

    window.SetButtonMode(3);  // an unknown mode
    EXPECT_EQ(shown(), "");
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Login::PhoneNum
