#pragma once

#include "client/player/rig/PointerEvent.h"

namespace Telvo::VR {

/// Marks where the user looks, for users who press things with a button. ReticleCountDown is for users who
/// press things by looking at them for a while.
///
/// Shows a ring, and a dot inside it while the user looks at something that can be pressed. A shader draws
/// both; this class sets the shader's global properties.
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

/// Marks where the user looks, for users who press things by looking at them for a while. While the user
/// looks at something that can be pressed, an outer ring grows until the press.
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
    /// A ring whose size moves towards a target like a spring.
    struct Ring {
        float min, max, current = min, target = min, speed = 0;

        void Reset() { current = target = min; }
        void MoveTowardsTarget(float smoothTime, float dt);
    };

    void SetReticle(bool interactive);
    void ResetReticle();
    void StartCountdown();
    engine::Task<> AutoClickTimer(float seconds);
    void Draw() const;

    Ring m_innerRing{0.18f, 0.3f}, m_outerRing{0.3f, 0.67f}, m_background{0.38f, 0.76f};
    float m_opacity = 0.76f;
    bool m_showsOuterRing = false, m_wasInteractive = false;
    engine::TaskHandle m_countdown;
};

}  // namespace Telvo::VR
