#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/avatar/face/BoneNodes.h"
#include "client/avatar/face/BonePoint.h"

/// The older implementation of face figures; use FigureObject instead. Here the points keep the order of the
/// node table, bones are found by their whole names, and the names of paired bones end with "_L" and "_R".
namespace LOM::Ivra::Old {

using BonePointMethodsB::BonePoint;
using BonePointMethodsB::NodeTransform;
using BonePointMethodsB::ParameterSingleBP;

class ModelObject;

class ModelPointBase {
public:
    explicit ModelPointBase(ModelObject* owner) : m_owner(owner) {}
    virtual ~ModelPointBase() = default;

protected:
    ModelObject* m_owner;
};

class ModelBonePoint : public ModelPointBase, public IChangeTransformRelative {
public:
    const std::string NodeName;
    /// True if the point moves a pair of bones.
    const bool IsLR;

    virtual float GetStartLocal(AxisType axis, AxisXYZType xyz) const = 0;
    virtual void SetAttach(const std::vector<engine::Transform*>& nodes) = 0;
    void SetPointData(const PointAxes& axes) { RChangeAll(axes); }

protected:
    ModelBonePoint(ModelObject* owner, std::string name, bool isPair)
        : ModelPointBase(owner), NodeName(std::move(name)), IsLR(isPair) {}
};

class ModelBonePoint_Centre : public ModelBonePoint {
public:
    ModelBonePoint_Centre(ModelObject* owner, engine::Transform& nodeObject);

    float GetStartLocal(AxisType axis, AxisXYZType xyz) const override {
        return m_bonePoint.GetStartLocal(axis, xyz);
    }
    void SetAttach(const std::vector<engine::Transform*>& nodes) override { m_bonePoint.AddAttach(nodes); }

protected:
    void RChange(AxisType axis, AxisXYZType xyz, float value) override;

private:
    BonePoint m_bonePoint;
};

class ModelBonePoint_LR : public ModelBonePoint {
public:
    ModelBonePoint_LR(ModelObject* owner, engine::Transform& left, engine::Transform& right);

    /// Returns the start value of the left bone.
    float GetStartLocal(AxisType axis, AxisXYZType xyz) const override {
        return m_leftBonePoint.GetStartLocal(axis, xyz);
    }
    void SetAttach(const std::vector<engine::Transform*>& nodes) override;

protected:
    void RChange(AxisType axis, AxisXYZType xyz, float value) override;

private:
    BonePoint m_leftBonePoint, m_rightBonePoint;
};

class ModelPoint {
public:
    /// Creates the face point that `data` describes. Logs and returns null if the path in `data` is malformed
    /// or a bone is missing. Ignores the head: `owner` has all bones.
    static std::unique_ptr<ModelBonePoint> Create(ModelObject& owner, const NodeInfoData& data,
                                                  const engine::SceneObject* head);
    static engine::Maybe<engine::SceneObject> GetTarget(std::string_view path,
                                                        const engine::SceneObject& head) {
        return head.Find(path);
    }
};

/// A figure's face as a list of points. Construct it while the figure is in its neutral pose, from which
/// offsets are measured. Only downloaded modules use this class.
class ModelObject {
public:
    class BoneNodes : public Ivra::BoneNodes {
    public:
        explicit BoneNodes(engine::Transform* rootBone) : Ivra::BoneNodes(rootBone, Keys::Whole) {}
    };

    /// `male` is a GenderType: 0 for female, 1 for male. `head` is the name of the head's bone.
    ModelObject(int32_t male, engine::Transform* root, std::string_view head,
                const std::vector<NodeInfoData>& nodeRows);
    ModelObject(const ModelObject&) = delete;
    ModelObject& operator=(const ModelObject&) = delete;

    const GenderType Gender;
    const BoneNodes Bones;
    /// The face's points, in the order of the rows in the node table. An entry is null if its point couldn't
    /// be created.
    std::vector<std::unique_ptr<ModelBonePoint>> Points;

    /// Applies `data` to all points. Points that `data` doesn't name return to their start pose.
    void SetWholeFace(const BonePointData& data);
    /// Applies `data` to the points that it names. Other points stay as they are. Skips unknown names.
    void SetPartFace(const BonePointData& data);
    engine::Maybe<ModelBonePoint> GetPoint(std::string_view nodename) const;
    /// Returns `value` as an offset from the point's start pose, or 0 for an unknown point.
    double GetPointValue(std::string_view nodename, AxisType axis, AxisXYZType xyz, double value) const;
};

}  // namespace LOM::Ivra::Old
