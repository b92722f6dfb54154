#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/core/GlobalData.h"
#include "client/entrance/KeyCodeManager.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/checks/CheckHotfixUpdate.h"
#include "client/entrance/checks/CheckLogin.h"
#include "client/entrance/checks/CheckPackageUpdate.h"
#include "client/entrance/checks/CheckPrivacyProtocol.h"
#include "client/entrance/checks/LoginErrorWindow.h"
#include "client/entrance/checks/TryAgain.h"
#include "client/entrance/loading/Assembly.h"
#include "client/entrance/loading/Utils.h"
#include "client/entrance/login/tessera/LoginService.h"
#include "client/framework/ServiceFetcher.h"
#include "client/player/rig/Player.h"
#include "engine/base/Errors.h"
#include "engine/device/Device.h"
#include "tests/client/entrance/login/LoginTest.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {
namespace {

using engine::Reachability;
using testing::HasSubstr;
using Vask::Internal::UI::PrivacyProtection;

/// Fake updater. It only stores its callbacks, so that tests can call them.
class FakeHotFixManager : public HotFix::Protocol::IHotFixManager {
public:
    void Init(std::function<void()> finish,
              std::function<void(std::shared_ptr<HotFix::UserChooseHotFixUpdate>)> choose,
              std::function<void(std::shared_ptr<HotFix::HotfixUpdateError>)> error,
              std::function<void(float)>, std::function<void(float)>) override {
        OnFinish = std::move(finish);
        OnChoose = std::move(choose);
        OnError = std::move(error);
    }
    void StartHotFix() override { started = true; }
    void Dispose() override { started = false; }

    std::function<void()> OnFinish;
    std::function<void(std::shared_ptr<HotFix::UserChooseHotFixUpdate>)> OnChoose;
    std::function<void(std::shared_ptr<HotFix::HotfixUpdateError>)> OnError;
    bool started = false;
};
class UpdatesFetcher
    : public Telvo::APPFramework::Core::ServiceFetcher<HotFix::Protocol::IHotFixManager, FakeHotFixManager> {
};

/// Fixture with the login service, the loading screen, and a fake updater.
class ChecksTest : public Login::LoginTest {
protected:
    ChecksTest() : LoginTest("phone", Login::LoginServices()) {
        Loading::RegisterLoadingTypes();
        APPFramework::ServiceManager::RegisterServiceByAssembly(Loading::LoadingServices());
        APPFramework::ServiceManager::RegisterServiceByAssembly(
            APPFramework::Assembly::Of<UpdatesFetcher>("Updates"));
    }
    ~ChecksTest() override { engine::Device::Get() = {}; }

    static engine::Maybe<UI::CommonRemindWindow> Question() {
        return Windows().GetComponentBelow<UI::CommonRemindWindow>();
    }
    static std::string QuestionText() { return Question() ? Question()->ContentTxtPro()->Text() : ""; }
    static std::shared_ptr<FakeHotFixManager> Updater() {
        return std::static_pointer_cast<FakeHotFixManager>(
            APPFramework::ServiceManager::Get<HotFix::Protocol::IHotFixManager>());
    }
    bool AwaitQuit() {
        return Until([this] { return !app->IsRunning(); });
    }
};

TEST_F(ChecksTest, RefusedTermsCanStillBeAccepted) {
    const auto check = CheckPrivacyProtocol::Create();
    const auto terms = Windows().GetComponentBelow<PrivacyProtection>();
    terms->disagreeBtn->Press();
    Question()->confirmBtn->Press();  // the user wants to see the terms again
    app->RunFrame();
    EXPECT_FALSE(Question());
    EXPECT_FALSE(check->IsDone());
    terms->agreeBtn->Press();
    EXPECT_TRUE(check->IsDone());
    EXPECT_TRUE(app->IsRunning());
}

TEST_F(ChecksTest, RefusingTheTermsTwiceQuitsTheClient) {
    const auto check = CheckPrivacyProtocol::Create();
    Windows().GetComponentBelow<PrivacyProtection>()->disagreeBtn->Press();
    EXPECT_TRUE(app->IsRunning());
    Question()->cancelBtn->Press();
    EXPECT_TRUE(AwaitQuit());
}

/// Try() throws the next one of `failures`. When none is left, it succeeds.
struct FailingStep {
    engine::Task<> Try() {
        co_await engine::NextFrame();
        ++tries;
        if (failures.empty()) co_return;
        const std::exception_ptr failure = failures.front();
        failures.erase(failures.begin());
        std::rethrow_exception(failure);
    }

    std::vector<std::exception_ptr> failures;
    int tries = 0;
};

TEST_F(ChecksTest, FailedStepIsRepeatedUntilItSucceedsOrTheUserQuits) {
    FailingStep step;
    step.failures = {std::make_exception_ptr(engine::FileError(engine::FileError::DiskFull, "Disk full")),
                     std::make_exception_ptr(std::runtime_error("damaged")), std::make_exception_ptr(3)};
    engine::Component& host = *APPFramework::Utility::App::Instance();
    const engine::TaskHandle repeated = host.StartTask(TryUntilDone(&step, &FailingStep::Try));
    // Only a full disk has a text of its own. The others say that there was a problem.
    for (const char* told : {"存储空间不足", "启动时遇到问题", "启动时遇到问题"}) {
        ASSERT_TRUE(Until([] { return bool(Question()); }));
        EXPECT_THAT(QuestionText(), HasSubstr(told));
        Question()->confirmBtn->Press();
        app->RunFrame();
    }
    EXPECT_TRUE(Until([&] { return !repeated.Running(); }));
    EXPECT_EQ(step.tries, 4);

    // If the user quits, the task doesn't end, because its end would continue the client's start.
    step.failures = {std::make_exception_ptr(std::runtime_error("damaged"))};
    const engine::TaskHandle cancelled = host.StartTask(TryUntilDone(&step, &FailingStep::Try));
    ASSERT_TRUE(Until([] { return bool(Question()); }));
    Question()->cancelBtn->Press();
    EXPECT_TRUE(AwaitQuit());
    EXPECT_TRUE(cancelled.Running());
}

TEST_F(ChecksTest, UpdateAsksBeforeUsingMobileDataOrWithoutDiskSpace) {
    const auto check = CheckHotfixUpdate::Create();
    ASSERT_TRUE(Updater()->started);
    uint64_t freeMegabytes = 500;
    engine::Device& device = engine::Device::Get();
    device.freeDiskSpace = [&] { return freeMegabytes << 20; };
    // Offers an update of 100 megabytes, of which 40 are missing. The result is done once the update has been
    // accepted.
    const auto offerUpdate = [] {
        const auto offer = std::make_shared<HotFix::UserChooseHotFixUpdate>(40.0f * 1024, 100.0f * 1024);
        Updater()->OnChoose(offer);
        return offer;
    };

    // With enough space and a local network, there is no question.
    device.reachability = Reachability::LocalNetwork;
    EXPECT_TRUE(offerUpdate()->IsDone());
    EXPECT_EQ(QuestionText(), "");

    device.reachability = Reachability::CarrierData;
    const auto costly = offerUpdate();
    EXPECT_THAT(QuestionText(), HasSubstr("40.00MB流量"));  // "40.00 MB of data"
    EXPECT_FALSE(costly->IsDone());
    Question()->confirmBtn->Press();
    EXPECT_TRUE(costly->IsDone());

    // Only the missing part needs space on the disk.
    device.reachability = Reachability::LocalNetwork;
    freeMegabytes = 50;
    EXPECT_TRUE(offerUpdate()->IsDone());
    freeMegabytes = 30;
    const auto large = offerUpdate();
    EXPECT_THAT(QuestionText(), AllOf(HasSubstr("30.00MB"), HasSubstr("40.00MB")));
    Question()->confirmBtn->Press();
    EXPECT_FALSE(large->IsDone());
    freeMegabytes = 500;
    Question()->confirmBtn->Press();
    EXPECT_TRUE(large->IsDone());

    // The client quits if the user refuses the update.
    freeMegabytes = 0;
    offerUpdate();
    Question()->cancelBtn->Press();
    EXPECT_TRUE(AwaitQuit());
}

TEST_F(ChecksTest, UserCanTryAgainAfterAFailedUpdate) {
    const auto check = CheckHotfixUpdate::Create();
    const std::pair<const char*, const char*> failures[] = {
        {"any other error", "无法连接到服务器"},  // "can't connect to the server"
        {"Disk full. Path /a", "存储空间不足"},   // "not enough space"
    };
    for (const auto& [error, told] : failures) {
        // The loading screen has its own notice about a full disk, which the question replaces.
        Loading::Utils::ShowNotice(Windows().Transform(), "Notice", "The disk is full", "OK");
        EXPECT_TRUE(Until([] { return bool(Question()); }));
        const auto failure = std::make_shared<HotFix::HotfixUpdateError>(/*retryTimes=*/2, error);
        Updater()->OnError(failure);
        app->RunFrame();
        EXPECT_EQ(Windows().GetComponentsBelow<UI::CommonRemindWindow>().size(), 1u);
        EXPECT_THAT(QuestionText(), HasSubstr(told));
        EXPECT_FALSE(failure->IsDone());
        Question()->confirmBtn->Press();
        EXPECT_TRUE(failure->IsDone());
    }
    EXPECT_FALSE(check->IsDone());
    Updater()->OnFinish();
    EXPECT_TRUE(check->IsDone());
    EXPECT_TRUE(app->IsRunning());
}

TEST_F(ChecksTest, UpdateCheckEndsAtOnceWithoutAServerForTheConfiguration) {
    // Environment 0 has no such server.
    using Environment::Protocol::IEnvironmentManager;
    APPFramework::ServiceManager::Get<IEnvironmentManager>()->SetEnvironment(0);
    EXPECT_TRUE(CheckHotfixUpdate::Create()->IsDone());
}

TEST_F(ChecksTest, BannedUserCanTryAgainWhenTheBanEnds) {
    constexpr int32_t BannedForATime = 20073, BannedForever = 20057, OtherError = 1004;
    // Returns the description of a failed login with this error code. A ban for a time ends in two seconds.
    const auto failureWith = [](int32_t code) {
        engine::JsonData failure;
        failure["detailErrorCode"] = code;
        failure["message"] = R"({"data":{"hint_message":"Later","ban_left_time":2}})";
        return failure.Write();
    };
    int tries = 0;
    const auto tryAgain = [&] { ++tries; };
    LoginErrorWindow window;
    EXPECT_FALSE(window.ShowIfBanned(failureWith(OtherError), tryAgain));
    EXPECT_FALSE(window.ShowIfBanned("no JSON", tryAgain));
    EXPECT_FALSE(Question());

    ASSERT_TRUE(window.ShowIfBanned(failureWith(BannedForATime), tryAgain));
    EXPECT_EQ(QuestionText(), "Later");
    EXPECT_FALSE(Question()->confirmBtn->Owner().Active());
    Run(3.5);
    ASSERT_TRUE(Question()->confirmBtn->Owner().Active());
    Question()->confirmBtn->Press();
    EXPECT_EQ(tries, 1);
    app->RunFrame();
    EXPECT_FALSE(Question());

    ASSERT_TRUE(window.ShowIfBanned(failureWith(BannedForever), tryAgain));
    Run(3.5);
    EXPECT_FALSE(Question()->confirmBtn->Owner().Active());
}

TEST_F(ChecksTest, UserCanTryAgainAtOnceAfterANetworkErrorOrAClosedLoginWindow) {
    int tries = 0;
    const auto tryAgain = [&] { ++tries; };
    LoginErrorWindow window;
    for (const char* failure : {"no JSON", ""}) {
        window.Open(failure, tryAgain);
        EXPECT_EQ(QuestionText(), "网络连接异常，请重新尝试。");  // "a problem with the network, try again"
    }
    Question()->confirmBtn->Press();
    EXPECT_EQ(tries, 1);
    window.ShowNotSignedIn(tryAgain);
    EXPECT_EQ(QuestionText(), "您还没有登录。");  // "you aren't signed in"
    Question()->confirmBtn->Press();
    EXPECT_EQ(tries, 2);
}

TEST_F(ChecksTest, VisitorCanTryAgainAfterAFailedLogin) {
    Login::Tessera::LoginService::Init();
    const auto check = CheckLogin::Create();
    server.Route("GET", "/refusal", [](const outside::Request&, outside::Reply reply) {
        reply.Send(R"({"error_code":20057,"error_msg":"No visitors"})");
    });
    // Logs in as a visitor, which fails, and tries again.
    const auto failOnce = [this](outside::Fault fault) {
        fault.times = 1;
        server.AddFault("/vr/account/platform/auth/v1/anonymous/login", fault);
        ASSERT_TRUE(Window());
        app->RunFrame();
        VisitorButton().Press();
        ASSERT_TRUE(Until([] { return bool(Question()); }));
        Question()->confirmBtn->Press();
    };

    // After a refusal, the user can choose another way to log in.
    const outside::Fault refusals[] = {{.redirect = "/refusal"}, {.status = 403}};
    for (const outside::Fault& refusal : refusals) {
        failOnce(refusal);
        EXPECT_TRUE(Until([] { return bool(Window()); }));
        EXPECT_FALSE(check->IsDone());
    }

    // After a damaged response, a page that isn't JSON, the user stays a visitor.
    failOnce({.status = 200});
    EXPECT_TRUE(Until([&] { return check->IsDone(); }));
    EXPECT_FALSE(Window());
    Login::Tessera::LoginService::UnInit();
}

TEST_F(ChecksTest, BackKeyQuitsWhenPressedTwiceWithinTwoSeconds) {
    VR::Vask::KeyCodeManager::Instance()->Init();
    const auto press = [this] {
        engine::Input::Get().SetKey(engine::ui::KeyCode::Escape, true);
        app->RunFrame();
        engine::Input::Get().SetKey(engine::ui::KeyCode::Escape, false);
        app->RunFrame();
    };

    press();
    Run(2.1);
    press();
    EXPECT_TRUE(app->IsRunning());

    press();
    EXPECT_TRUE(AwaitQuit());
}

TEST_F(ChecksTest, SoftResetClearsTheMoneyAndOnRequestAlsoTheLogin) {
    // The object is inactive, so the component doesn't start the client.
    engine::SceneObject* entrance = engine::SceneObject::Create("Client");
    entrance->SetActive(false);
    MetaEntrance& client = *entrance->AddComponent<MetaEntrance>();
    MetaCore::GlobalData& data = MetaCore::GlobalData::Instance();
    for (const bool keepsLogin : {true, false}) {
        data.vr_token = "token";
        data.mapCurrency[1] = nullptr;
        client.Initialize(keepsLogin);
        EXPECT_TRUE(data.mapCurrency.empty());
        EXPECT_EQ(data.vr_token, keepsLogin ? "token" : "");
    }
    data.SetIsLogin(false);
}

TEST_F(ChecksTest, DataForFraudDetectionHasThePlayersPosition) {
    APPFramework::InputSDK::Player::Instance()->Transform().SetPosition({1, 2.5f, -3});
    for (const bool whole : {true, false}) {
        const auto data = engine::JsonData::Parse(MetaEntrance::GetRiskJson(whole));
        EXPECT_EQ(data.At("extra").At("position").AsText(), "1.00_2.50_-3.00");
        // Only the whole data begins with most of the device's ids, of which "c" is the first.
        EXPECT_EQ(data.Keys().front(), whole ? "c" : "z");
    }
}

TEST(PackageUpdate, FileNameIsTheLastPartOfTheUrlsPath) {
    EXPECT_EQ(CheckPackageUpdate::FileNameOf("https://ostrel.example/a/../b/ostrel.apk?v=/2"), "ostrel.apk");
    for (const char* url : {"https://ostrel.example/a/", "https://ostrel.example/a/..", "nonsense", ""})
        EXPECT_THROW(CheckPackageUpdate::FileNameOf(url), engine::InvalidArgumentError) << url;
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaEntrance
