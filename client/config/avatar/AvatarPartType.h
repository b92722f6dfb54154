#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Don't change these names and numbers: tables and outfits use them to refer to parts.
// clang-format off
#define AVATAR_PART_TYPES(PART) \
    /* First-generation parts */ \
    PART(Face, 0) PART(Brow, 1) PART(Eye, 2) PART(Nose, 3) PART(Ear, 4) PART(Mouth, 5) \
    PART(FacePartCount, 6) PART(Color, 7) PART(Hair, 8) PART(Cloth, 9) PART(Glass, 10) PART(Shoes, 11) \
    PART(Bracelet, 12) PART(Badge, 13) PART(Head, 14) PART(HeadOrnament, 15) PART(FootOrnament, 16) \
    PART(BackOrnament, 17) PART(EarOrnament, 18) PART(GlassOrnament, 19) PART(ShoulderOrnament, 20) \
    PART(AllPartCount, 21) \
    /* Meshes of the body */ \
    PART(body_mesh, 22) PART(face_mesh, 23) PART(head_mesh, 24) PART(hips_mesh, 25) PART(foot_mesh, 26) \
    PART(left_hand_mesh, 27) PART(lower_arm_mesh, 28) PART(lower_leg_mesh, 29) PART(upper_arm_mesh, 30) \
    PART(upper_leg_mesh, 31) PART(right_hand_mesh, 32) \
    /* What standard avatars wear */ \
    PART(StandardHat, 33) PART(StandardCloth, 34) PART(StandardCoat, 35) PART(StandardTrousers, 36) \
    PART(StandardSocks, 37) PART(StandardShoes, 38) PART(StandardGloves, 39) \
    PART(StandardHeadOrnament, 40) PART(StandardEyeOrnament, 41) PART(StandardNeckOrnament, 42) \
    PART(StandardShoulderOrnament, 43) PART(StandardChestOrnament, 44) PART(StandardWaistOrnament, 45) \
    PART(StandardBackOrnament, 46) PART(StandardOtherOrnament, 47) PART(StandardLegOrnament, 48) \
    PART(StandardMouthOrnament, 49) PART(StandardLeftHandOrnament, 50) \
    PART(StandardRightHandOrnament, 51) PART(StandardLeftHandObject, 52) \
    PART(StandardRightHandObject, 53) \
    /* Meshes of new standard avatars */ \
    PART(NewStandard_hair_mesh, 10010) PART(NewStandard_face_mesh, 10020) \
    PART(NewStandard_head_mesh, 10030) PART(NewStandard_body_mesh, 10040) \
    PART(NewStandard_hips_mesh, 10045) PART(NewStandard_upper_leg_mesh, 10050) \
    PART(NewStandard_lower_leg_mesh, 10060) PART(NewStandard_foot_mesh, 10070) \
    PART(NewStandard_upper_arm_mesh, 10080) PART(NewStandard_lower_arm_mesh, 10090) \
    PART(NewStandard_left_hand_mesh, 10100) PART(NewStandard_right_hand_mesh, 10105) \
    /* What new standard avatars wear and hold */ \
    PART(NewStandard_LeftHindbrain, 20010) PART(NewStandard_RightHindbrain, 20020) \
    PART(NewStandard_HeadOrnament, 20030) PART(NewStandard_EyeOrnament, 20040) \
    PART(NewStandard_Earlobe, 20050) PART(NewStandard_MouthOrnament, 20060) \
    PART(NewStandard_NeckOrnament, 20070) PART(NewStandard_LeftShoulderOrnament, 20080) \
    PART(NewStandard_RightShoulderOrnament, 20090) PART(NewStandard_ChestOrnament, 20100) \
    PART(NewStandard_BackOrnament, 20110) PART(NewStandard_WaistOrnament, 20120) \
    PART(NewStandard_Buttocks, 20130) PART(NewStandard_LeftLegRootOrnament, 20140) \
    PART(NewStandard_RightLegRootOrnament, 20150) PART(NewStandard_LeftLegOrnament, 20160) \
    PART(NewStandard_RightLegOrnament, 20170) PART(NewStandard_LeftFootOrnament, 20180) \
    PART(NewStandard_RightFootOrnament, 20190) PART(NewStandard_LeftHandOrnament, 20200) \
    PART(NewStandard_RightHandOrnament, 20210) PART(NewStandard_LeftHandObject, 20220) \
    PART(NewStandard_RightHandObject, 20230)
// clang-format on

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// All parts of avatars. There are three generations of avatars, and tables and outfits contain parts of all
/// three.
enum class AvatarPartType : int32_t {
#define PART(name, value) name = value,
    AVATAR_PART_TYPES(PART)
#undef PART
};

/// Returns the part's name, or its number if the value has no name.
std::string ToString(AvatarPartType part);
/// Returns the part with exactly that name, or std::nullopt if there is none.
std::optional<AvatarPartType> FindPart(std::string_view name);

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
