#include "client/avatar/service/AvatarService.h"

#include "client/avatar/service/AvatarBodyFaceMaker.h"
#include "client/avatar/service/StackLog.h"
#include "client/avatar/shaders/PiplineShaderMngr.h"

namespace Telvo::Zuzi::QEL::Avatar {

using engine::Severity;
using RenderPipelines::PiplineShaderMngr;

/// Plays an animation. If its name or its player is missing, only logs that, and never calls `callback`.
void AvatarService::PlayAnimation(const Abstract::BaseAvatarAnimData& animationData,
                                  const Callback& callback) {
    // Copy the name: when PlayAnim() returns, `animationData` may already name the next animation.
    const std::string name = animationData.CurAnimationName;
    if (name.empty()) {
        LogWithStack(Severity::Log,
                     "@Telvo.Zuzi.QEL AvatarAnimData animation name can not be null or empty!! \n");
        return;
    }
    const auto player = animationData.GetAnimation();
    if (!player) {
        LogWithStack(Severity::Log,
                     "@Telvo.Zuzi.QEL AvatarService IPlayAnimation animation can not be null!! \n");
        return;
    }
    player->PlayAnim(name, callback);
    player->SetCurAnimationName(name);
}

void AvatarService::RefreshBodyFace(const Abstract::BaseAvatarBodyFaceData& bodyFaceData,
                                    const Callback& callback) {
    AvatarBodyFaceMaker::MakeBodyFace(bodyFaceData.BoneDic, bodyFaceData.BoneArr, bodyFaceData.NameIndexDic,
                                      bodyFaceData.RotateRoot.Get(), bodyFaceData.MakeData, callback);
}

void AvatarService::RefreshEquipment(const Abstract::BaseAvatarEquipmentData&, const Callback&) {}

void AvatarService::ChangeShaderByMaterial(const engine::Asset<engine::Shader>& shader,
                                           const engine::Asset<engine::Material>& material) {
    PiplineShaderMngr::ChangeShaderByMaterial(shader, material);
}

void AvatarService::ChangeShader(bool isUrp, const engine::Asset<engine::Material>& material) {
    PiplineShaderMngr::ChangeShader(isUrp, material);
}

}  // namespace Telvo::Zuzi::QEL::Avatar
