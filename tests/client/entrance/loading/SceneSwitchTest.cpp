#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/Question.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/MotionController.h"
#include "client/voice/RtcClient.h"
#include "engine/device/Preferences.h"
#include "engine/input/RobotEyes.h"
#include "engine/media/VideoPlayer.h"
#include "engine/render/Camera.h"
#include "tests/client/entrance/loading/LoadingTest.h"

namespace Telvo::Zuzi::QEL::Loading {
namespace {

using engine::AudioListener;
using Rtc::RtcClient;
using testing::ElementsAre;
using testing::FloatNear;
using Vask::Internal::UI::Question;

class SceneSwitch : public LoadingTest {
protected:
    /// Reports this error of a download to the SceneLoadingManager, and starts the task with which it
    /// answers. The task asks the user whether to try again, and calls `onAnswer`.
    engine::TaskHandle AskAboutDownload(const std::string& error, std::function<void(bool)> onAnswer) {
        SceneLoadingManager& manager = Manager();
        engine::TaskHandle question;
        const engine::Delegate<void(const std::shared_ptr<engine::Task<>>&)> start =
            [&](const std::shared_ptr<engine::Task<>>& task) {
                question = manager.StartTask(std::move(*task));
            };
        app->bus.Subscribe(LoadingMessages::AskForDealDownloadFailEnd, start, true);
        app->bus.Post(LoadingMessages::AskForDealDownloadFailBegin,
                      LoadingMessages::DownloadFailure(error, std::move(onAnswer)));
        app->bus.Unsubscribe(LoadingMessages::AskForDealDownloadFailEnd, start, true);
        return question;
    }
};

TEST_F(SceneSwitch, EachStateIsShownForItsTimeAndTheUserCanWalkAfterIt) {
    MetaCore::GlobalData::Instance().GetCurSpace()->name = "Lighthouse";
    EXPECT_TRUE(OpenScreen());
    EXPECT_TRUE(service->IsLoading());
    EXPECT_EQ(Panel()->destination->Text(), "Lighthouse");
    SendStatus(Status::BeginDownload);
    SendStatus(Status::DownloadProgressing, 1);
    Run(0.1);
    EXPECT_TRUE(Panel()->IsDownloading());

    // All other states come at once. The screen shows the end of the download for a second, then the progress
    // of loading for two seconds, and then closes within half a second.
    SendStatus(Status::EndDownload);
    SendStatus(Status::BeginLoad);
    SendStatus(Status::LoadProgressing, 0.95f);
    MetaCore::GlobalData::SendCoreEvent("EnterSpace", {}, /*global=*/true);
    service->Close();
    Run(1.1);
    EXPECT_TRUE(Panel()->IsLoading());
    EXPECT_LT(Panel()->CurShowProgress(), 0.2f);
    Run(2.1);
    EXPECT_THAT(Panel()->CurShowProgress(), FloatNear(0.92f, 0.03f));
    Run(0.5);
    EXPECT_FALSE(Panel());
    EXPECT_FALSE(service->IsLoading());

    // The user could neither walk nor fall until the screen had closed. The 1 in "OnLoadingPanelEnd 1" says
    // that the user has entered a space.
    Run(1);
    EXPECT_THAT(heard, ElementsAre(WalkingForbidden, "ControlPlayerCollider 0", "ControlPlayerCollider 1",
                                   "OnLoadingPanelEnd 1", WalkingAllowed));
}

TEST_F(SceneSwitch, SoundsVideosAndVoicesAreMutedWhileTheScreenIsOpen) {
    const auto voices = RtcClient::Instance();
    voices->SetVoiceRange(8);
    voices->SetSpeakerEnable(false, /*isPhone=*/false);
    AudioListener::SetVolume(0.6f);
    engine::VideoPlayer::SetMasterVolume(0.7f);

    OpenScreen();
    EXPECT_EQ(engine::VideoPlayer::MasterVolume(), 0);
    EXPECT_EQ(voices->GetVoiceRange(), 0);
    EXPECT_EQ(engine::Preferences::Get().GetFloat("VOICERANGE"), 8);  // so voices are back after a crash

    // The sounds fade out for a second.
    Run(1.1);
    EXPECT_EQ(AudioListener::Volume(), 0);

    // The screen closes within half a second. Then the sounds fade in for a second.
    service->Close();
    Run(1.7);
    EXPECT_FLOAT_EQ(AudioListener::Volume(), 0.6f);
    EXPECT_EQ(engine::VideoPlayer::MasterVolume(), 0.7f);
    EXPECT_EQ(voices->GetVoiceRange(), 8);
    EXPECT_FALSE(voices->GetSpeakerEnable(/*isPhone=*/false));
}

TEST_F(SceneSwitch, OnlyARestartSetsTheProgressOfAnOpenScreenBack) {
    OpenScreen();
    // The bar needs 1.5 seconds to reach 0.3, and no more for nearly the same progress.
    for (const float progress : {0.3f, 0.3f, 0.31f}) SendStatus(Status::LoadProgressing, progress);
    Run(1.7);
    const float reached = Panel()->CurShowProgress();
    EXPECT_THAT(reached, FloatNear(0.3f, 0.02f));

    EXPECT_FALSE(OpenScreen());
    SendStatus(Status::BeginLoad);
    Run(0.1);
    EXPECT_GE(Panel()->CurShowProgress(), reached);

    EXPECT_TRUE(RestartScreen());
    EXPECT_EQ(Panel()->CurShowProgress(), 0);
}

TEST_F(SceneSwitch, ScreenStaysIfItIsOpenedAgainWhileItCloses) {
    AudioListener::SetVolume(1);
    OpenScreen();
    Run(1.1);
    service->Close();
    Run(0.3);  // closing takes half a second
    ASSERT_TRUE(Panel());
    EXPECT_TRUE(OpenScreen());
    Run(2);
    ASSERT_TRUE(Panel());
    service->Close();
    Run(0.8);
    EXPECT_FALSE(Panel());

    // The screen opens once more while the sound is still fading in. The volume doesn't change by that.
    ASSERT_LT(AudioListener::Volume(), 1);
    OpenScreen();
    Run(1.1);
    service->Close();
    Run(2);
    EXPECT_FLOAT_EQ(AudioListener::Volume(), 1);
}

TEST_F(SceneSwitch, HiddenScreenCanBeClosed) {
    OpenScreen();
    Run(0.1);
    Panel()->Owner().SetActive(false);
    app->bus.Post("CloseLoadingPanel");
    Run(0.1);
    EXPECT_FALSE(Panel());
    EXPECT_EQ(heard.back(), "OnLoadingPanelEnd 0");  // 0: the user hasn't entered a space
}

TEST_F(SceneSwitch, UpdateReplacesTheSceneSwitchAndIgnoresItsStates) {
    OpenScreen();
    OpenUpdate();
    EXPECT_FALSE(Manager().IsLoading);
    SendStatus(Status::BeginLoad);
    Run(0.1);
    EXPECT_TRUE(Panel()->IsDownloading());

    // An unknown mode only closes the screen. A scene switch refuses the data of an update.
    constexpr LoadingMode Unknown{7};
    EXPECT_FALSE(service->Open(Unknown, /*cur=*/0, /*total=*/0, nullptr));
    EXPECT_FALSE(Panel());
    const auto dataOfUpdate = std::make_shared<OpenExtra_HotfixUpdate>();
    EXPECT_THROW(service->Open(LoadingMode::SceneSwitch, /*cur=*/0, /*total=*/0, dataOfUpdate),
                 engine::InvalidArgumentError);
}

/// Changes the loading screen: shows another destination, and turns off the animations. Downloaded modules
/// can register such an adaptor.
struct HarbourAdaptor : Adaptor::ILoadingServiceAdaptor {
    void OnOpenLoadingPanel(LoadingPanel&) override { calls.push_back("open"); }
    void OnCloseLoadingPanel() override { calls.push_back("close"); }
    bool CheckRefreshLoadingPanel(LoadingPanel& panel) override {
        panel.destination->SetText("Harbour");
        return true;
    }
    bool BanLerp() const override { return true; }
    bool BanAutoClose() const override { return false; }
    std::shared_ptr<Config::Protocol::ZData> FindConfig(std::type_index) override { return nullptr; }

    Lines calls;
};

TEST_F(SceneSwitch, AdaptorSetsTheDestinationAndTurnsOffAnimations) {
    const auto adaptor = std::make_shared<HarbourAdaptor>();
    auto& adaptors = MetaCore::Adaptor::AdaptorMgr::Inst();
    adaptors.Register(typeid(Adaptor::ILoadingServiceAdaptor), adaptor);

    OpenScreen();
    EXPECT_EQ(Panel()->destination->Text(), "Harbour");

    // Without animations, the screen closes within three frames.
    SendStatus(Status::BeginLoad);
    SendStatus(Status::EndLoad);
    service->Close();
    for (int frame = 0; frame < 3; ++frame) app->RunFrame();
    EXPECT_FALSE(Panel());
    EXPECT_THAT(adaptor->calls, ElementsAre("open", "close"));
    adaptors.UnRegister(typeid(Adaptor::ILoadingServiceAdaptor));
}

TEST_F(SceneSwitch, FailedDownloadAsksToTryAgain) {
    constexpr const char *DiskFull = "空间不足", *Timeout = "等待超时", *Failed = "下载失败";
    const std::pair<const char*, const char*> cases[] = {
        {"No space left on DISK", DiskFull},
        {"Sharing Violation on path x", DiskFull},  // the file can't be written either
        {"Progress Timeout", Timeout},
        {"Progress Timeout!", Failed},  // any other text
    };
    for (const auto& [error, title] : cases) {
        bool triesAgain = false;
        const engine::TaskHandle question = AskAboutDownload(error, [&](bool again) { triesAgain = again; });
        const auto window = AwaitDialog();
        EXPECT_EQ(window->title->Text(), title) << error;
        EXPECT_TRUE(question.Running());
        window->confirmBtn->Press();
        Run(0.1);
        EXPECT_TRUE(triesAgain);
        EXPECT_FALSE(question.Running());
        EXPECT_EQ(VisibleViews("Windows").size(), 0u);
    }
}

class HeadsetSceneSwitch : public LoadingTest {
protected:
    HeadsetSceneSwitch() : LoadingTest("headset") {}

    /// Clicks with the mouse at this point of the world.
    void Click(engine::Vector3 point) {
        const engine::Vector3 position = engine::Camera::Main()->WorldToScreenPoint(point);
        engine::Input& mouse = engine::Input::Get();
        mouse.MoveMouse({position.x, position.y});
        Run(0.05);
        mouse.PressButton();
        Run(0.05);
        mouse.ReleaseButton();
        Run(0.05);
    }
};

TEST_F(HeadsetSceneSwitch, HeadsetShowsOnlyTheScreenAndTheHandsForItsDialogs) {
    using APPFramework::InputSDK::InputManager;
    engine::Camera& eyes = *engine::Camera::Main();
    const uint32_t usualMask = eyes.cullingMask;
    // The only layer that the cameras draw while the screen is open.
    const int loadingLayer = engine::layers::ByName("VrLoading");
    engine::SceneObject& hand = APPFramework::InputSDK::MotionController::Instance()->LeftHand->Owner();
    const int usualLayer = hand.Layer();
    OpenScreen();
    EXPECT_EQ(eyes.cullingMask, engine::layers::Mask(loadingLayer));
    EXPECT_EQ(Layer("Windows").Layer(), loadingLayer);

    // The hand is visible while a question is open.
    Question question;
    question.Open("Title", "Text", Question::Type::OneChoosen);
    EXPECT_EQ(engine::ui::Canvas::FindAbove(&question->Owner())->Owner().Layer(), loadingLayer);
    app->RunFrame();
    EXPECT_EQ(hand.Layer(), loadingLayer);
    question.Close();
    app->RunFrame();
    EXPECT_EQ(hand.Layer(), usualLayer);

    // The hand is also visible for a notice, until the notice moves to another layer of the UI.
    engine::SceneObject* notice = engine::SceneObject::Create("Notice");
    Vask::Internal::UI::VaskUI::Instance()->Open(&notice->Transform(), /*isHideShowingUI=*/false);
    app->RunFrame();
    EXPECT_EQ(hand.Layer(), loadingLayer);
    notice->SetParent(&Layer("Interactive"));
    app->RunFrame();
    EXPECT_EQ(hand.Layer(), usualLayer);

    // The screen closes while a dialog is still open. After that, everything is as before.
    Utils::ShowOneChooseWindow("Title", "Text", "OK", /*onPress=*/nullptr, loadingLayer,
                               /*onCreate=*/nullptr);
    AwaitDialog();
    app->RunFrame();
    EXPECT_EQ(hand.Layer(), loadingLayer);
    service->Close();
    Run(1);
    EXPECT_EQ(hand.Layer(), usualLayer);
    EXPECT_EQ(eyes.cullingMask, usualMask);
    EXPECT_EQ(InputManager::Instance()->CurMode(), InputManager::Mode::ReticleCountDown);
    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);
    EXPECT_TRUE(UI::UIManager::IsInstanceValid());
    EXPECT_TRUE(Root().Owner().SurvivesSceneLoads());
}

TEST_F(HeadsetSceneSwitch, HeadsetUserCanSeeAndPressBothAnswers) {
    engine::render::Start(*app);
    OpenScreen();
    Question question;
    for (const bool cancels : {true, false}) {
        std::string answer;
        question.Ask("Title", "Text", /*cancel=*/"Back", /*confirm=*/"Again",
                     [&](bool confirmed) { answer = confirmed ? "Again" : "Back"; });
        const auto window = AwaitDialog();
        Run(0.5);
        const auto& button = cancels ? window->cancelBtn : window->confirmBtn;
        EXPECT_TRUE(engine::ui::eyes::IsVisible(button->Owner()));
        Click(button->Transform().Position());
        EXPECT_EQ(answer, cancels ? "Back" : "Again");
    }
    engine::render::Stop();
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Loading
