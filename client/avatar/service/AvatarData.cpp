#include "client/avatar/service/AvatarData.h"

namespace Telvo::Zuzi::QEL::Avatar {

namespace Abstract {

void BaseAvatarAnimData::SetAnimData(const std::string& name, AnimationType animType) {
    CurAnimationName = name;
    CurAnimType = animType;
}

void BaseAvatarAnimData::SetAnimData(AvatarAnimationState state, AnimationType animType) {
    CurAnimState = state;
    SetAnimData(GetAnimationName(state), animType);
}

BaseAvatarBodyFaceData::~BaseAvatarBodyFaceData() = default;

void BaseAvatarBodyFaceData::SetBodyFaceData(std::map<std::string, Bone> boneDic,
                                             std::map<std::string, int32_t> nameIndexDic,
                                             std::vector<Bone> boneArr, engine::Transform* rotateRoot,
                                             std::string makeData) {
    BoneDic = std::move(boneDic);
    NameIndexDic = std::move(nameIndexDic);
    BoneArr = std::move(boneArr);
    RotateRoot = rotateRoot;
    MakeData = std::move(makeData);
}

}  // namespace Abstract

std::string AvatarAnimData::GetAnimationName(AvatarAnimationState animType) const {
    using Names = Config::Define::Avatar::AvatarDefine;
    switch (animType) {
        case AvatarAnimationState::IDLE:
            return Names::ANIM_NAME_IDLE;
        case AvatarAnimationState::SIT:
            return Names::ANIM_NAME_SITDOWN1;
        case AvatarAnimationState::STAND:
            return Names::ANIM_NAME_STANDUP;
        case AvatarAnimationState::WALK:
            return Names::ANIM_NAME_WALK;
        case AvatarAnimationState::RUN:
            return Names::ANIM_NAME_RUN;
        case AvatarAnimationState::MICRO_IDLE:
            return "idle2";
        case AvatarAnimationState::SIT_IDLE:
            return Names::ANIM_NAME_SITDOWN2;
        default:
            return {};
    }
}

void AvatarAnimData::InitAnimation(Player cpuAnimation, Player gpuAnimation, AnimationType) {
    CpuAnimation = std::move(cpuAnimation);
    GpuAnimation = std::move(gpuAnimation);
}

AvatarAnimData::Player AvatarAnimData::GetAnimation() const {
    switch (CurAnimType) {
        case AnimationType::CPU_ANIMATION:
            return CpuAnimation;
        case AnimationType::GPU_ANIMATION:
            return GpuAnimation;
        default:
            return nullptr;
    }
}

}  // namespace Telvo::Zuzi::QEL::Avatar
