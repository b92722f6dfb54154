#include "client/player/laser/Reticle.h"

#include <algorithm>

#include "client/player/rig/Smoothing.h"
#include "engine/render/ShaderValues.h"
#include "engine/scene/Application.h"

namespace Telvo::VR {

namespace {

/// Seconds for which the outer ring grows while the user looks at an object. Looking at it long enough
/// presses it: VRBaseInputModule::ReticleCountDownTime determines how long that takes.
constexpr float CountDown = 2;

/// Radius of a ring or a dot that the shader doesn't draw.
constexpr float HiddenRadius = -1;

/// Sets the sizes of the mark. Reticle and ReticleCountDown give the four numbers different meanings.
void SetShape(engine::Vector4 shape) { engine::ShaderGlobals().SetVector("_Reticle", shape); }

}  // namespace

// ---- Reticle

void Reticle::OnStarted() { engine::ShaderGlobals().SetColour("_ReticleColor", mReticleColor); }

void Reticle::ResetReticle() { SetShape({mReticleOutRingRadius, HiddenRadius, mEdgeMax, mEdgeRange}); }

/// Shows the inner dot if the user looks at something that can be pressed. ResetReticle() hides it again.
void Reticle::SetReticle(bool interactive) {
    if (interactive) SetShape({mReticleOutRingRadius, mReticleInnerRingRadius, mEdgeMax, mEdgeRange});
}

// ---- ReticleCountDown

void ReticleCountDown::Ring::MoveTowardsTarget(float smoothTime, float dt) {
    current = Smoothing::SpringSmooth(current, target, speed, smoothTime, dt);
}

/// Animates the rings that open when the user looks at something that can be pressed. AutoClickTimer()
/// animates the outer ring.
void ReticleCountDown::OnFrame() {
    constexpr float SmoothTime = 0.1f;  // seconds
    m_innerRing.MoveTowardsTarget(SmoothTime, engine::FrameTime());
    m_background.MoveTowardsTarget(SmoothTime, engine::FrameTime());
    Draw();
}

void ReticleCountDown::Draw() const {
    const float outerRadius = m_showsOuterRing ? m_outerRing.current : HiddenRadius;
    SetShape({m_background.current, m_opacity, m_innerRing.current, outerRadius});
}

/// Lets the rings open if the user looks at something that can be pressed, and close otherwise.
void ReticleCountDown::SetReticle(bool interactive) {
    for (Ring* ring : {&m_innerRing, &m_background}) ring->target = interactive ? ring->max : ring->min;
}

void ReticleCountDown::ResetReticle() {
    m_showsOuterRing = false;
    for (Ring* ring : {&m_innerRing, &m_outerRing, &m_background}) ring->Reset();
    Draw();
}

void ReticleCountDown::OnPointerEnter(SceneObject*, engine::Vector3, bool isInteractive) {
    SetReticle(isInteractive);
    if (isInteractive) StartCountdown();
    m_wasInteractive = isInteractive;
}

/// Starts or stops the countdown if the object has just begun or ceased to react to presses.
void ReticleCountDown::OnPointerStay(SceneObject*, engine::Vector3, bool isInteractive) {
    SetReticle(isInteractive);
    const bool becameInteractive = isInteractive && !m_wasInteractive;
    const bool becamePassive = !isInteractive && m_wasInteractive;
    if (becameInteractive) StartCountdown();
    if (becamePassive) {
        m_countdown.Stop();
        ResetReticle();
    }
    m_wasInteractive = isInteractive;
}

void ReticleCountDown::OnPointerExit(SceneObject*) {
    m_countdown.Stop();
    ResetReticle();
    m_wasInteractive = false;
}

void ReticleCountDown::StartCountdown() {
    m_countdown.Stop();
    m_countdown = StartTask(AutoClickTimer(CountDown));
}

/// Shows the countdown by an outer ring that grows, but doesn't click: VRBaseInputModule presses the object.
/// Ends after `seconds`.
engine::Task<> ReticleCountDown::AutoClickTimer(float seconds) {
    // Let the ring grow slightly faster than the time runs out.
    const float smoothTime = seconds - 0.2f;
    // The outer ring appears when the inner ring is this close to its largest radius.
    constexpr float RadiusTolerance = 0.04f;
    m_outerRing.target = m_outerRing.max;
    float elapsedShare = 0;
    while (elapsedShare <= 1) {
        elapsedShare += engine::FrameTime() / seconds;
        m_outerRing.MoveTowardsTarget(smoothTime, engine::FrameTime());
        m_outerRing.current = std::min(m_outerRing.current, m_outerRing.target);

        const bool isInnerRingOpen = m_innerRing.current >= m_innerRing.max - RadiusTolerance;
        if (isInnerRingOpen) m_showsOuterRing = true;
        co_await engine::NextFrame();
    }
}

}  // namespace Telvo::VR
