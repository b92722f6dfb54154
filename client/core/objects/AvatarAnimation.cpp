#include "client/core/objects/AvatarAnimation.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Despite the name, only sets the speed of the current animation.
void AvatarAnimation::PlayMoveAnimation(float speed) {
    if (m_animator) m_animator->speed = speed;
}

std::string AvatarAnimation::GetAnimName() const { return m_animator ? m_animator->ClipName() : ""; }

AvatarAnimation::AnimState AvatarAnimation::GetAnimState() const {
    // The animator's names of the states, in the order of AnimState.
    static constexpr const char* StateNames[AnimState_Num] = {"idle",     "walk",       "run",
                                                              "stand_up", "sit_down_1", "sit_down_2"};
    if (!m_animator) return AnimState_Error;
    const engine::Animator::Info current = m_animator->Current();
    for (int state = 0; state < AnimState_Num; ++state) {
        if (current.Is(StateNames[state])) return static_cast<AnimState>(state);
    }
    return AnimState_Error;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
