#pragma once

#include <cstdint>
#include <string>

#include "engine/render/animation/Animator.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Tells by an avatar's animator what its body is doing.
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

    /// Without an animator every state is AnimState_Error.
    explicit AvatarAnimation(engine::Animator* animator) : m_animator(animator) {}

    // Both only set how fast the present state plays.
    void PlayMoveAnimation(float speed);
    void PlayIdleAnimation(float speed) { PlayMoveAnimation(speed); }
    /// Empty when nothing plays.
    std::string GetAnimName() const;
    AnimState GetAnimState() const;

private:
    engine::Ref<engine::Animator> m_animator;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
