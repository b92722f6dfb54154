#include "client/entrance/guide/BeginnerGuideMobile.h"

#include <cmath>

#include "client/core/Utils.h"
#include "client/entrance/guide/DoTweenExtension.h"
#include "client/entrance/guide/GuideMessages.h"
#include "engine/render/animation/Animator.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

using APPFramework::InputSDK::Player;
using engine::Vector3;
using MetaCore::PlayerJoystickController;
using MetaCore::Utils;

namespace {

/// Duration of the greeting, and of each movement of the progress bar, in seconds.
constexpr double Greeting = 9, FillTime = 0.5;
/// What the user has to do to complete a lesson. `Walk`: metres to walk. `Turn`: degrees to turn the view
/// sideways. `Tilt`: degrees to turn it up or down.
constexpr float Walk = 0.5f, Turn = 60, Tilt = 30;

#define WALK "四处转转", "你可以向各个方向滑动控制盘，在欧斯楚世界中自由行走", "mobile_guide_step_2"
#define LOOK "看看四周", "按住屏幕向任意方向拖动，可以旋转视角", "mobile_guide_step_3"
/// The lessons, indexed by the State in which they are shown: the first one is for users who have done
/// nothing yet. `prompt`: key of the spoken text. `gesture`: animation of the hand that shows the movement;
/// null in the lesson about the assistant.
constexpr struct {
    const char *title, *content, *prompt, *gesture;
} Lessons[] = {
    {WALK, "Guide_LeftHand_UpDown_Mobile"},
    {WALK, "Guide_LeftHand_LeftRight_Mobile"},
    {LOOK, "Guide_RightHand_LeftRight_Mobile"},
    {LOOK, "Guide_RightHand_UpDown_Mobile"},
    {"诺洛语音助手", "有需要点击按钮，或直接喊“诺洛诺洛”，我一直都在", "mobile_guide_step_4", nullptr}};
#undef WALK
#undef LOOK

void Write(engine::SceneObject& label, const char* text) {
    label.GetComponent<engine::ui::TextGraphic>()->SetText(text);
}

}  // namespace

engine::SceneObject& BeginnerGuideMobile::Find(Part part) const { return *Utils::Get(part, this); }

void BeginnerGuideMobile::OnCreated() {
    const auto bind = [this](Part button, void (BeginnerGuideMobile::*action)()) {
        Find(button).GetComponent<engine::ui::Button>()->onClick += {this, action};
    };
    bind(NolloButton, &BeginnerGuideMobile::OnNolloAwake);
    bind(CloseButton, &BeginnerGuideMobile::OnClickCloseGuideBtn);
    UseGuideJoystick();
    SetBaseline();
    Find(Voice).GetComponent<MetaCore::AudioTTS>()->Play("mobile_guide_step_1");
    ie = Utils::InvokeDelay(Greeting, {this, &BeginnerGuideMobile::ShowGuidePart});
    engine::MessageBus::Get().Post(GuideMessages::BeginnerGuideShowMainUI, false);
}

void BeginnerGuideMobile::OnDestroyed() {
    RestoreJoystick();
    if (m_ownsController && playerJoystickController) playerJoystickController->Remove();
}

// ---- The joystick

/// Makes the player's PlayerJoystickController use the guide's joystick. Adds a controller only if the player
/// has none, because two controllers would both move the player.
void BeginnerGuideMobile::UseGuideJoystick() {
    const auto rig = Player::Instance();
    playerJoystickController = rig->GetComponent<PlayerJoystickController>();
    if (!playerJoystickController) {
        playerJoystickController = rig->Owner().AddComponent<PlayerJoystickController>();
        m_ownsController = true;
        engine::MessageBus::Get().Post(GuideMessages::InitCompatibilityPlayerJoystickController);
    }
    moveJoystick = Find(GuidePart).GetComponentBelow<MetaCore::AbstractJoystick>(true);
    m_formerJoystick = playerJoystickController->moveJoystick;
    playerJoystickController->moveJoystick = moveJoystick;
}

void BeginnerGuideMobile::RestoreJoystick() {
    if (moveJoystick) moveJoystick->Owner().SetActive(false);
    if (playerJoystickController && playerJoystickController->moveJoystick == moveJoystick)
        playerJoystickController->moveJoystick = m_formerJoystick;
}

// ---- Lessons

void BeginnerGuideMobile::ShowGuidePart() {
    Find(GuidePart).SetActive(true);
    ShowLesson();
}

void BeginnerGuideMobile::ShowLesson() {
    // Don't show lessons during the greeting. After the greeting, ShowGuidePart() shows the current lesson.
    if (!Find(GuidePart).Active()) return;
    const auto& lesson = Lessons[state];
    Write(Find(Title), lesson.title);
    Write(Find(Content), lesson.content);
    MetaCore::AudioTTS& voice = *Find(Voice).GetComponent<MetaCore::AudioTTS>();
    if (voice.TTSKey != lesson.prompt) {
        voice.Stop();
        voice.Play(lesson.prompt);
    }
    engine::SceneObject& hand = Find(Hand);
    hand.SetActive(lesson.gesture != nullptr);
    // In the lessons about looking around, the animated hand is at another place. Compare with >=, not ==:
    // the user may have passed WalkedSideways during the greeting, when no lessons are shown.
    if (state >= WalkedSideways) hand.Transform().SetPosition(Find(HandAtLook).Transform().Position());
    if (lesson.gesture) hand.GetComponent<engine::Animator>()->Play(lesson.gesture);
}

void BeginnerGuideMobile::ShowAssistant() {
    ie.Stop();
    ShowGuidePart();
    Find(NolloButton).SetActive(true);
    // Stop using the guide's joystick: the main UI appears again now, and has its own.
    RestoreJoystick();
    engine::MessageBus::Get().Post(GuideMessages::BeginnerGuideShowMainUI, true);
}

void BeginnerGuideMobile::OnFrame() {
    TrackMoves();
    if (isCheck || m_ended || state >= Tilted || !IsLessonDone()) return;
    ++state;
    isCheck = true;
    if (state != Tilted) ShowLesson();
    AnimateProgress(offset * static_cast<float>(state) / 100, [this] {
        isCheck = false;
        SetBaseline();
        if (state == Tilted) ShowAssistant();
    });
}

void BeginnerGuideMobile::AnimateProgress(float amount, std::function<void()> then) {
    m_fill.Stop();
    auto& progress = *Find(Progress).GetComponent<engine::ui::Image>();
    m_fill = engine::Tweens::Get().Start(
        DoTweenExtension::DOFillAmount(progress, amount, FillTime).OnComplete(std::move(then)));
}

// ---- Recognising what the user does

engine::Transform& BeginnerGuideMobile::CameraTransform() const {
    return playerJoystickController->GetComponent<MetaCore::PlayerThirdCamera>()->thirdCamera->Transform();
}

void BeginnerGuideMobile::TrackMoves() {
    const Vector3 position = Player::Instance()->Transform().Position(), way = position - m_place;
    m_place = position;
    const Vector3 right = CameraTransform().Right();
    m_walked += {Dot(way, right), Dot(way, Cross(right, Vector3::Up()))};
    const float tilt = CameraTransform().Euler().x;
    m_tilted += std::abs(tilt - m_tilt);
    m_tilt = tilt;
}

void BeginnerGuideMobile::SetBaseline() {
    m_place = Player::Instance()->Transform().Position();
    m_walked = {};
    initialRot = CameraTransform().Euler();
    m_tilt = initialRot.x;
    m_tilted = 0;
}

bool BeginnerGuideMobile::IsLessonDone() const {
    switch (state) {
        case Nothing:
            return std::abs(m_walked.y) > Walk;
        case WalkedForward:
            return std::abs(m_walked.x) > Walk;
        case WalkedSideways:
            return std::abs(CameraTransform().Euler().y - initialRot.y) > Turn;
        default:
            return m_tilted > Tilt;
    }
}

// ---- End of the guide

void BeginnerGuideMobile::OnNolloAwake() {
    if (std::exchange(m_ended, true)) return;
    Find(Voice).GetComponent<MetaCore::AudioTTS>()->Stop();
    engine::MessageBus::Get().Post(GuideMessages::StartNolloVoiceCheck);
    AnimateProgress(1, [this] { End(); });
}

void BeginnerGuideMobile::OnClickCloseGuideBtn() {
    if (m_ended) return;
    state = Closed;
    Write(Find(Title), Lessons[Tilted].title);
    Write(Find(Content), Lessons[Tilted].content);
    Find(Hand).SetActive(false);
    ie.Stop();
    OnNolloAwake();
}

void BeginnerGuideMobile::End() {
    Find(GuidePart).SetActive(false);
    Find(NolloButton).SetActive(false);
    engine::MessageBus::Get().Post(GuideMessages::BeginnerGuideShowBubleTip, &Find(Bubble));
    Find(Mask).SetActive(false);
    RestoreJoystick();
    engine::MessageBus::Get().Post(GuideMessages::BeginnerGuideShowMainUI, true);
    Find(Background).SetActive(false);
    Find(NolloPanel).SetActive(false);
    onComplete.Raise();
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
