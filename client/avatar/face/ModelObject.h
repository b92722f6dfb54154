#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/avatar/face/BoneNodes.h"
#include "client/avatar/face/BonePoint.h"

/// The earlier form of the face figure; FigureObject is the one to use. Points are numbered as the table has
/// them, bones go by their whole names, and left and right are told by the names' ends.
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
    /// Moves a pair of bones.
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

    /// Of the left bone.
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
    /// None, with a log line, for a malformed path and for bones that aren't there.
    static std::unique_ptr<ModelBonePoint> Create(ModelObject& owner, const NodeInfoData& data,
                                                  const engine::SceneObject* head);
    static engine::Maybe<engine::SceneObject> GetTarget(std::string_view path,
                                                        const engine::SceneObject& head) {
        return head.Find(path);
    }
};

/// Build it in the neutral pose, from which all changes are measured. Only downloaded modules use it.
class ModelObject {
public:
    class BoneNodes : public Ivra::BoneNodes {
    public:
        explicit BoneNodes(engine::Transform* rootBone) : Ivra::BoneNodes(rootBone, Keys::Whole) {}
    };

    /// `head` is a bone's name.
    ModelObject(int32_t male, engine::Transform* root, std::string_view head,
                const std::vector<NodeInfoData>& datas);
    ModelObject(const ModelObject&) = delete;
    ModelObject& operator=(const ModelObject&) = delete;

    const GenderType Gender;
    const BoneNodes Bones;
    /// As the table has them; none where a point couldn't be made.
    std::vector<std::unique_ptr<ModelBonePoint>> Points;

    /// Points that the set doesn't name go back to their start pose.
    void SetWholeFace(const BonePointData& data);
    /// Points that the set doesn't name stay as they are, and unknown names are skipped.
    void SetPartFace(const BonePointData& data);
    engine::Maybe<ModelBonePoint> GetPoint(std::string_view nodename) const;
    /// `value` as an offset from the start pose; 0 for an unknown point.
    double GetPointValue(std::string_view nodename, AxisType aType, AxisXYZType xyz, double value) const;
};

}  // namespace LOM::Ivra::Old
