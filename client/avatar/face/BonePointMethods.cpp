#include "client/avatar/face/BonePointMethods.h"

namespace LOM::Ivra {

namespace {

/// Returns true if AChange() negates this value for a single bone, and for the left bone of a pair.
constexpr bool IsNegated(AxisType axis, AxisXYZType xyz) {
    return (axis == AxisType::Position && xyz == AxisXYZType::X) ||
           (axis == AxisType::Rotation && xyz == AxisXYZType::Y);
}

}  // namespace

/// Converts a slider's offset to a local value of the bone. For mirrored values, this isn't the value that
/// RChange() sets, which is always `start + offset`.
double CentrePoint::GetFormValue(AxisType axis, AxisXYZType xyz, double offset) const {
    const double start = m_bonePoint.GetStartLocal(axis, xyz);
    // For a mirrored value, the offset counts from the negated start value.
    return IsMirrored(axis, xyz) ? offset - start : start + offset;
}

void CentrePoint::RChange(AxisType axis, AxisXYZType xyz, float value) {
    const float start = m_bonePoint.GetStartLocal(axis, xyz);
    m_bonePoint.Set(axis, xyz, start + value);
}

void CentrePoint::AChange(AxisType axis, AxisXYZType xyz, float value) {
    m_bonePoint.Set(axis, xyz, IsNegated(axis, xyz) ? -value : value);
}

/// Converts a slider's offset to a local value of the left bone. For mirrored values, this isn't the value
/// that RChange() sets, which is always `start + offset`.
double PairPoint::GetFormValue(AxisType axis, AxisXYZType xyz, double offset) const {
    const double start = m_leftBonePoint.GetStartLocal(axis, xyz);
    if (!IsMirrored(axis, xyz)) return start + offset;

    // Rotations about y are measured from the start value, other mirrored values from the negated one.
    const bool isRotationAboutY = axis == AxisType::Rotation && xyz == AxisXYZType::Y;
    if (isRotationAboutY) return start - offset;
    return -offset - start;
}

void PairPoint::RChange(AxisType axis, AxisXYZType xyz, float value) {
    ChangeSymmetrically(m_leftBonePoint, m_rightBonePoint, {axis, xyz, value});
}

void PairPoint::AChange(AxisType axis, AxisXYZType xyz, float value) {
    m_leftBonePoint.Set(axis, xyz, IsNegated(axis, xyz) ? -value : value);
    m_rightBonePoint.Set(axis, xyz, value);
}

void BonePointMethodsB::FigureBonePoint_LR::SetAttach(const std::vector<engine::Transform*>& nodes) {
    const auto rightName = [](const std::string& name) { return ReplacePrefix("right", name); };
    m_leftBonePoint.AddAttach(nodes);
    AttachMirrorNodes(m_rightBonePoint, nodes, rightName);
}

}  // namespace LOM::Ivra
