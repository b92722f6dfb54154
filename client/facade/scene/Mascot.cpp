#include "client/facade/scene/Mascot.h"

#include <cmath>

#include "engine/scene/Application.h"

namespace {

constexpr const char* Idle = "nollo_jiqiren1_daiji";
constexpr const char* Greet = "nollo_jiqiren1_dazhaohu";
constexpr const char* Point = "nollo_jiqiren1_zhishifangxiang";
/// Duration of the blend from one gesture to the next.
constexpr float BlendSeconds = 0.25f;

}  // namespace

void nollo_jiqiren_controller::OnStarted() {
    video = GetComponent<engine::VideoPlayer>();
    animator = GetComponent<engine::Animator>();
    for (engine::Renderer* part : Owner().GetComponentsBelow<engine::Renderer>()) {
        if (part->Owner().Name() == "Face") m_face = part;
    }
    // Keep the face dark until the first video frame has arrived.
    if (m_face) m_face->OwnMaterial()->SetMainTexture(engine::Asset<engine::Texture>::Make(1, 1));
    // Open the idle film here, because Daiji() doesn't do so if the animator is idling already.
    if (video && !videoClips.empty()) video->Open(videoClips.front(), /*play=*/true);
    Daiji();
}

/// Shows the film on the robot's face.
void nollo_jiqiren_controller::OnFrame() {
    // Picture() is null while the next film is loading. The robot's face then keeps showing the last frame.
    if (!m_face || !video || !video->Picture()) return;
    const auto material = m_face->OwnMaterial();
    if (material->MainTexture() != video->Picture()) material->SetMainTexture(video->Picture());
}

/// Lets the robot idle.
void nollo_jiqiren_controller::Daiji() { PlayGesture(Idle, /*film=*/0, /*angle=*/-90, /*loops=*/true); }
/// Lets the robot greet.
void nollo_jiqiren_controller::Dazhaohu() { PlayGesture(Greet, /*film=*/1, /*angle=*/-90, /*loops=*/false); }
/// Lets the robot point ahead.
void nollo_jiqiren_controller::Zhishifangxiang() {
    PlayGesture(Point, /*film=*/2, /*angle=*/0, /*loops=*/false);
}

/// Plays an animation together with a film on the robot's face, and turns the robot to `angle`. `film` is an
/// index in `videoClips`.
void nollo_jiqiren_controller::PlayGesture(const char* animation, int32_t film, float angle, bool loops) {
    if (video) video->loop = loops;
    Play(animation, film, angle);
}

void nollo_jiqiren_controller::Play(const std::string& stateName, int32_t clipIndex, float angle) {
    if (isWaitAnimator || !animator || !ActiveAndEnabled()) return;
    const engine::Animator::Info current = animator->Current();
    if (current.Is(stateName)) return;
    // A gesture can start only while the robot idles. During any other animation, drop the gesture and call
    // Daiji(), which lets the robot idle, so that the next gesture can start.
    if (stateName != Idle && !current.Is(Idle)) {
        Daiji();
        return;
    }

    isWaitAnimator = true;
    Rotate(angle);
    animator->CrossFade(stateName, BlendSeconds);
    const bool hasFilm = clipIndex >= 0 && static_cast<size_t>(clipIndex) < videoClips.size();
    if (video && hasFilm) video->Open(videoClips[static_cast<size_t>(clipIndex)], /*play=*/true);
    m_gesture = StartTask(AwaitGestureEnd());
}

/// Waits until the animation has ended, then lets the robot idle.
engine::Task<> nollo_jiqiren_controller::AwaitGestureEnd() {
    // The film needs a moment to load. Before that, its duration isn't known.
    constexpr float LoadSeconds = 0.1f;
    co_await engine::Seconds(LoadSeconds);

    // Let the film on the face end together with the gesture.
    const float gestureSeconds = animator ? animator->Current().length : 0;
    if (video && gestureSeconds > 0 && video->Duration() > 0)
        video->speed = static_cast<float>(video->Duration()) / gestureSeconds;

    if (gestureSeconds > LoadSeconds) co_await engine::Seconds(gestureSeconds - LoadSeconds);
    // Allow the next gesture.
    isWaitAnimator = false;
    Daiji();
}

void nollo_jiqiren_controller::Rotate(float eulerAngles) {
    if (!ActiveAndEnabled()) return;
    m_turn.Stop();
    m_targetAngle = eulerAngles;
    m_turn = StartTask(TurnTo(eulerAngles));
}

/// Turns the robot to the angle `to`, in degrees, within `RotateTime` seconds.
engine::Task<> nollo_jiqiren_controller::TurnTo(float to) {
    const auto setAngle = [this](float angle) {
        Transform().SetLocalRotation(engine::Quaternion::Euler({0, angle, 0}));
    };

    // EulerAngles() returns 270 for -90 degrees. Make such angles negative, or the robot would turn a full
    // circle from 270 to -90 degrees.
    float from = Transform().LocalRotation().EulerAngles().y;
    if (from > 180) from = std::fmod(from, 360.0f) - 360;

    // Turn in visible steps, as a robot does. The pause between two steps is a whole number of milliseconds.
    constexpr float Steps = 20;
    const float pause = std::trunc(RotateTime * 1000 / Steps) / 1000;
    float time = 0;
    while (time < pause * Steps) {
        const float step = std::floor(time / pause) + 1;
        setAngle(from + (to - from) * step / Steps);
        co_await engine::NextFrame();
        time += engine::FrameTime();
    }
    setAngle(to);
}

void nollo_jiqiren_controller::OnDisabled() {
    // Finish the turn at once, because its task ends here.
    if (m_turn.Running()) Transform().SetLocalRotation(engine::Quaternion::Euler({0, m_targetAngle, 0}));
    m_turn.Stop();
    m_gesture.Stop();
    // The stopped task can't reset this any more.
    isWaitAnimator = false;
}
