#include "session/figure/ShapeLimits.h"

#include <algorithm>

namespace Hotfix {

using engine::Vector3;
using Telvo::Zuzi::QEL::Config::Define::Avatar::UnsetNumber;

namespace {

/// Widens the range from `least` to `most` so that it includes the range from `from` to `to`, or the range
/// with the opposite signs if `isNegated` is true.
void Widen(float& least, float& most, float from, float to, bool isNegated) {
    // The control doesn't change this axis.
    if (from == UnsetNumber || to == UnsetNumber) return;

    // Negating a range also swaps its ends: 1 to 3 becomes -3 to -1.
    const float low = isNegated ? -to : from;
    const float high = isNegated ? -from : to;
    least = std::min(least, low);
    most = std::max(most, high);
}

}  // namespace

std::string MirroredBone(const std::string& bone) {
    constexpr std::string_view Left = "left_";
    return bone.starts_with(Left) ? "right_" + bone.substr(Left.size()) : "";
}

ShapeLimits::ShapeLimits(const Table& table) {
    for (const auto& [group, controls] : table.controlData) {
        for (const auto& [id, control] : controls) {
            const std::string& bone = control->controlName[0];
            Add(bone, *control, /*mirrored=*/false);

            // Some controls also change the matching bone on the other side of the body.
            const bool changesBothSides = control->mirror[0] == 1;
            const std::string otherBone = changesBothSides ? MirroredBone(bone) : "";
            if (!otherBone.empty()) Add(otherBone, *control, /*mirrored=*/true);
        }
    }
}

void ShapeLimits::Add(const std::string& name, const Control& control, bool mirrored) {
    Bone& bone = m_bones[name];
    // Mirroring a bone to the other side negates x of its position, and y and z of its rotation.
    bone.position.Allow(control.positionMin[0], control.positionMax[0], /*negatesX=*/mirrored,
                        /*negatesYZ=*/false);
    bone.rotation.Allow(control.rotationMin[0], control.rotationMax[0], /*negatesX=*/false,
                        /*negatesYZ=*/mirrored);
    bone.scale.Allow(control.scaleMin[0], control.scaleMax[0], /*negatesX=*/false, /*negatesYZ=*/false);
}

void ShapeLimits::Range::Allow(Vector3 from, Vector3 to, bool negatesX, bool negatesYZ) {
    Widen(least.x, most.x, from.x, to.x, negatesX);
    Widen(least.y, most.y, from.y, to.y, negatesYZ);
    Widen(least.z, most.z, from.z, to.z, negatesYZ);
}

Vector3 ShapeLimits::Range::Clamp(Vector3 value) const {
    return {std::clamp(value.x, least.x, most.x), std::clamp(value.y, least.y, most.y),
            std::clamp(value.z, least.z, most.z)};
}

void ShapeLimits::ClampBone(engine::Transform& bone, Vector3 restPosition, Vector3 restRotation) const {
    // Bones that no control changes have to stay in their rest pose.
    static const Bone NoChange;
    const auto found = m_bones.find(bone.Owner().Name());
    const Bone& limits = found == m_bones.end() ? NoChange : found->second;

    const Vector3 moved = bone.LocalPosition() - restPosition;
    bone.SetLocalPosition(restPosition + limits.position.Clamp(moved));
    bone.SetLocalScale(limits.scale.Clamp(bone.LocalScale()));
    const Vector3 turned = engine::ToSignedDegrees(bone.LocalEuler() - restRotation);
    bone.SetLocalEuler(restRotation + limits.rotation.Clamp(turned));
}

}  // namespace Hotfix
