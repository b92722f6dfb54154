#pragma once

#include "client/avatar/service/IAvatarService.h"

namespace Telvo::Zuzi::QEL::Avatar {

class AvatarService final : public Protocol::IAvatarService {
public:
    void PlayAnimation(const Abstract::BaseAvatarAnimData& animationData, const Callback& callback) override;
    void RefreshBodyFace(const Abstract::BaseAvatarBodyFaceData& bodyFaceData,
                         const Callback& callback) override;
    void RefreshEquipment(const Abstract::BaseAvatarEquipmentData& avaterEquipData,
                          const Callback& callback) override;
    void ChangeShaderByMaterial(const engine::Asset<engine::Shader>& shader,
                                const engine::Asset<engine::Material>& material) override;
    void ChangeShader(bool isUrp, const engine::Asset<engine::Material>& material) override;
};

}  // namespace Telvo::Zuzi::QEL::Avatar
