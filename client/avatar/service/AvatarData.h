#pragma once

#include <map>
#include <vector>

#include "client/avatar/service/IAvatarModel.h"

namespace Telvo::Zuzi::QEL::Avatar::Abstract {

/// The animation that an avatar plays, and the two objects that can play it: one on the CPU, one on the GPU.
/// `CurAnimType` selects one of these players.
class BaseAvatarAnimData {
public:
    using AnimationType = Config::Define::Avatar::AnimationType;
    using AvatarAnimationState = Config::Define::Avatar::AvatarAnimationState;
    using Player = std::shared_ptr<Protocol::IAvatarAnim>;

    virtual ~BaseAvatarAnimData() = default;

    Player CpuAnimation;
    /// Animation player for avatars in crowds. It runs on the GPU.
    Player GpuAnimation;
    AnimationType CurAnimType = AnimationType::DEFAULT;
    std::string CurAnimationName;
    AvatarAnimationState CurAnimState = AvatarAnimationState::IDLE;

    virtual std::string GetAnimationName(AvatarAnimationState animType) const = 0;
    virtual void InitAnimation(Player cpuAnimation, Player gpuAnimation, AnimationType animationType) = 0;
    /// Returns the animation player that `CurAnimType` selects, or null if no type has been chosen.
    virtual Player GetAnimation() const = 0;

    void SetAnimData(const std::string& name, AnimationType animType);
    void SetAnimData(AvatarAnimationState state, AnimationType animType);
};

/// An avatar's bones, and the text that shapes them. The bones are either in BoneDic by name, or in BoneArr
/// with their indices in NameIndexDic.
class BaseAvatarBodyFaceData {
public:
    using Bone = engine::Ref<engine::Transform>;

    virtual ~BaseAvatarBodyFaceData() = 0;

    std::map<std::string, Bone> BoneDic;
    std::vector<Bone> BoneArr;
    std::map<std::string, int32_t> NameIndexDic;
    /// The text that shapes the bones; see AvatarBodyFaceMaker.
    std::string MakeData;
    /// The bone that is raised or lowered so that the feet stand on the ground.
    Bone RotateRoot;

    /// Stores the bones and `makeData`, the text that shapes them. The bones are either in `boneDic`, or in
    /// `boneArr` with their indices in `nameIndexDic`.
    void SetBodyFaceData(std::map<std::string, Bone> boneDic, std::map<std::string, int32_t> nameIndexDic,
                         std::vector<Bone> boneArr, engine::Transform* rotateRoot, std::string makeData);
};

}  // namespace Telvo::Zuzi::QEL::Avatar::Abstract

namespace Telvo::Zuzi::QEL::Avatar {

class AvatarAnimData : public Abstract::BaseAvatarAnimData {
public:
    /// Returns the name of the animation for a state, or an empty string if there is none.
    std::string GetAnimationName(AvatarAnimationState animType) const override;
    /// Stores both animation players, but ignores `animationType`: SetAnimData() selects the player.
    void InitAnimation(Player cpuAnimation, Player gpuAnimation, AnimationType animationType) override;
    Player GetAnimation() const override;
};

class AvatarBodyFaceData : public Abstract::BaseAvatarBodyFaceData {};

}  // namespace Telvo::Zuzi::QEL::Avatar
