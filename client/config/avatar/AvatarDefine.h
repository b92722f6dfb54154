#pragma once

#include <array>

#include "engine/base/Describe.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

enum class AvatarGender : int32_t { None = -1, Male = 0, Female = 1 };
enum class AMode : int32_t { None = -1, AvatarOrigin = 0, AvatarSpecial = 1, AvatarNewStandard = 2 };
BOOST_DEFINE_ENUM_CLASS(AnimationType, DEFAULT, CPU_ANIMATION, GPU_ANIMATION)
BOOST_DEFINE_ENUM_CLASS(AvatarAnimationState, IDLE, SIT, STAND, WALK, RUN, MICRO_IDLE, SIT_IDLE, STATE_NUM)
BOOST_DEFINE_ENUM_CLASS(AvatarActionState, DEFAULT, NAVI, TAXI, MAGLEV_TRAINS, DRIVING)
BOOST_DEFINE_ENUM_CLASS(PlayerAnimationState, PLAYER_IDLE, PLAYER_SIT, PLAYER_STAND, PLAYER_WALK, PLAYER_RUN,
                        PLAYER_DETAIL_IDLE, PLAYER_JUMP, PLAYER_STATE_NUM)
BOOST_DEFINE_ENUM_CLASS(PlayerMoveUIState, PLAYER_MOVE_WALK, PLAYER_MOVE_RUN)
BOOST_DEFINE_ENUM_CLASS(PlayerGroundState, PLAYER_GROUND_STATE_DEFAULT, PLAYER_GROUND_STATE_STAIRWAY,
                        PLAYER_GROUND_STATE_ELEVATOR, PLAYER_GROUND_STATE_CAR)
BOOST_DEFINE_ENUM_CLASS(AvatarStyle, Style_5, Style_7, Style_3, Style_Scholar, Style_Gardener, Style_Sailor,
                        Style_Dancer, Style_Standard, Style_StandardShowA, Style_StandardShowB,
                        Style_StandardShowC, Style_StandardShowD, Style_StandardShowE, Style_StandardShowF,
                        Style_StandardShow)

/// Names and values that the code for avatars, animators and outfits shares.
struct AvatarDefine {
    static constexpr const char* Version = "4.7";

    // Names of animator parameters, and of animation states and clips.
    static constexpr const char *JumpParamName = "isJump", *SitParamName = "isSitdown",
                                *SitIdleName = "sit_down_2", *SpeedParamName = "speed",
                                *detailIdleParamName = "isShowDetail";
    static constexpr const char *ANIM_NAME_IDLE = "idle", *ANIM_NAME_WALK = "walk", *ANIM_NAME_RUN = "run",
                                *ANIM_NAME_JUMP = "jump", *ANIM_NAME_STANDUP = "stand_up",
                                *ANIM_NAME_SITDOWN1 = "sit_down_1", *ANIM_NAME_SITDOWN2 = "sit_down_2";

    /// Outfit texts: what standard avatars wear until the user chooses an outfit.
    static const std::array<const char*, 3> baseItemMale, baseItemFemale;

    static constexpr int32_t AVATAR_STANDARD_MALE_ID = 100, AVATAR_STANDARD_FEMALE_ID = 101;
    /// Position where equipment is created before an avatar puts it on. It's so high up that no one sees it.
    static constexpr engine::Vector3 EquipBornPos{0, 200000, 0};
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
