#pragma once

#include "client/avatar/face/BoneNodes.h"
#include "client/avatar/face/FigureBonePoint.h"

// The classes of face points, in two variants: BonePointMethodsA and BonePointMethodsB. Both move bones in
// the same way, but they convert values and attach bones differently. Figures use variant B.

namespace LOM::Ivra {

/// A face point that moves one bone.
class CentrePoint : public FigureBonePoint {
public:
    double GetFormValue(AxisType axis, AxisXYZType xyz, double offset) const override;

protected:
    CentrePoint(NodeInfoData data, engine::Transform& bone)
        : FigureBonePoint(std::move(data), bone.Owner().Name()), m_bonePoint(bone) {}

    void RChange(AxisType axis, AxisXYZType xyz, float value) override;
    void AChange(AxisType axis, AxisXYZType xyz, float value) override;

    BonePointMethodsB::BonePoint m_bonePoint;
};

/// A face point that moves a left and a right bone as mirror images. Its name is that of the left bone, with
/// "left" in place of everything before the first "_". GetPointValue() and GetFormValue() use the start pose
/// of the left bone.
class PairPoint : public FigureBonePoint {
public:
    double GetFormValue(AxisType axis, AxisXYZType xyz, double offset) const override;

protected:
    PairPoint(NodeInfoData data, engine::Transform& left, engine::Transform& right)
        : FigureBonePoint(std::move(data), ReplacePrefix("left", left.Owner().Name())),
          m_leftBonePoint(left),
          m_rightBonePoint(right) {}

    void RChange(AxisType axis, AxisXYZType xyz, float value) override;
    /// Sets one value of both bones: the right bone gets `value`, the left bone the mirrored value. Unlike
    /// RChange(), doesn't mirror rotations about z: there, both bones get `value`.
    void AChange(AxisType axis, AxisXYZType xyz, float value) override;

    BonePointMethodsB::BonePoint m_leftBonePoint, m_rightBonePoint;
};

namespace BonePointMethodsB {

class FigureBonePoint_Centre : public CentrePoint {
public:
    FigureBonePoint_Centre(NodeInfoData data, engine::Transform& nodeObject, const BoneNodes& /*bones*/)
        : CentrePoint(std::move(data), nodeObject) {}

    double GetPointValue(AxisType axis, AxisXYZType xyz, double value) const override {
        return value - m_bonePoint.GetStartLocal(axis, xyz);
    }
    void SetAttach(const std::vector<engine::Transform*>& nodes) override { m_bonePoint.AddAttach(nodes); }
};

class FigureBonePoint_LR : public PairPoint {
public:
    FigureBonePoint_LR(NodeInfoData data, engine::Transform& left, engine::Transform& right)
        : PairPoint(std::move(data), left, right) {}

    double GetPointValue(AxisType axis, AxisXYZType xyz, double value) const override {
        return value - m_leftBonePoint.GetStartLocal(axis, xyz);
    }
    /// Attaches `nodes` to the left bone, and a sibling of each node to the right bone. The sibling's name
    /// has "right" in place of everything before the first "_": "right_jaw" for "Hair_jaw".
    void SetAttach(const std::vector<engine::Transform*>& nodes) override;
};

}  // namespace BonePointMethodsB

namespace BonePointMethodsA {

/// A face point whose constructor attaches a hair bone: "Hair_jaw" for the point "jaw". SetAttach() does
/// nothing.
class FigureBonePoint_Centre : public CentrePoint {
public:
    FigureBonePoint_Centre(NodeInfoData data, engine::Transform& nodeObject, const BoneNodes& bones)
        : CentrePoint(std::move(data), nodeObject) {
        m_bonePoint.AddAttach(bones.GetCorrelationBoneObject(NodeName));
    }

    double GetPointValue(AxisType axis, AxisXYZType xyz, double value) const override {
        const double start = m_bonePoint.GetStartLocal(axis, xyz);
        return IsMirrored(axis, xyz) ? start + value : value - start;
    }
    void SetAttach(const std::vector<engine::Transform*>& /*nodes*/) override {}
};

class FigureBonePoint_LR : public PairPoint {
public:
    FigureBonePoint_LR(NodeInfoData data, engine::Transform& left, engine::Transform& right)
        : PairPoint(std::move(data), left, right) {}

    double GetPointValue(AxisType axis, AxisXYZType xyz, double value) const override {
        return (IsMirrored(axis, xyz) ? -value : value) - m_leftBonePoint.GetStartLocal(axis, xyz);
    }
    void SetAttach(const std::vector<engine::Transform*>& /*nodes*/) override {}
};

}  // namespace BonePointMethodsA

}  // namespace LOM::Ivra
