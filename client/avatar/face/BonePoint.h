#pragma once

#include <array>
#include <map>
#include <string>
#include <vector>

#include "client/config/avatar/FigureRecords.h"
#include "engine/scene/SceneObject.h"

namespace LOM::Ivra {

/// Named changes of one value of a bone, measured from its start pose.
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
    /// All nine.
    void RChangeAll(const PointAxes& axes);
};

/// The same with the value itself.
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

/// True for values that turn their sign from the left side of the face to the right one.
constexpr bool IsMirrored(AxisType axis, AxisXYZType xyz) {
    return axis == AxisType::Position ? xyz == AxisXYZType::X
                                      : axis == AxisType::Rotation && xyz != AxisXYZType::X;
}

/// The name with all from its first "_" on, behind another beginning; without "_" the whole name.
std::string WithBeginning(std::string_view beginning, const std::string& name);

namespace BonePointMethodsB {

/// One change: `bone + change` or `bone - change` sets that value to its start, plus or minus this one.
struct ParameterSingleBP {
    AxisType Axis = AxisType::Position;
    AxisXYZType XYZ = AxisXYZType::X;
    float Value = 0;
};

/// A bone's position, angles and scale as if they were an array.
class NodeTransform {
public:
    explicit NodeTransform(engine::Transform* target) : Target(target) {}

    engine::Ref<engine::Transform> Target;

    /// Minus infinity on all axes for an unknown kind, and writing that does nothing.
    engine::Vector3 Get(AxisType axis) const;
    void Set(AxisType axis, engine::Vector3 value);
};

/// One moved bone: the pose that it had at first, and the bones that copy it.
class BonePoint {
public:
    explicit BonePoint(engine::Transform& bone);

    const NodeTransform& NodeObject() const { return m_nodeObject; }
    /// None among them is skipped.
    void AddAttach(const std::vector<engine::Transform*>& nodes);
    float GetStartLocal(AxisType axis, AxisXYZType xyz) const;
    /// Attached bones take over all three values of that kind. Throws an out_of_range for an unknown
    /// component; a value that is no finite number changes nothing.
    void Set(AxisType axis, AxisXYZType xyz, float value);

    BonePoint& operator+(const ParameterSingleBP& change);
    BonePoint& operator-(const ParameterSingleBP& change);

private:
    NodeTransform m_nodeObject;
    std::array<engine::Vector3, 3> m_startLocal;
    std::map<std::string, NodeTransform> m_attach;
};

/// Both sides of a face at once: the right bone is the left one's mirror image.
void ChangePair(BonePoint& left, BonePoint& right, const ParameterSingleBP& change);
/// To the right bone, what goes with it as `leftNodes` go with the left one: their siblings, by name.
void AttachTwins(BonePoint& right, const std::vector<engine::Transform*>& leftNodes,
                 std::string (*twinName)(const std::string& name));

}  // namespace BonePointMethodsB

}  // namespace LOM::Ivra
