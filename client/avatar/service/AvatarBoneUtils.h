#pragma once

#include <set>

#include "client/avatar/service/IAvatarModel.h"
#include "client/config/avatar/ControlItem.h"

namespace Telvo::Zuzi::QEL::Avatar {

/// Resets an avatar's bones to the rest pose of its model. Inactive bones stay as they are.
///
/// `divisor` is the factor by which the stored rest pose was multiplied; see AvatarBoneIniData. Main thread
/// only.
class AvatarBoneUtils {
public:
    using ControlType = Config::Define::Avatar::ControlItem::ControlType;

    // These functions do nothing if the model or its root bone is null.

    static void ResetBone(const Protocol::IAvatarModel* model, float divisor = 10000);
    static void ResetBone(int32_t staticId, engine::Transform* rootBone, float divisor = 10000);
    /// The next two functions reset only the bones that `resetType` selects. CONTROL_HEAD selects the bones
    /// in `faceBones`, CONTROL_BODY all others. Any other type selects none.
    static void ResetBone(const Protocol::IAvatarModel* model, ControlType resetType,
                          const std::set<std::string>& faceBones, float divisor = 10000);
    static void ResetBone(int32_t staticId, engine::Transform* rootBone, ControlType resetType,
                          const std::set<std::string>& faceBones, float divisor = 10000);
};

}  // namespace Telvo::Zuzi::QEL::Avatar
