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

class SceneSwitch : public LoadingTest {
protected:
    using LoadingTest::LoadingTest;
};

TEST_F(SceneSwitch, EachStateIsShownInTurnAndTheSoundComesBack) {
    // The user's own settings.
    RtcClient::Instance()->SetVoiceRange(8);
    RtcClient::Instance()->SetSpeakerEnable(false, false);
    AudioListener::SetVolume(0.6f);
    engine::VideoPlayer::SetMasterVolume(0.7f);

    // The open screen mutes videos and voices. The saved range of voices stays, so that they are back even
    // after a crash.
    EXPECT_TRUE(OpenScreen());
    EXPECT_EQ(engine::VideoPlayer::MasterVolume(), 0);
    EXPECT_TRUE(service->IsLoading());
    EXPECT_EQ(Panel()->destination->Text(), "花园");
    EXPECT_EQ(RtcClient::Instance()->GetVoiceRange(), 0);
    EXPECT_EQ(engine::Preferences::Get().GetFloat("VOICERANGE"), 8);

    SendStatus(Status::BeginDownload);
    SendStatus(Status::DownloadProgressing, 1);
    Run(0.1);
    EXPECT_TRUE(Panel()->IsDownloading());

    // All further states come at once, but each is shown for its time: one second for the end of the
    // download, two seconds for the progress up to 0.9, and half a second for closing.
    SendStatus(Status::EndDownload);
    SendStatus(Status::BeginLoad);
    SendStatus(Status::LoadProgressing, 0.95f);
    MetaCore::GlobalData::SendCoreEvent("EnterSpace", {}, true);
    service->Close();
    Run(1.1);
    EXPECT_TRUE(Panel()->IsLoading());
    EXPECT_LT(Panel()->CurShowProgress(), 0.2f);
    EXPECT_EQ(AudioListener::Volume(), 0);
    Run(2.1);
    EXPECT_THAT(Panel()->CurShowProgress(), FloatNear(0.92f, 0.03f));
    Run(0.5);
    EXPECT_FALSE(Panel());
    EXPECT_FALSE(service->IsLoading());

    // The sounds fade in for a second. Then everything is as the user has set it.
    Run(1.1);
    EXPECT_THAT(heard, ElementsAre("ConferenceDisableAWSD", "ControlPlayerCollider 0",
                                   "ControlPlayerCollider 1", "OnLoadingPanelEnd 1", "ConferenceEnableAWSD"));
    EXPECT_FLOAT_EQ(AudioListener::Volume(), 0.6f);
    EXPECT_EQ(engine::VideoPlayer::MasterVolume(), 0.7f);
    EXPECT_EQ(RtcClient::Instance()->GetVoiceRange(), 8);
    EXPECT_FALSE(RtcClient::Instance()->GetSpeakerEnable(false));
}

TEST_F(SceneSwitch, RepeatedStatesAndOpeningAgainKeepTheProgress) {
    OpenScreen();
    for (const float progress : {0.3f, 0.3f, 0.31f}) SendStatus(Status::LoadProgressing, progress);
    Run(1.7);
    const float reached = Panel()->CurShowProgress();
    EXPECT_THAT(reached, FloatNear(0.3f, 0.02f));

    EXPECT_FALSE(OpenScreen());
    SendStatus(Status::BeginLoad);
    Run(0.1);
    EXPECT_GE(Panel()->CurShowProgress(), reached);

    constexpr bool ForceNew = true;
    EXPECT_TRUE(OpenScreen(1, ForceNew));
    EXPECT_EQ(Panel()->CurShowProgress(), 0);
}

/// The user goes on to another space while the loading screen is still closing. The screen must stay until
/// the user is there, and the sound must be normal afterwards.
TEST_F(SceneSwitch, ScreenStaysIfItIsOpenedAgainWhileItCloses) {
    AudioListener::SetVolume(1);
    OpenScreen();
    Run(1.1);
    service->Close();
    Run(0.3);
    EXPECT_TRUE(OpenScreen());  // closing takes half a second, so it isn't over yet
    Run(2);
    ASSERT_TRUE(Panel());
    service->Close();
    Run(0.8);
    EXPECT_FALSE(Panel());

    // Open it once more while the sound is still fading in.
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
    EXPECT_EQ(heard.back(), "OnLoadingPanelEnd 0");
}

TEST_F(SceneSwitch, UpdateReplacesTheSceneSwitchAndIgnoresItsStates) {
    OpenScreen();
    service->Open(LoadingMode::HotfixUpdate, 0, 10, nullptr);
    EXPECT_FALSE(Manager().IsLoading);
    SendStatus(Status::BeginLoad);
    Run(0.1);
    EXPECT_TRUE(Panel()->IsDownloading());

    // An unknown mode only closes the screen. Each mode accepts only its own kind of data.
    EXPECT_FALSE(service->Open(LoadingMode{7}, 0, 0, nullptr));
    EXPECT_FALSE(Panel());
    EXPECT_THROW(service->Open(LoadingMode::SceneSwitch, 0, 0, std::make_shared<OpenExtra_HotfixUpdate>()),
                 engine::InvalidArgumentError);
}

TEST_F(SceneSwitch, AdaptorSetsTheDestinationAndTurnsOffAnimations) {
    struct Decoration : Adaptor::ILoadingServiceAdaptor {
        void OnOpenLoadingPanel(LoadingPanel&) override { calls += "open "; }
        void OnCloseLoadingPanel() override { calls += "close "; }
        bool CheckRefreshLoadingPanel(LoadingPanel& panel) override {
            panel.destination->SetText("码头");
            return true;
        }
        bool BanLerp() const override { return true; }
        bool BanAutoClose() const override { return false; }
        std::shared_ptr<Config::Protocol::ZData> FindConfig(std::type_index) override { return nullptr; }
        std::string calls;
    };
    const auto decoration = std::make_shared<Decoration>();
    auto& adaptors = MetaCore::Adaptor::AdaptorMgr::Inst();
    adaptors.Register(typeid(Adaptor::ILoadingServiceAdaptor), decoration);

    OpenScreen();
    EXPECT_EQ(Panel()->destination->Text(), "码头");

    // Without animations, the screen closes within three frames.
    SendStatus(Status::BeginLoad);
    SendStatus(Status::EndLoad);
    service->Close();
    for (int frame = 0; frame < 3; ++frame) app->RunFrame();
    EXPECT_FALSE(Panel());
    EXPECT_EQ(decoration->calls, "open close ");
    adaptors.UnRegister(typeid(Adaptor::ILoadingServiceAdaptor));
}

TEST_F(SceneSwitch, FailedDownloadAsksToTryAgain) {
    struct {
        const char *error, *title;
    } const cases[] = {{"Sharing Violation on path x", "空间不足"},
                       {"No space left on DISK", "空间不足"},
                       {"Progress Timeout", "等待超时"},
                       {"Progress Timeout!", "下载失败"}};
    Manager();
    for (const auto& [error, title] : cases) {
        engine::TaskHandle asking;
        bool again = false;
        const engine::Delegate<void(const std::shared_ptr<engine::Task<>>&)> run =
            [&](const std::shared_ptr<engine::Task<>>& task) {
                asking = Manager().StartTask(std::move(*task));
            };
        app->bus.Subscribe(LoadingMessages::AskForDealDownloadFailEnd, run, true);
        app->bus.Post(LoadingMessages::AskForDealDownloadFailBegin,
                      LoadingMessages::DownloadFailure(error, [&](bool retry) { again = retry; }));
        app->bus.Unsubscribe(LoadingMessages::AskForDealDownloadFailEnd, run, true);
        const auto window = AwaitDialog();
        EXPECT_EQ(window->title->Text(), title) << error;
        EXPECT_TRUE(asking.Running());
        window->confirmBtn->Press();
        Run(0.1);
        EXPECT_TRUE(again);
        EXPECT_FALSE(asking.Running());
        EXPECT_EQ(Shown("Windows").size(), 0u);
    }
}

class HeadsetSceneSwitch : public LoadingTest {
protected:
    HeadsetSceneSwitch() : LoadingTest("headset") {}
};

TEST_F(HeadsetSceneSwitch, HeadsetShowsOnlyTheScreenAndTheHandsForItsDialogs) {
    using APPFramework::InputSDK::InputManager;
    using APPFramework::InputSDK::MotionController;
    const int loading = engine::layers::ByName("VrLoading");
    engine::Camera& eyes = *engine::Camera::Main();
    const uint32_t mask = eyes.cullingMask;
    engine::SceneObject& hand = MotionController::Instance()->LeftHand->Owner();
    const int layer = hand.Layer();

    // The camera draws only the layer for loading.
    OpenScreen();
    EXPECT_EQ(eyes.cullingMask, engine::layers::Mask(loading));
    EXPECT_EQ(Layer("Windows").Layer(), loading);

    // The hand is on this layer while a question is open.
    using Vask::Internal::UI::Question;
    Question question;
    question.Open("标题", "内容", Question::Type::OneChoosen);
    EXPECT_EQ(engine::ui::Canvas::FindAbove(&question->Owner())->Owner().Layer(), loading);
    app->RunFrame();
    EXPECT_EQ(hand.Layer(), loading);
    question.Close();
    app->RunFrame();
    EXPECT_EQ(hand.Layer(), layer);

    // The same applies to a notice, until it moves to another layer of the UI.
    engine::SceneObject* notice = engine::SceneObject::Create("Notice");
    Vask::Internal::UI::VaskUI::Instance()->Open(&notice->Transform(), false);
    app->RunFrame();
    EXPECT_EQ(hand.Layer(), loading);
    notice->SetParent(&Layer("Interactive"));
    app->RunFrame();
    EXPECT_EQ(hand.Layer(), layer);

    // A dialog of the loading screen is still open when the screen closes. The world and the hand are back.
    Utils::ShowOneChooseWindow("标题", "内容", "好", nullptr, loading, nullptr);
    AwaitDialog();
    app->RunFrame();
    EXPECT_EQ(hand.Layer(), loading);
    service->Close();
    Run(1);
    EXPECT_EQ(hand.Layer(), layer);
    EXPECT_EQ(eyes.cullingMask, mask);
    EXPECT_EQ(InputManager::Instance()->CurMode(), InputManager::Mode::ReticleCountDown);

    // The UI outlives the scene, as before.
    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);
    EXPECT_TRUE(UI::UIManager::IsInstanceValid());
    EXPECT_TRUE(Root().Owner().SurvivesSceneLoads());
}

TEST_F(HeadsetSceneSwitch, HeadsetUserCanSeeAndPressBothAnswers) {
    engine::render::Start(*app);
    engine::Input& mouse = engine::Input::Get();
    OpenScreen();
    std::string answers;
    Vask::Internal::UI::Question question;
    for (const bool first : {true, false}) {
        question.Ask("下载失败", "请检查网络设置", "回广场", "重试",
                     [&](bool again) { answers += again ? "again" : "back "; });
        const auto window = AwaitDialog();
        Run(0.5);
        const auto& button = first ? window->cancelBtn : window->confirmBtn;
        EXPECT_TRUE(engine::ui::eyes::IsVisible(button->Owner()));
        const engine::Vector3 position =
            engine::Camera::Main()->WorldToScreenPoint(button->Transform().Position());
        mouse.MoveMouse({position.x, position.y});
        Run(0.05);
        mouse.PressButton();
        Run(0.05);
        mouse.ReleaseButton();
        Run(0.05);
    }
    EXPECT_EQ(answers, "back again");
    engine::render::Stop();
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Loading
