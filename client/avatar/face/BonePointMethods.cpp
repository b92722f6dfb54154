#include "client/avatar/face/BonePointMethods.h"

namespace LOM::Ivra {

namespace {

/// Returns true if AChange() negates this value for a single bone, and for the left bone of a pair.
constexpr bool IsNegated(AxisType axis, AxisXYZType xyz) {
    return (axis == AxisType::Position && xyz == AxisXYZType::X) ||
           (axis == AxisType::Rotation && xyz == AxisXYZType::Y);
}

}  // namespace

double CentrePoint::GetFormValue(AxisType aType, AxisXYZType xyz, double value) const {
    const double start = m_bonePoint.GetStartLocal(aType, xyz);
    return IsMirrored(aType, xyz) ? value - start : start + value;
}

void CentrePoint::RChange(AxisType axis, AxisXYZType xyz, float value) {
    m_bonePoint + BonePointMethodsB::ParameterSingleBP{axis, xyz, value};
}

void CentrePoint::AChange(AxisType axis, AxisXYZType xyz, float value) {
    m_bonePoint.Set(axis, xyz, IsNegated(axis, xyz) ? -value : value);
}

double PairPoint::GetFormValue(AxisType aType, AxisXYZType xyz, double value) const {
    const double start = m_leftBonePoint.GetStartLocal(aType, xyz);
    if (!IsMirrored(aType, xyz)) return start + value;
    return aType == AxisType::Rotation && xyz == AxisXYZType::Y ? start - value : -value - start;
}

void PairPoint::RChange(AxisType axis, AxisXYZType xyz, float value) {
    ChangeSymmetrically(m_leftBonePoint, m_rightBonePoint, {axis, xyz, value});
}

void PairPoint::AChange(AxisType axis, AxisXYZType xyz, float value) {
    m_leftBonePoint.Set(axis, xyz, IsNegated(axis, xyz) ? -value : value);
    m_rightBonePoint.Set(axis, xyz, value);
}

void BonePointMethodsB::FigureBonePoint_LR::SetAttach(const std::vector<engine::Transform*>& nodes) {
    m_leftBonePoint.AddAttach(nodes);
    AttachMirrorNodes(m_rightBonePoint, nodes,
                      [](const std::string& name) { return ReplacePrefix("right", name); });
}

}  // namespace LOM::Ivra
