#include "session/figure/ShapeLimits.h"

#include <algorithm>

namespace Hotfix {

using engine::Vector3;
using Telvo::Zuzi::QEL::Config::Define::Avatar::UnsetNumber;

namespace {

/// Widens the range from `min` to `max` so that it includes the range from `newMin` to `newMax`. If
/// `isNegated` is true, negates the new range first.
void Widen(float& min, float& max, float newMin, float newMax, bool isNegated) {
    // The control doesn't change this axis.
    if (newMin == UnsetNumber || newMax == UnsetNumber) return;

    // Negating a range also swaps its ends: 1 to 3 becomes -3 to -1.
    const float low = isNegated ? -newMax : newMin;
    const float high = isNegated ? -newMin : newMax;
    min = std::min(min, low);
    max = std::max(max, high);
}

}  // namespace

std::string MirroredBone(const std::string& bone) {
    constexpr std::string_view Left = "left_";
    return bone.starts_with(Left) ? "right_" + bone.substr(Left.size()) : "";
}

/// Reads the limits of each bone from the controls of the avatar editor.
ShapeLimits::ShapeLimits(const Table& table) {
    for (const auto& [group, controls] : table.controlData) {
        for (const auto& [id, control] : controls) {
            // Each control changes one bone, so its arrays have one element.
            const std::string& bone = control->controlName[0];
            Add(bone, *control, /*mirrored=*/false);

            // Some controls also change the matching bone on the other side of the body.
            const bool changesBothSides = control->mirror[0] == 1;
            const std::string otherBone = changesBothSides ? MirroredBone(bone) : "";
            if (!otherBone.empty()) Add(otherBone, *control, /*mirrored=*/true);
        }
    }
}

/// Widens the limits of the bone `name` so that they include what this control allows. `mirrored`: whether
/// the control was made for the matching bone on the other side of the body.
void ShapeLimits::Add(const std::string& name, const Control& control, bool mirrored) {
    // Each control changes one bone, so its arrays have one element.
    Bone& bone = m_bones[name];
    // Mirroring a bone to the other side negates x of its position, and y and z of its rotation.
    bone.position.Allow(control.positionMin[0], control.positionMax[0], /*negatesX=*/mirrored,
                        /*negatesYZ=*/false);
    bone.rotation.Allow(control.rotationMin[0], control.rotationMax[0], /*negatesX=*/false,
                        /*negatesYZ=*/mirrored);
    bone.scale.Allow(control.scaleMin[0], control.scaleMax[0], /*negatesX=*/false, /*negatesYZ=*/false);
}

/// Widens the range so that it includes `newMin` and `newMax`. `negatesX` and `negatesYZ` tell which axes
/// have to be negated first, because `newMin` and `newMax` were made for the other side of the body.
void ShapeLimits::Range::Allow(Vector3 newMin, Vector3 newMax, bool negatesX, bool negatesYZ) {
    Widen(min.x, max.x, newMin.x, newMax.x, negatesX);
    Widen(min.y, max.y, newMin.y, newMax.y, negatesYZ);
    Widen(min.z, max.z, newMin.z, newMax.z, negatesYZ);
}

Vector3 ShapeLimits::Range::Clamp(Vector3 value) const {
    return {std::clamp(value.x, min.x, max.x), std::clamp(value.y, min.y, max.y),
            std::clamp(value.z, min.z, max.z)};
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
