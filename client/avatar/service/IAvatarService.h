#pragma once

#include "client/avatar/service/AvatarData.h"
#include "client/framework/Service.h"
#include "engine/render/Material.h"

namespace Telvo::Zuzi::QEL::Avatar::Protocol {

/// Plays the animations of avatars, shapes avatars and changes their shaders. The service neither creates nor
/// stores avatars: each call passes the data that it needs.
class IAvatarService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"Avatar-Protocol", "Avatar"}; }

    using Callback = std::function<void(int32_t)>;

    /// Plays an animation. `animationData` contains its name and the object that plays it; this object calls
    /// `callback`. If either is missing, `callback` is never called.
    virtual void PlayAnimation(const Abstract::BaseAvatarAnimData& animationData,
                               const Callback& callback) = 0;
    /// Shapes the avatar's body and face. Calls `callback` before it returns: with 1, or with -1 if nothing
    /// was changed because of an error.
    virtual void RefreshBodyFace(const Abstract::BaseAvatarBodyFaceData& bodyFaceData,
                                 const Callback& callback) = 0;
    /// Does nothing and never calls `callback`: the code that creates avatars also dresses them.
    virtual void RefreshEquipment(const Abstract::BaseAvatarEquipmentData& avaterEquipData,
                                  const Callback& callback) = 0;

    // The next two functions call the functions of the same name in PiplineShaderMngr.
    virtual void ChangeShaderByMaterial(const engine::Asset<engine::Shader>& shader,
                                        const engine::Asset<engine::Material>& material) = 0;
    virtual void ChangeShader(bool isUrp, const engine::Asset<engine::Material>& material) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Avatar::Protocol
