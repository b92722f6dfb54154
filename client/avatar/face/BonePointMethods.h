#pragma once

#include "client/avatar/face/BoneNodes.h"
#include "client/avatar/face/FigureBonePoint.h"

// The kinds of points, in two families: they move bones alike, but convert values and attach bones each in
// its own way. Figures are built with B.

namespace LOM::Ivra {

/// Moves one bone.
class CentrePoint : public FigureBonePoint {
public:
    double GetFormValue(AxisType aType, AxisXYZType xyz, double value) const override;

protected:
    CentrePoint(NodeInfoData data, engine::Transform& bone)
        : FigureBonePoint(std::move(data), bone.Owner().Name()), m_bonePoint(bone) {}

    void RChange(AxisType axis, AxisXYZType xyz, float value) override;
    void AChange(AxisType axis, AxisXYZType xyz, float value) override;

    BonePointMethodsB::BonePoint m_bonePoint;
};

/// Moves two bones as each other's mirror image. Named "left_..." whatever stands before the left bone's
/// first "_". All conversions go by the left bone.
class PairPoint : public FigureBonePoint {
public:
    double GetFormValue(AxisType aType, AxisXYZType xyz, double value) const override;

protected:
    PairPoint(NodeInfoData data, engine::Transform& left, engine::Transform& right)
        : FigureBonePoint(std::move(data), WithBeginning("left", left.Owner().Name())),
          m_leftBonePoint(left),
          m_rightBonePoint(right) {}

    void RChange(AxisType axis, AxisXYZType xyz, float value) override;
    /// A turn about z isn't mirrored here.
    void AChange(AxisType axis, AxisXYZType xyz, float value) override;

    BonePointMethodsB::BonePoint m_leftBonePoint, m_rightBonePoint;
};

namespace BonePointMethodsB {

class FigureBonePoint_Centre : public CentrePoint {
public:
    FigureBonePoint_Centre(NodeInfoData data, engine::Transform& nodeObject, const BoneNodes& /*bones*/)
        : CentrePoint(std::move(data), nodeObject) {}

    double GetPointValue(AxisType aType, AxisXYZType xyz, double value) const override {
        return value - m_bonePoint.GetStartLocal(aType, xyz);
    }
    void SetAttach(const std::vector<engine::Transform*>& nodes) override { m_bonePoint.AddAttach(nodes); }
};

class FigureBonePoint_LR : public PairPoint {
public:
    FigureBonePoint_LR(NodeInfoData data, engine::Transform& left, engine::Transform& right)
        : PairPoint(std::move(data), left, right) {}

    double GetPointValue(AxisType aType, AxisXYZType xyz, double value) const override {
        return value - m_leftBonePoint.GetStartLocal(aType, xyz);
    }
    /// Also finds each one's right sibling, "right_..." in the same way as the point's own name.
    void SetAttach(const std::vector<engine::Transform*>& nodes) override;
};

}  // namespace BonePointMethodsB

namespace BonePointMethodsA {

/// Finds the "Hair_" bone that copies it by itself.
class FigureBonePoint_Centre : public CentrePoint {
public:
    FigureBonePoint_Centre(NodeInfoData data, engine::Transform& nodeObject, const BoneNodes& bones)
        : CentrePoint(std::move(data), nodeObject) {
        m_bonePoint.AddAttach(bones.GetCorrelationBoneObject(NodeName));
    }

    double GetPointValue(AxisType aType, AxisXYZType xyz, double value) const override {
        const double start = m_bonePoint.GetStartLocal(aType, xyz);
        return IsMirrored(aType, xyz) ? start + value : value - start;
    }
    void SetAttach(const std::vector<engine::Transform*>& /*nodes*/) override {}
};

class FigureBonePoint_LR : public PairPoint {
public:
    FigureBonePoint_LR(NodeInfoData data, engine::Transform& left, engine::Transform& right)
        : PairPoint(std::move(data), left, right) {}

    double GetPointValue(AxisType aType, AxisXYZType xyz, double value) const override {
        return (IsMirrored(aType, xyz) ? -value : value) - m_leftBonePoint.GetStartLocal(aType, xyz);
    }
    void SetAttach(const std::vector<engine::Transform*>& /*nodes*/) override {}
};

}  // namespace BonePointMethodsA

}  // namespace LOM::Ivra
