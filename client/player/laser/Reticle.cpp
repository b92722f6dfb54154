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

void Reticle::SetReticle(bool interactive) {
    if (interactive) SetShape({mReticleOutRingRadius, mReticleInnerRingRadius, mEdgeMax, mEdgeRange});
}

// ---- ReticleCountDown

void ReticleCountDown::Ring::Approach(float smoothTime, float dt) {
    current = Smoothing::SpringSmooth(current, target, speed, smoothTime, dt);
}

void ReticleCountDown::OnFrame() {
    constexpr float SmoothTime = 0.1f;
    m_inner.Approach(SmoothTime, engine::FrameTime());
    m_background.Approach(SmoothTime, engine::FrameTime());
    Draw();
}

void ReticleCountDown::Draw() const {
    const float outerRadius = m_showsOuterRing ? m_outer.current : HiddenRadius;
    SetShape({m_background.current, m_opacity, m_inner.current, outerRadius});
}

void ReticleCountDown::SetReticle(bool interactive) {
    for (Ring* ring : {&m_inner, &m_background}) ring->target = interactive ? ring->max : ring->min;
}

void ReticleCountDown::ResetReticle() {
    m_showsOuterRing = false;
    for (Ring* ring : {&m_inner, &m_outer, &m_background}) ring->Reset();
    Draw();
}

void ReticleCountDown::OnPointerEnter(SceneObject*, engine::Vector3, bool isInteractive) {
    SetReticle(isInteractive);
    if (isInteractive) StartTimer();
    m_wasInteractive = isInteractive;
}

void ReticleCountDown::OnPointerStay(SceneObject*, engine::Vector3, bool isInteractive) {
    SetReticle(isInteractive);
    const bool becameInteractive = isInteractive && !m_wasInteractive;
    const bool becamePassive = !isInteractive && m_wasInteractive;
    if (becameInteractive) StartTimer();
    if (becamePassive) {
        m_timer.Stop();
        ResetReticle();
    }
    m_wasInteractive = isInteractive;
}

void ReticleCountDown::OnPointerExit(SceneObject*) {
    m_timer.Stop();
    ResetReticle();
    m_wasInteractive = false;
}

void ReticleCountDown::StartTimer() {
    m_timer.Stop();
    m_timer = StartTask(AutoClickTimer(CountDown));
}

engine::Task<> ReticleCountDown::AutoClickTimer(float seconds) {
    // This only shows the countdown: an outer ring grows, slightly faster than the time runs out.
    // VRBaseInputModule presses the object.
    const float smoothTime = seconds - 0.2f;
    // The outer ring appears when the inner ring is this close to its largest radius.
    constexpr float RadiusTolerance = 0.04f;
    m_outer.target = m_outer.max;
    float elapsedShare = 0;
    while (elapsedShare <= 1) {
        elapsedShare += engine::FrameTime() / seconds;
        m_outer.Approach(smoothTime, engine::FrameTime());
        m_outer.current = std::min(m_outer.current, m_outer.target);

        const bool isInnerRingOpen = m_inner.current >= m_inner.max - RadiusTolerance;
        if (isInnerRingOpen) m_showsOuterRing = true;
        co_await engine::NextFrame();
    }
}

}  // namespace Telvo::VR
