#pragma once

#include <set>

#include "client/avatar/service/IAvatarModel.h"
#include "client/config/avatar/ControlItem.h"

namespace Telvo::Zuzi::QEL::Avatar {

/// Leads an avatar's bones back to how those of its model rest. Hidden ones stay as they are.
///
/// `ratio` is the factor with which the rest was taken; see AvatarBoneIniData. Main thread only.
class AvatarBoneUtils {
public:
    using ControlType = Config::Define::Avatar::ControlItem::ControlType;

    // Without a model, or a root bone, nothing happens.

    static void ResetBone(const Protocol::IAvatarModel* model, float ratio = 10000);
    static void ResetBone(int32_t staticId, engine::Transform* rootBone, float ratio = 10000);
    /// CONTROL_HEAD resets the bones of the face, CONTROL_BODY all others, and anything else none.
    static void ResetBone(const Protocol::IAvatarModel* model, ControlType resetType,
                          const std::set<std::string>& faceNodeSet, float ratio = 10000);
    static void ResetBone(int32_t staticId, engine::Transform* rootBone, ControlType resetType,
                          const std::set<std::string>& faceNodeSet, float ratio = 10000);
};

}  // namespace Telvo::Zuzi::QEL::Avatar
