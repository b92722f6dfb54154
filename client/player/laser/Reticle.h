#pragma once

#include "client/player/rig/PointerEvent.h"

namespace Telvo::VR {

/// The mark of a gaze that a button presses: a ring, with a dot in it over what would react. A shader draws
/// it from two global values.
class Reticle : public PointerEvent {
public:
    engine::Colour mReticleColor{0, 1, 0, 1};
    float mReticleInnerRingRadius = 0.2f, mReticleOutRingRadius = 0.5f, mEdgeMax = 0.55f, mEdgeRange = 0.1f;

    void OnPointerEnter(SceneObject*, engine::Vector3, bool isInteractive) override {
        SetReticle(isInteractive);
    }
    void OnPointerStay(SceneObject*, engine::Vector3, bool isInteractive) override {
        SetReticle(isInteractive);
    }
    void OnPointerExit(SceneObject*) override { ResetReticle(); }

    void OnStarted() override;
    void OnEnabled() override { ResetReticle(); }

    BOOST_DESCRIBE_CLASS(Reticle, (PointerEvent),
                         (mReticleColor, mReticleInnerRingRadius, mReticleOutRingRadius, mEdgeMax,
                          mEdgeRange),
                         (), ())

private:
    void SetReticle(bool interactive);
    void ResetReticle();
};

/// The mark of a gaze that presses by itself: over what would react a second ring closes while the time runs.
class ReticleCountDown : public PointerEvent {
public:
    void OnPointerEnter(SceneObject* curHit, engine::Vector3 intersectionPosition,
                        bool isInteractive) override;
    void OnPointerStay(SceneObject* curHit, engine::Vector3 intersectionPosition,
                       bool isInteractive) override;
    void OnPointerExit(SceneObject* curHit) override;
    void OnPointerClick(SceneObject*) override { ResetReticle(); }

    void OnEnabled() override { ResetReticle(); }
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(ReticleCountDown, (PointerEvent), (), (), ())

private:
    /// A ring that grows and shrinks like a spring.
    struct Ring {
        float min, max, current = min, target = min, speed = 0;

        void Rest() { current = target = min; }
        void Approach(float smoothTime, float dt);
    };

    void SetReticle(bool interactive);
    void ResetReticle();
    void StartTimer();
    engine::Task<> AutoClickTimer(float seconds);
    void Draw() const;

    Ring m_inner{0.18f, 0.3f}, m_outer{0.3f, 0.67f}, m_background{0.38f, 0.76f};
    float mReticleAlphaMaxLimit = 0.76f;
    bool mNeedOuterRing = false, mIsInteractive = false;
    engine::TaskHandle m_timer;
};

}  // namespace Telvo::VR
