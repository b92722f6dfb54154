#pragma once

#include <functional>
#include <memory>
#include <string>

#include "client/config/avatar/AvatarDefine.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Avatar::Abstract {

class BaseAvatarAnimData;
class BaseAvatarBodyFaceData;
class BaseAvatarEquipmentData;

}  // namespace Telvo::Zuzi::QEL::Avatar::Abstract

namespace Telvo::Zuzi::QEL::Avatar::Protocol {

/// Plays an avatar's animations by name. The code that creates avatars implements this interface.
class IAvatarAnim {
public:
    virtual ~IAvatarAnim() = default;

    /// Returns the name of the animation that was started last.
    virtual std::string CurAnimationName() const = 0;
    virtual void SetCurAnimationName(const std::string& name) = 0;
    /// Plays an animation. The implementation decides when it calls `callback`, and with which value.
    virtual void PlayAnim(const std::string& name, const std::function<void(int32_t)>& callback) = 0;
};

/// An avatar in the scene. The code that creates avatars implements this interface.
class IAvatarModel {
public:
    using AvatarGender = Config::Define::Avatar::AvatarGender;
    using AvatarActionState = Config::Define::Avatar::AvatarActionState;
    template <typename Data>
    using Shared = std::shared_ptr<Data>;

    virtual ~IAvatarModel() = default;

    /// Returns the number of the avatar's model. Avatars with the same number have the same rest pose.
    virtual int32_t StaticId() const = 0;
    virtual void SetStaticId(int32_t staticId) = 0;
    virtual AvatarGender Gender() const = 0;
    virtual void SetGender(AvatarGender gender) = 0;
    virtual engine::Maybe<engine::Transform> ModelTransform() const = 0;
    /// Returns the topmost bone.
    virtual engine::Maybe<engine::Transform> RootBone() const = 0;
    virtual void SetRootBone(engine::Transform* rootBone) = 0;
    virtual AvatarActionState CurActionState() const = 0;
    virtual void SetCurActionState(AvatarActionState state) = 0;
    virtual Shared<Abstract::BaseAvatarAnimData> CurAvatarAnimData() const = 0;
    virtual void SetCurAvatarAnimData(Shared<Abstract::BaseAvatarAnimData> data) = 0;
    virtual Shared<Abstract::BaseAvatarBodyFaceData> CurAvatarBodyFaceData() const = 0;
    virtual void SetCurAvatarBodyFaceData(Shared<Abstract::BaseAvatarBodyFaceData> data) = 0;
    virtual Shared<Abstract::BaseAvatarEquipmentData> AvatarEquipmentData() const = 0;
    virtual void SetAvatarEquipmentData(Shared<Abstract::BaseAvatarEquipmentData> data) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Avatar::Protocol
