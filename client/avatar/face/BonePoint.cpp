#include "client/avatar/face/BonePoint.h"

#include <cmath>
#include <limits>
#include <stdexcept>

#include "engine/base/Text.h"

namespace LOM::Ivra {

void IChangeTransformRelative::RChangeAll(const PointAxes& axes) {
    for (const AxisType axis : {AxisType::Position, AxisType::Rotation, AxisType::Scale}) {
        for (const AxisXYZType xyz : {AxisXYZType::X, AxisXYZType::Y, AxisXYZType::Z})
            RChange(axis, xyz, static_cast<float>(axes[static_cast<size_t>(axis)][xyz]));
    }
}

std::string ReplacePrefix(std::string_view beginning, const std::string& name) {
    const size_t underscore = name.find('_');
    if (underscore == std::string::npos) return name;
    return std::string(beginning) + name.substr(underscore);
}

namespace BonePointMethodsB {

namespace {

float& AxisValue(engine::Vector3& vector, AxisXYZType xyz) {
    switch (xyz) {
        case AxisXYZType::X:
            return vector.x;
        case AxisXYZType::Y:
            return vector.y;
        case AxisXYZType::Z:
            return vector.z;
    }
    throw std::out_of_range("A vector has no component " + engine::ToText(xyz));
}

}  // namespace

engine::Vector3 NodeTransform::Get(AxisType axis) const {
    constexpr float None = -std::numeric_limits<float>::infinity();
    switch (axis) {
        case AxisType::Position:
            return Target->LocalPosition();
        case AxisType::Rotation:
            return Target->LocalEuler();
        case AxisType::Scale:
            return Target->LocalScale();
        case AxisType::Lenght:  // the number of types, not a type
            break;
    }
    return {None, None, None};
}

void NodeTransform::Set(AxisType axis, engine::Vector3 value) {
    if (axis == AxisType::Position) Target->SetLocalPosition(value);
    if (axis == AxisType::Rotation) Target->SetLocalEuler(value);
    if (axis == AxisType::Scale) Target->SetLocalScale(value);
}

BonePoint::BonePoint(engine::Transform& bone)
    : m_nodeObject(&bone), m_startLocal{bone.LocalPosition(), bone.LocalEuler(), bone.LocalScale()} {}

void BonePoint::AddAttach(const std::vector<engine::Transform*>& nodes) {
    for (engine::Transform* node : nodes) {
        if (node) m_attach.insert_or_assign(node->Owner().Name(), NodeTransform(node));
    }
}

float BonePoint::GetStartLocal(AxisType axis, AxisXYZType xyz) const {
    engine::Vector3 start = m_startLocal.at(static_cast<size_t>(axis));
    return AxisValue(start, xyz);
}

void BonePoint::Set(AxisType axis, AxisXYZType xyz, float value) {
    engine::Vector3 changed = m_nodeObject.Get(axis);
    // This throws for an unknown `xyz`.
    AxisValue(changed, xyz) = value;

    // Ignore values that aren't finite: a double from the network may be too large for a float.
    if (!std::isfinite(value)) return;

    m_nodeObject.Set(axis, changed);
    for (auto& [name, attached] : m_attach) {
        // Skip attached bones that have been destroyed: hair can be replaced while the face stays.
        if (attached.Target) attached.Set(axis, changed);
    }
}

BonePoint& BonePoint::operator+(const ParameterSingleBP& change) {
    Set(change.Axis, change.XYZ, GetStartLocal(change.Axis, change.XYZ) + change.Value);
    return *this;
}

BonePoint& BonePoint::operator-(const ParameterSingleBP& change) {
    Set(change.Axis, change.XYZ, GetStartLocal(change.Axis, change.XYZ) - change.Value);
    return *this;
}

void ChangeSymmetrically(BonePoint& left, BonePoint& right, const ParameterSingleBP& change) {
    // These operators change the bone: they set the value to its start value plus or minus the offset.
    left + change;
    if (IsMirrored(change.Axis, change.XYZ))
        right - change;
    else
        right + change;
}

void AttachMirrorNodes(BonePoint& right, const std::vector<engine::Transform*>& leftNodes,
                       std::string (*twinName)(const std::string& name)) {
    for (const engine::Transform* node : leftNodes) {
        if (!node || !node->Parent()) continue;
        const std::string nameOfTwin = twinName(node->Owner().Name());
        const auto twin = node->Parent()->Owner().Find(nameOfTwin);
        if (twin) right.AddAttach({&twin->Transform()});
    }
}

}  // namespace BonePointMethodsB

}  // namespace LOM::Ivra
