#pragma once

#include <map>
#include <vector>

#include "client/avatar/service/IAvatarModel.h"

namespace Telvo::Zuzi::QEL::Avatar::Abstract {

/// What an avatar plays, and which of its two players does it.
class BaseAvatarAnimData {
public:
    using AnimationType = Config::Define::Avatar::AnimationType;
    using AvatarAnimationState = Config::Define::Avatar::AvatarAnimationState;
    using Player = std::shared_ptr<Protocol::IAvatarAnim>;

    virtual ~BaseAvatarAnimData() = default;

    Player CpuAnimation;
    /// Moves crowds, on the graphics card.
    Player GpuAnimation;
    AnimationType CurAnimType = AnimationType::DEFAULT;
    std::string CurAnimationName;
    AvatarAnimationState CurAnimState = AvatarAnimationState::IDLE;

    virtual std::string GetAnimationName(AvatarAnimationState animType) const = 0;
    virtual void InitAnimation(Player cpuAnimation, Player gpuAnimation, AnimationType animationType) = 0;
    /// The player whose turn it is; none before a type was chosen.
    virtual Player GetAnimation() const = 0;

    void SetAnimData(const std::string& name, AnimationType animType);
    void SetAnimData(AvatarAnimationState state, AnimationType animType);
};

/// An avatar's bones, and the text that shapes them. Either BoneDic is filled, or BoneArr with NameIndexDic.
class BaseAvatarBodyFaceData {
public:
    using Bone = engine::Ref<engine::Transform>;

    virtual ~BaseAvatarBodyFaceData() = 0;

    std::map<std::string, Bone> BoneDic;
    std::vector<Bone> BoneArr;
    std::map<std::string, int32_t> NameIndexDic;
    /// See AvatarBodyFaceMaker.
    std::string MakeData;
    /// Gets the height at which the feet stand on the ground.
    Bone RotateRoot;

    void SetBodyFaceData(std::map<std::string, Bone> boneDic, std::map<std::string, int32_t> nameIndexDic,
                         std::vector<Bone> boneArr, engine::Transform* rotateRoot, std::string makeData);
};

}  // namespace Telvo::Zuzi::QEL::Avatar::Abstract

namespace Telvo::Zuzi::QEL::Avatar {

class AvatarAnimData : public Abstract::BaseAvatarAnimData {
public:
    /// Empty for a state without an animation.
    std::string GetAnimationName(AvatarAnimationState animType) const override;
    /// Takes the players only: SetAnimData() chooses between them.
    void InitAnimation(Player cpuAnimation, Player gpuAnimation, AnimationType animationType) override;
    Player GetAnimation() const override;
};

class AvatarBodyFaceData : public Abstract::BaseAvatarBodyFaceData {};

}  // namespace Telvo::Zuzi::QEL::Avatar
