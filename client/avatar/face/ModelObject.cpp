#include "client/avatar/face/ModelObject.h"

#include "engine/base/Log.h"

namespace LOM::Ivra::Old {

namespace {

/// Returns `name` with `end` in place of everything from the last "_" on: "eye_L" becomes "eye_R" if `end` is
/// "_R". A name without "_" stays as it is.
std::string ReplaceSuffix(const std::string& name, std::string_view end) {
    const size_t underscore = name.rfind('_');
    if (underscore == std::string::npos) return name;
    return name.substr(0, underscore) + std::string(end);
}

}  // namespace

ModelBonePoint_Centre::ModelBonePoint_Centre(ModelObject* owner, engine::Transform& nodeObject)
    : ModelBonePoint(owner, nodeObject.Owner().Name(), /*isPair=*/false), m_bonePoint(nodeObject) {}

void ModelBonePoint_Centre::RChange(AxisType axis, AxisXYZType xyz, float value) {
    const float start = m_bonePoint.GetStartLocal(axis, xyz);
    m_bonePoint.Set(axis, xyz, start + value);
}

ModelBonePoint_LR::ModelBonePoint_LR(ModelObject* owner, engine::Transform& left, engine::Transform& right)
    : ModelBonePoint(owner, ReplaceSuffix(left.Owner().Name(), "_L"), /*isPair=*/true),
      m_leftBonePoint(left),
      m_rightBonePoint(right) {}

void ModelBonePoint_LR::SetAttach(const std::vector<engine::Transform*>& nodes) {
    const auto rightName = [](const std::string& name) { return ReplaceSuffix(name, "_R"); };
    m_leftBonePoint.AddAttach(nodes);
    AttachMirrorNodes(m_rightBonePoint, nodes, rightName);
}

void ModelBonePoint_LR::RChange(AxisType axis, AxisXYZType xyz, float value) {
    ChangeSymmetrically(m_leftBonePoint, m_rightBonePoint, {axis, xyz, value});
}

std::unique_ptr<ModelBonePoint> ModelPoint::Create(ModelObject& owner, const NodeInfoData& data,
                                                   const engine::SceneObject* /*head*/) {
    const std::vector<std::string> names = BoneNames(data.m_path);
    if (names.size() > 2) {
        engine::LogError("格式有问题：{0}", data.m_path);
        return nullptr;
    }
    // The path names a left and a right bone, or a single bone. Then `first` and `last` are the same.
    const bool isPair = names.size() == 2;
    const auto first = owner.Bones.GetBoneObject(names.front());
    const auto last = owner.Bones.GetBoneObject(names.back());
    if (!first || !last) {
        engine::LogWarning("The figure has no bone for the face point {0}", data.m_path);
        return nullptr;
    }

    std::unique_ptr<ModelBonePoint> point;
    if (isPair)
        point = std::make_unique<ModelBonePoint_LR>(&owner, *first, *last);
    else
        point = std::make_unique<ModelBonePoint_Centre>(&owner, *first);
    // Hair moves with the face: the bone "Hair_Jaw" copies the changes of "Jaw".
    const std::vector<engine::Transform*> hairBones = owner.Bones.GetCorrelationBoneObject(names.front());
    point->SetAttach(hairBones);
    return point;
}

ModelObject::ModelObject(int32_t male, engine::Transform* root, std::string_view head,
                         const std::vector<NodeInfoData>& nodeRows)
    : Gender(static_cast<GenderType>(male)), Bones(root) {
    const auto headBone = Bones.GetBoneObject(head);
    for (const NodeInfoData& data : nodeRows)
        Points.push_back(ModelPoint::Create(*this, data, headBone ? &headBone->Owner() : nullptr));
}

void ModelObject::SetWholeFace(const BonePointData& data) {
    for (const auto& point : Points) {
        if (point) point->SetPointData(data.GetFaceNodeData(point->NodeName));
    }
}

void ModelObject::SetPartFace(const BonePointData& data) {
    for (const std::string& name : data.m_name) {
        if (const auto point = GetPoint(name)) point->SetPointData(data.GetFaceNodeData(name));
    }
}

engine::Maybe<ModelBonePoint> ModelObject::GetPoint(std::string_view nodename) const {
    for (const auto& point : Points) {
        if (point && point->NodeName == nodename) return point.get();
    }
    engine::LogInfo("{0}点不在脸部骨骼范围之内。", nodename);
    return nullptr;
}

double ModelObject::GetPointValue(std::string_view nodename, AxisType axis, AxisXYZType xyz,
                                  double value) const {
    const auto point = GetPoint(nodename);
    return point ? value - point->GetStartLocal(axis, xyz) : 0;
}

}  // namespace LOM::Ivra::Old
