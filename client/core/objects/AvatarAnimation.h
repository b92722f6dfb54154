#pragma once

#include <cstdint>
#include <string>

#include "engine/render/animation/Animator.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Reads from an avatar's animator what the avatar is doing, such as walking or sitting.
class AvatarAnimation {
public:
    enum AnimState : int32_t {
        AnimState_Idle = 0,
        AnimState_Walk = 1,
        AnimState_Run = 2,
        AnimState_StandUp = 3,
        AnimState_SitDown = 4,
        AnimState_SitDownIdle = 5,
        AnimState_Num = 6,
        AnimState_Error = 7,
    };

    /// If `animator` is null, GetAnimState() always returns AnimState_Error.
    explicit AvatarAnimation(engine::Animator* animator) : m_animator(animator) {}

    // The next two functions don't start an animation: they only set the speed of the current one.
    void PlayMoveAnimation(float speed);
    void PlayIdleAnimation(float speed) { PlayMoveAnimation(speed); }
    /// Returns the name of the current clip; empty if none is playing.
    std::string GetAnimName() const;
    AnimState GetAnimState() const;

private:
    engine::Ref<engine::Animator> m_animator;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
