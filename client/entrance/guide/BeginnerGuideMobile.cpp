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

/// Duration of the greeting, and of each movement of the progress bar.
constexpr double GreetingSeconds = 9, FillSeconds = 0.5;
/// What the user has to do to complete a lesson: the distance to walk, and the angles by which to turn the
/// view sideways, or up and down.
constexpr float WalkMetres = 0.5f, TurnDegrees = 60, TiltDegrees = 30;

/// What a lesson shows and says. `prompt`: key of the spoken text. `gesture`: animation of the hand that
/// shows the movement; null in the lesson about the assistant.
struct Lesson {
    const char *title, *content, *prompt, *gesture;
};
/// Returns a lesson about walking, with this gesture.
constexpr Lesson WalkLesson(const char* gesture) {
    return {"四处转转", "你可以向各个方向滑动控制盘，在欧斯楚世界中自由行走", "mobile_guide_step_2", gesture};
}
/// Returns a lesson about looking around, with this gesture.
constexpr Lesson LookLesson(const char* gesture) {
    return {"看看四周", "按住屏幕向任意方向拖动，可以旋转视角", "mobile_guide_step_3", gesture};
}
/// The lessons, indexed by the State in which they are shown: the first one is for users who have done
/// nothing yet.
constexpr Lesson Lessons[] = {
    WalkLesson("Guide_LeftHand_UpDown_Mobile"),
    WalkLesson("Guide_LeftHand_LeftRight_Mobile"),
    LookLesson("Guide_RightHand_LeftRight_Mobile"),
    LookLesson("Guide_RightHand_UpDown_Mobile"),
    {"诺洛语音助手", "有需要点击按钮，或直接喊“诺洛诺洛”，我一直都在", "mobile_guide_step_4", nullptr}};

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
    ResetMoves();

    // Greet the user. The first lesson follows after the greeting.
    Find(Voice).GetComponent<MetaCore::AudioTTS>()->Play("mobile_guide_step_1");
    m_firstLessonDelay = Utils::InvokeDelay(GreetingSeconds, {this, &BeginnerGuideMobile::ShowGuidePart});

    engine::MessageBus::Get().Post(GuideMessages::BeginnerGuideShowMainUI, /*show=*/false);
}

void BeginnerGuideMobile::OnDestroyed() {
    RestoreJoystick();
    if (m_ownsController && m_controller) m_controller->Remove();
}

// ---- The joystick

/// Makes the player's PlayerJoystickController use the guide's joystick. Adds a controller only if the player
/// has none, because two controllers would both move the player.
void BeginnerGuideMobile::UseGuideJoystick() {
    const auto rig = Player::Instance();
    m_controller = rig->GetComponent<PlayerJoystickController>();
    if (!m_controller) {
        m_controller = rig->Owner().AddComponent<PlayerJoystickController>();
        m_ownsController = true;
        // Let scripts know the new controller.
        engine::MessageBus::Get().Post(GuideMessages::InitCompatibilityPlayerJoystickController);
    }

    moveJoystick = Find(GuidePart).GetComponentBelow<MetaCore::AbstractJoystick>(/*withInactive=*/true);
    m_formerJoystick = m_controller->moveJoystick;
    m_controller->moveJoystick = moveJoystick;
}

/// Hides the guide's joystick, and gives the player's controller its former one.
void BeginnerGuideMobile::RestoreJoystick() {
    if (moveJoystick) moveJoystick->Owner().SetActive(false);

    // Leave the controller alone if it has got another joystick in the meantime.
    if (m_controller && m_controller->moveJoystick == moveJoystick)
        m_controller->moveJoystick = m_formerJoystick;
}

// ---- Lessons

/// Shows the guide's texts and its joystick, which are hidden during the greeting.
void BeginnerGuideMobile::ShowGuidePart() {
    Find(GuidePart).SetActive(true);
    ShowLesson();
}

void BeginnerGuideMobile::ShowLesson() {
    // Don't show lessons during the greeting. After the greeting, ShowGuidePart() shows the current lesson.
    if (!Find(GuidePart).Active()) return;

    const Lesson& lesson = Lessons[m_state];
    Write(Find(Title), lesson.title);
    Write(Find(Content), lesson.content);

    // Some lessons have the same prompt as the one before. Don't interrupt or repeat it.
    MetaCore::AudioTTS& voice = *Find(Voice).GetComponent<MetaCore::AudioTTS>();
    if (voice.TTSKey != lesson.prompt) {
        voice.Stop();
        voice.Play(lesson.prompt);
    }

    engine::SceneObject& hand = Find(Hand);
    hand.SetActive(lesson.gesture != nullptr);
    // In both lessons about looking around, the animated hand is at another place. Move it in the second one,
    // too: the user may have completed the first one during the greeting, when no lessons are shown.
    if (m_state >= WalkedSideways) hand.Transform().SetPosition(Find(HandAtLook).Transform().Position());
    if (lesson.gesture) hand.GetComponent<engine::Animator>()->Play(lesson.gesture);
}

/// Begins the last lesson, in which the user has to call the assistant.
void BeginnerGuideMobile::ShowAssistant() {
    // The user may have done all lessons during the greeting, before the delayed call of ShowGuidePart().
    m_firstLessonDelay.Stop();
    ShowGuidePart();
    Find(NolloButton).SetActive(true);

    // Stop using the guide's joystick: the main UI appears again now, and has its own.
    RestoreJoystick();
    engine::MessageBus::Get().Post(GuideMessages::BeginnerGuideShowMainUI, /*show=*/true);
}

/// Checks whether the user has completed the current lesson, and begins the next one.
void BeginnerGuideMobile::OnFrame() {
    TrackMoves();
    // While the progress bar is still moving after a lesson, the next one hasn't begun.
    const bool isInLesson = !m_isBarMoving && !m_ended && m_state < Tilted;
    if (!isInLesson || !IsLessonDone()) return;

    ++m_state;
    m_isBarMoving = true;
    // The last lesson, about the assistant, begins only when the progress bar has stopped.
    if (m_state != Tilted) ShowLesson();

    const auto onProgressShown = [this] {
        m_isBarMoving = false;
        ResetMoves();
        if (m_state == Tilted) ShowAssistant();
    };
    // Each completed lesson adds `offset` percent.
    const float progress = offset * static_cast<float>(m_state) / 100;
    AnimateProgress(progress, onProgressShown);
}

/// Moves the progress bar to `amount`, from 0 to 1, then calls `then`.
void BeginnerGuideMobile::AnimateProgress(float amount, std::function<void()> then) {
    m_progressAnimation.Stop();
    auto& progress = *Find(Progress).GetComponent<engine::ui::Image>();
    m_progressAnimation = engine::Tweens::Get().Start(
        DoTweenExtension::DOFillAmount(progress, amount, FillSeconds).OnComplete(std::move(then)));
}

// ---- Recognising what the user does

engine::Transform& BeginnerGuideMobile::CameraTransform() const {
    return m_controller->GetComponent<MetaCore::PlayerThirdCamera>()->thirdCamera->Transform();
}

/// Adds the user's movements since the last frame to `m_walked` and `m_tilted`.
void BeginnerGuideMobile::TrackMoves() {
    const Vector3 position = Player::Instance()->Transform().Position();
    const Vector3 step = position - m_lastPosition;
    m_lastPosition = position;

    // Split the step into its parts to the right and forward, as seen by the camera.
    const Vector3 right = CameraTransform().Right();
    const Vector3 forward = Cross(right, Vector3::Up());
    m_walked += {Dot(step, right), Dot(step, forward)};

    const float tilt = CameraTransform().Euler().x;
    m_tilted += std::abs(tilt - m_lastTilt);
    m_lastTilt = tilt;
}

/// Starts counting the user's movements anew, for the next lesson.
void BeginnerGuideMobile::ResetMoves() {
    m_lastPosition = Player::Instance()->Transform().Position();
    m_walked = {};
    m_initialAngles = CameraTransform().Euler();
    m_lastTilt = m_initialAngles.x;
    m_tilted = 0;
}

bool BeginnerGuideMobile::IsLessonDone() const {
    // `m_state` says what the user has already done, so each case checks the movement that comes next. Angles
    // are from 0 to 360 degrees, so a small turn past 0 counts as a large one.
    switch (m_state) {
        case Nothing:
            return std::abs(m_walked.y) > WalkMetres;
        case WalkedForward:
            return std::abs(m_walked.x) > WalkMetres;
        case WalkedSideways:
            return std::abs(CameraTransform().Euler().y - m_initialAngles.y) > TurnDegrees;
        default:
            return m_tilted > TiltDegrees;
    }
}

// ---- End of the guide

/// Called when the user presses the assistant's button.
void BeginnerGuideMobile::OnNolloAwake() {
    if (!m_ended) ShowTipAndEnd();
}

void BeginnerGuideMobile::OnClickCloseGuideBtn() {
    if (m_ended) return;

    // Show the text about the assistant, then end the guide as if the user had pressed the assistant's
    // button.
    m_state = Closed;
    Write(Find(Title), Lessons[Tilted].title);
    Write(Find(Content), Lessons[Tilted].content);
    Find(Hand).SetActive(false);
    m_firstLessonDelay.Stop();
    ShowTipAndEnd();
}

/// Has a tip about the assistant shown, fills the progress bar, and then ends the guide.
void BeginnerGuideMobile::ShowTipAndEnd() {
    m_ended = true;
    Find(Voice).GetComponent<MetaCore::AudioTTS>()->Stop();
    // Despite its name, this message only makes the session module show a tip about the assistant, Nollo.
    engine::MessageBus::Get().Post(GuideMessages::StartNolloVoiceCheck);
    constexpr float Complete = 1;
    AnimateProgress(Complete, [this] { End(); });
}

void BeginnerGuideMobile::End() {
    Find(GuidePart).SetActive(false);
    Find(NolloButton).SetActive(false);
    // Hand over the hint that stays on the screen after the guide. The message's handler has to move it out
    // of the guide's window, which is destroyed.
    engine::MessageBus::Get().Post(GuideMessages::BeginnerGuideShowBubleTip, &Find(Bubble));
    Find(Mask).SetActive(false);

    RestoreJoystick();
    engine::MessageBus::Get().Post(GuideMessages::BeginnerGuideShowMainUI, /*show=*/true);
    Find(Background).SetActive(false);
    Find(NolloPanel).SetActive(false);
    onComplete.Raise();
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
