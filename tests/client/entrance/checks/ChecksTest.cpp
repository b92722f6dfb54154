#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/entrance/KeyCodeManager.h"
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
#include "engine/base/Errors.h"
#include "engine/device/Device.h"
#include "tests/client/entrance/login/LoginTest.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {
namespace {

using engine::Reachability;
using testing::ElementsAre;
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
    static std::shared_ptr<FakeHotFixManager> Updates() {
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

    // The user refuses the terms, but then wants to read them again, and agrees.
    terms->disagreeBtn->Press();
    Question()->confirmBtn->Press();
    app->RunFrame();
    EXPECT_FALSE(Question());
    EXPECT_FALSE(check->IsDone());
    terms->agreeBtn->Press();
    EXPECT_TRUE(check->IsDone());
    EXPECT_TRUE(app->IsRunning());

    // Whoever refuses them twice leaves the client.
    terms->disagreeBtn->Press();
    Question()->cancelBtn->Press();
    EXPECT_TRUE(AwaitQuit());
}

/// Try() fails three times, each time with another kind of exception, and then succeeds.
struct Unlucky {
    engine::Task<> Try() {
        co_await engine::NextFrame();
        switch (++tries) {
            case 1:
                throw engine::FileError(engine::FileError::DiskFull, "Disk full");
            case 2:
                throw std::runtime_error("damaged");
            case 3:
                throw 3;
            default:
                break;
        }
    }
    int tries = 0;
};

TEST_F(ChecksTest, FailedStepIsRepeatedUntilItSucceedsOrTheUserQuits) {
    engine::Component& host = *APPFramework::Utility::App::Instance();

    // Unlucky fails three times: with a full disk, with another exception, and with one of an unknown type.
    Unlucky step;
    const engine::TaskHandle start = host.StartTask(TryUntilDone(&step, &Unlucky::Try));
    for (const char* told : {"存储空间不足", "启动时遇到问题", "启动时遇到问题"}) {
        ASSERT_TRUE(Until([] { return bool(Question()); }));
        EXPECT_THAT(QuestionText(), HasSubstr(told));
        Question()->confirmBtn->Press();
        app->RunFrame();
    }
    EXPECT_TRUE(Until([&] { return !start.Running(); }));
    EXPECT_EQ(step.tries, 4);

    // The user quits after the first failure. The step doesn't end, so that nothing else starts.
    step.tries = 0;
    const engine::TaskHandle given = host.StartTask(TryUntilDone(&step, &Unlucky::Try));
    ASSERT_TRUE(Until([] { return bool(Question()); }));
    Question()->cancelBtn->Press();
    EXPECT_TRUE(AwaitQuit());
    EXPECT_TRUE(given.Running());
}

TEST_F(ChecksTest, UpdateAsksBeforeUsingMobileDataOrWithoutDiskSpace) {
    const auto check = CheckHotfixUpdate::Create();
    const auto manager = Updates();
    ASSERT_TRUE(manager->started);
    engine::Device& device = engine::Device::Get();
    uint64_t free = 500ull << 20;
    device.freeDiskSpace = [&] { return free; };
    // Offers to download 40 of 100 megabytes. The offer is done once it has been accepted.
    const auto offer = [&] {
        const auto made = std::make_shared<HotFix::UserChooseHotFixUpdate>(40.0f * 1024, 100.0f * 1024);
        manager->OnChoose(made);
        return made;
    };

    // With enough space and a local network, there is no question.
    device.reachability = Reachability::LocalNetwork;
    EXPECT_TRUE(offer()->IsDone());
    EXPECT_EQ(QuestionText(), "");

    // Over the mobile network, the user has to agree.
    device.reachability = Reachability::CarrierData;
    const auto costly = offer();
    EXPECT_THAT(QuestionText(), HasSubstr("40.00MB流量"));
    EXPECT_FALSE(costly->IsDone());
    Question()->confirmBtn->Press();
    EXPECT_TRUE(costly->IsDone());

    // Only the missing 40 megabytes need space on the disk.
    device.reachability = Reachability::LocalNetwork;
    free = 50ull << 20;
    EXPECT_TRUE(offer()->IsDone());
    free = 30ull << 20;
    const auto large = offer();
    EXPECT_THAT(QuestionText(), AllOf(HasSubstr("30.00MB"), HasSubstr("40.00MB")));
    Question()->confirmBtn->Press();
    EXPECT_FALSE(large->IsDone());  // there is still no space
    free = 500ull << 20;
    Question()->confirmBtn->Press();
    EXPECT_TRUE(large->IsDone());

    // Whoever refuses the update leaves the client.
    free = 0;
    offer();
    Question()->cancelBtn->Press();
    EXPECT_TRUE(AwaitQuit());
}

TEST_F(ChecksTest, FailedUpdateIsReportedAndRepeated) {
    const auto check = CheckHotfixUpdate::Create();
    const auto manager = Updates();
    const std::pair<const char*, const char*> failures[] = {{"no line", "无法连接到服务器"},
                                                            {"Disk full. Path /a", "存储空间不足"}};
    for (const auto& [error, told] : failures) {
        const auto failure = std::make_shared<HotFix::HotfixUpdateError>(2, error);
        // If the disk is full, the loading panel also shows a notice. The question whether to try again has
        // to replace this notice.
        Loading::Utils::ShowNotice(Windows().Transform(), "", "", "");
        EXPECT_TRUE(Until([] { return bool(Question()); }));
        manager->OnError(failure);
        app->RunFrame();
        EXPECT_EQ(Windows().GetComponentsBelow<UI::CommonRemindWindow>().size(), 1u);
        EXPECT_THAT(QuestionText(), HasSubstr(told));
        Question()->confirmBtn->Press();
        EXPECT_TRUE(failure->IsDone());
    }

    manager->OnFinish();
    EXPECT_TRUE(check->IsDone());
    EXPECT_TRUE(app->IsRunning());
}

TEST_F(ChecksTest, UpdateCheckEndsAtOnceWithoutAServerForTheConfiguration) {
    // Environment 0 has no such server.
    using Environment::Protocol::IEnvironmentManager;
    APPFramework::ServiceManager::Get<IEnvironmentManager>()->SetEnvironment(0);
    EXPECT_TRUE(CheckHotfixUpdate::Create()->IsDone());
}

TEST_F(ChecksTest, BannedAccountCanTryAgainWhenTheBanEnds) {
    constexpr int32_t BannedForATime = 20073, BannedForever = 20057, OtherError = 1004;
    // Returns a failed login with this error code. If it's a ban for a time, two seconds are left.
    const auto failure = [](int32_t detail) {
        engine::JsonData text;
        text["detailErrorCode"] = detail;
        text["message"] = R"({"data":{"hint_message":"Later","ban_left_time":2}})";
        return text.Write();
    };
    LoginErrorWindow window;
    int tries = 0;
    const auto again = [&] { ++tries; };
    EXPECT_FALSE(window.OpenBlocked(failure(OtherError), again));
    EXPECT_FALSE(window.OpenBlocked("no JSON", again));
    EXPECT_FALSE(Question());

    // The button for trying again appears at the end of the ban.
    ASSERT_TRUE(window.OpenBlocked(failure(BannedForATime), again));
    EXPECT_EQ(QuestionText(), "Later");
    EXPECT_FALSE(Question()->confirmBtn->Owner().Active());
    Run(3.5);
    ASSERT_TRUE(Question()->confirmBtn->Owner().Active());
    Question()->confirmBtn->Press();
    EXPECT_EQ(tries, 1);
    app->RunFrame();
    EXPECT_FALSE(Question());

    ASSERT_TRUE(window.OpenBlocked(failure(BannedForever), again));
    Run(3.5);
    EXPECT_FALSE(Question()->confirmBtn->Owner().Active());

    // After other failures, the user can try again at once.
    for (const char* failure : {"no JSON", ""}) {
        window.Open(failure, again);
        EXPECT_EQ(QuestionText(), "网络连接异常，请重新尝试。");
    }
    Question()->confirmBtn->Press();
    EXPECT_EQ(tries, 2);
    window.OpenClosed(again);
    EXPECT_EQ(QuestionText(), "您还没有登录。");
}

TEST_F(ChecksTest, VisitorCanTryAgainAfterAFailedLogin) {
    Login::Tessera::LoginService::Init();
    const auto check = CheckLogin::Create();
    const std::string address = "/vr/account/platform/auth/v1/anonymous/login";
    server.Route("GET", "/refusal", [](const outside::Request&, outside::Reply reply) {
        reply.Send(R"({"error_code":20057,"error_msg":"No visitors"})");
    });
    // The server refuses the visitor, then forbids the request, then responds with a page that isn't JSON.
    const outside::Fault faults[] = {
        {.times = 1, .redirect = "/refusal"}, {.times = 1, .status = 403}, {.times = 1, .status = 200}};
    for (const outside::Fault& fault : faults) {
        server.AddFault(address, fault);
        ASSERT_TRUE(Window());
        app->RunFrame();
        VisitorButton().Press();
        ASSERT_TRUE(Until([] { return bool(Question()); }));
        Question()->confirmBtn->Press();
        // If the server has refused the visitor, trying again opens the login window. After any other
        // failure, trying again signs the visitor in at once.
        EXPECT_TRUE(Until([&] { return fault.status == 200 ? check->IsDone() : bool(Window()); }))
            << fault.status;
    }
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

TEST(PackageUpdate, FileNameIsTheLastPartOfTheUrlsPath) {
    EXPECT_EQ(CheckPackageUpdate::FileNameOf("https://ostrel.example/a/../b/ostrel.apk?v=/2"), "ostrel.apk");
    for (const char* url : {"https://ostrel.example/a/", "https://ostrel.example/a/..", "nonsense", ""})
        EXPECT_THROW(CheckPackageUpdate::FileNameOf(url), engine::InvalidArgumentError) << url;
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaEntrance
