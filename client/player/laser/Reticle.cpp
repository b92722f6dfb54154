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

void SetShape(engine::Vector4 shape) { engine::ShaderGlobals().SetVector("_Reticle", shape); }

}  // namespace

// ---- Reticle

void Reticle::OnStarted() { engine::ShaderGlobals().SetColour("_ReticleColor", mReticleColor); }

void Reticle::ResetReticle() { SetShape({mReticleOutRingRadius, -1, mEdgeMax, mEdgeRange}); }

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
    SetShape({m_background.current, mReticleAlphaMaxLimit, m_inner.current,
              mNeedOuterRing ? m_outer.current : -1});
}

void ReticleCountDown::SetReticle(bool interactive) {
    for (Ring* ring : {&m_inner, &m_background}) ring->target = interactive ? ring->max : ring->min;
}

void ReticleCountDown::ResetReticle() {
    mNeedOuterRing = false;
    for (Ring* ring : {&m_inner, &m_outer, &m_background}) ring->Reset();
    Draw();
}

void ReticleCountDown::OnPointerEnter(SceneObject*, engine::Vector3, bool isInteractive) {
    SetReticle(isInteractive);
    if (isInteractive) StartTimer();
    mIsInteractive = isInteractive;
}

void ReticleCountDown::OnPointerStay(SceneObject*, engine::Vector3, bool isInteractive) {
    SetReticle(isInteractive);
    if (isInteractive && !mIsInteractive) StartTimer();
    if (!isInteractive && mIsInteractive) {
        m_timer.Stop();
        ResetReticle();
    }
    mIsInteractive = isInteractive;
}

void ReticleCountDown::OnPointerExit(SceneObject*) {
    m_timer.Stop();
    ResetReticle();
    mIsInteractive = false;
}

void ReticleCountDown::StartTimer() {
    m_timer.Stop();
    m_timer = StartTask(AutoClickTimer(CountDown));
}

engine::Task<> ReticleCountDown::AutoClickTimer(float seconds) {
    // The outer ring grows like a spring whose smooth time is `Ahead` seconds shorter than the countdown. It
    // appears when the inner ring is within `NearlyOpen` of its full size.
    constexpr float Ahead = 0.2f, NearlyOpen = 0.04f;
    m_outer.target = m_outer.max;
    for (float passed = 0; passed <= 1;) {
        passed += engine::FrameTime() / seconds;
        m_outer.Approach(seconds - Ahead, engine::FrameTime());
        m_outer.current = std::min(m_outer.current, m_outer.target);
        if (m_inner.current >= m_inner.max - NearlyOpen) mNeedOuterRing = true;
        co_await engine::NextFrame();
    }
}

}  // namespace Telvo::VR
