#pragma once

#include <array>
#include <map>
#include <string>
#include <vector>

#include "client/config/avatar/FigureRecords.h"
#include "engine/scene/SceneObject.h"

namespace LOM::Ivra {

/// Setters for single values of a bone's transform. Each value is an offset from the bone's start pose.
class IChangeTransformRelative {
public:
    virtual ~IChangeTransformRelative() = default;

    void RChangePositionX(float value) { RChange(AxisType::Position, AxisXYZType::X, value); }
    void RChangePositionY(float value) { RChange(AxisType::Position, AxisXYZType::Y, value); }
    void RChangePositionZ(float value) { RChange(AxisType::Position, AxisXYZType::Z, value); }
    void RChangeRotationX(float value) { RChange(AxisType::Rotation, AxisXYZType::X, value); }
    void RChangeRotationY(float value) { RChange(AxisType::Rotation, AxisXYZType::Y, value); }
    void RChangeRotationZ(float value) { RChange(AxisType::Rotation, AxisXYZType::Z, value); }
    void RChangeScaleX(float value) { RChange(AxisType::Scale, AxisXYZType::X, value); }
    void RChangeScaleY(float value) { RChange(AxisType::Scale, AxisXYZType::Y, value); }
    void RChangeScaleZ(float value) { RChange(AxisType::Scale, AxisXYZType::Z, value); }

protected:
    virtual void RChange(AxisType axis, AxisXYZType xyz, float value) = 0;
    /// Sets all nine offsets from the start pose: position, rotation and scale on each axis.
    void RChangeAll(const PointAxes& axes);
};

/// Setters for single values of a bone's transform. Each value is absolute, not an offset.
class IChangeTransformAbsolute {
public:
    virtual ~IChangeTransformAbsolute() = default;

    void AChangePositionX(float value) { AChange(AxisType::Position, AxisXYZType::X, value); }
    void AChangePositionY(float value) { AChange(AxisType::Position, AxisXYZType::Y, value); }
    void AChangePositionZ(float value) { AChange(AxisType::Position, AxisXYZType::Z, value); }
    void AChangeRotationX(float value) { AChange(AxisType::Rotation, AxisXYZType::X, value); }
    void AChangeRotationY(float value) { AChange(AxisType::Rotation, AxisXYZType::Y, value); }
    void AChangeRotationZ(float value) { AChange(AxisType::Rotation, AxisXYZType::Z, value); }
    void AChangeScaleX(float value) { AChange(AxisType::Scale, AxisXYZType::X, value); }
    void AChangeScaleY(float value) { AChange(AxisType::Scale, AxisXYZType::Y, value); }
    void AChangeScaleZ(float value) { AChange(AxisType::Scale, AxisXYZType::Z, value); }

protected:
    virtual void AChange(AxisType axis, AxisXYZType xyz, float value) = 0;
};

/// Returns true for values that have opposite signs on the left and the right side of a face.
constexpr bool IsMirrored(AxisType axis, AxisXYZType xyz) {
    return axis == AxisType::Position ? xyz == AxisXYZType::X
                                      : axis == AxisType::Rotation && xyz != AxisXYZType::X;
}

/// Returns `name` with `beginning` in place of everything before the first "_": "left_eye" becomes
/// "right_eye" if `beginning` is "right". A name without "_" stays as it is.
std::string ReplacePrefix(std::string_view beginning, const std::string& name);

namespace BonePointMethodsB {

/// An offset for one value of a bone. `bone + change` sets that value to its start value plus `Value`, and
/// `bone - change` to its start value minus `Value`.
struct ParameterSingleBP {
    AxisType Axis = AxisType::Position;
    AxisXYZType XYZ = AxisXYZType::X;
    float Value = 0;
};

/// Reads and writes a bone's local transform. The AxisType selects position, rotation (in degrees) or scale.
class NodeTransform {
public:
    explicit NodeTransform(engine::Transform* target) : Target(target) {}

    engine::Ref<engine::Transform> Target;

    /// For an unknown `axis`, Get() returns minus infinity in all components, and Set() does nothing.
    engine::Vector3 Get(AxisType axis) const;
    void Set(AxisType axis, engine::Vector3 value);
};

/// A bone with its start pose, from which offsets are measured, and the attached bones that copy its changes.
class BonePoint {
public:
    explicit BonePoint(engine::Transform& bone);

    const NodeTransform& NodeObject() const { return m_nodeObject; }
    /// Attaches bones, which copy all later changes of this bone. Skips null entries.
    void AddAttach(const std::vector<engine::Transform*>& nodes);
    float GetStartLocal(AxisType axis, AxisXYZType xyz) const;
    /// Sets one value of the bone, such as the x coordinate of its position. Attached bones then copy the
    /// whole position, rotation or scale. Throws a std::out_of_range for an unknown `xyz`. Ignores a `value`
    /// that isn't finite.
    void Set(AxisType axis, AxisXYZType xyz, float value);

    BonePoint& operator+(const ParameterSingleBP& change);
    BonePoint& operator-(const ParameterSingleBP& change);

private:
    NodeTransform m_nodeObject;
    /// The bone's start pose: position, rotation in degrees and scale. The index is the AxisType.
    std::array<engine::Vector3, 3> m_startLocal;
    /// The attached bones by name.
    std::map<std::string, NodeTransform> m_attach;
};

/// Applies `change` to the left bone, and its mirror image to the right bone.
void ChangeSymmetrically(BonePoint& left, BonePoint& right, const ParameterSingleBP& change);
/// Attaches nodes to `right`, the right bone of a pair: the counterparts of `leftNodes`, which are attached
/// to the left bone. A node's counterpart is its sibling with the name that `twinName` returns.
void AttachMirrorNodes(BonePoint& right, const std::vector<engine::Transform*>& leftNodes,
                       std::string (*twinName)(const std::string& name));

}  // namespace BonePointMethodsB

}  // namespace LOM::Ivra
