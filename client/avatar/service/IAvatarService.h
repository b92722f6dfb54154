#pragma once

#include "client/avatar/service/AvatarData.h"
#include "client/framework/Service.h"
#include "engine/render/Material.h"

namespace Telvo::Zuzi::QEL::Avatar::Protocol {

/// Moves, shapes and colours avatars that others have built. All that it knows of one is in the data that
/// each call brings.
class IAvatarService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"Avatar-Protocol", "Avatar"}; }

    using Callback = std::function<void(int32_t)>;

    /// Plays what the data name. The player calls back; without a name or a player nobody does.
    virtual void PlayAnimation(const Abstract::BaseAvatarAnimData& animationData,
                               const Callback& callback) = 0;
    /// Calls back inside the call: 1, or -1 when nothing was changed because of a mistake.
    virtual void RefreshBodyFace(const Abstract::BaseAvatarBodyFaceData& bodyFaceData,
                                 const Callback& callback) = 0;
    /// Does nothing, and never calls back: whoever builds avatars dresses them.
    virtual void RefreshEquipment(const Abstract::BaseAvatarEquipmentData& avaterEquipData,
                                  const Callback& callback) = 0;

    // See PiplineShaderMngr.
    virtual void ChangeShaderByMaterial(const engine::Asset<engine::Shader>& shader,
                                        const engine::Asset<engine::Material>& material) = 0;
    virtual void ChangeShader(bool isUrp, const engine::Asset<engine::Material>& material) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Avatar::Protocol
