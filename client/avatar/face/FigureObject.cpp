#include "client/avatar/face/FigureObject.h"

#include "client/avatar/face/BonePointMethods.h"
#include "engine/base/Log.h"

namespace LOM::Ivra {

/// Creates the points of a face. `m_points` has them by name, `m_bonePointName` has the name for each id.
FigurePoint::FigurePoint(const std::vector<NodeInfoData>& nodeRows, const BoneNodes& bones)
    : m_bonePointName(nodeRows.size()) {
    for (const NodeInfoData& data : nodeRows) {
        auto point = Create(data, bones);
        if (!point) continue;
        const std::string name = point->NodeName;
        // The ids count from 1. An invalid id below 1 becomes an index that is out of range.
        const size_t index = static_cast<size_t>(data.m_id) - 1;
        const bool isIdFree = index < nodeRows.size() && m_bonePointName[index].empty();
        if (!isIdFree || Exists(name)) {
            engine::LogWarning(
                "Ignoring the face point {0}, {1}: its id or name is already taken or out of range",
                data.m_id, name);
            continue;
        }
        m_bonePointName[index] = name;
        m_points.emplace(name, std::move(point));
    }
}

engine::Maybe<FigureBonePoint> FigurePoint::operator[](std::string_view name) const {
    const auto found = m_points.find(name);
    if (found != m_points.end()) return found->second.get();
    engine::LogInfo("{0}点不在脸部骨骼范围之内。", name);
    return nullptr;
}

engine::Maybe<FigureBonePoint> FigurePoint::operator[](int32_t index) const {
    // A negative index becomes one that is out of range.
    const auto position = static_cast<size_t>(index);
    const bool hasPoint = position < m_bonePointName.size() && !m_bonePointName[position].empty();
    if (hasPoint) return (*this)[m_bonePointName[position]];
    engine::LogInfo("{0}索引不在脸部骨骼范围之内。", index);
    return nullptr;
}

void FigurePoint::SetAllBone(const BonePointData& data) {
    for (const std::string& name : m_bonePointName) {
        const bool hasPoint = !name.empty();
        if (hasPoint) m_points.at(name)->SetPointData(data.GetFaceNodeData(name));
    }
}

void FigurePoint::SetPartBone(const BonePointData& data) {
    for (const std::string& name : data.m_name) {
        if (const auto point = (*this)[name]) point->SetPointData(data.GetFaceNodeData(name));
    }
}

std::unique_ptr<FigureBonePoint> FigurePoint::Create(const NodeInfoData& data, const BoneNodes& bones) {
    const std::vector<std::string> names = BoneNames(data.m_path);
    if (names.size() > 2) {
        engine::LogWarning("格式有问题：{0}", data.m_path);
        return nullptr;
    }
    // The path names a left and a right bone, or a single bone. Then `first` and `last` are the same.
    const bool isPair = names.size() == 2;
    const auto first = bones.GetBoneObject(names.front());
    const auto last = bones.GetBoneObject(names.back());
    if (!first || !last) {
        engine::LogWarning("The figure has no bone for the face point {0}", data.m_path);
        return nullptr;
    }

    std::unique_ptr<FigureBonePoint> point;
    if (isPair)
        point = std::make_unique<BonePointMethodsB::FigureBonePoint_LR>(data, *first, *last);
    else
        point = std::make_unique<BonePointMethodsB::FigureBonePoint_Centre>(data, *first, bones);
    // Hair moves with the face: the bone "Hair_Jaw" copies the changes of "Jaw".
    const std::vector<engine::Transform*> hairBones = bones.GetCorrelationBoneObject(names.front());
    point->SetAttach(hairBones);
    return point;
}

FigureObject::FigureObject(int32_t gender, engine::SceneObject* head, engine::Transform* rootBone,
                           const std::vector<NodeInfoData>& nodeRows)
    : m_gender(gender), m_head(head), m_bones(rootBone), m_point(nodeRows, m_bones) {
    // The head stays hidden until SetAction(true) is called.
    if (head) head->SetActive(false);
}

void FigureObject::SetAction(bool action) {
    if (m_head) m_head->SetActive(action);
}

double FigureObject::GetPointValue(std::string_view nodename, AxisType axis, AxisXYZType xyz,
                                   double value) const {
    const auto point = m_point[nodename];
    return point ? point->GetPointValue(axis, xyz, value) : 0;
}

double FigureObject::GetFormValue(std::string_view nodename, AxisType axis, AxisXYZType xyz,
                                  double offset) const {
    const auto point = m_point[nodename];
    return point ? point->GetFormValue(axis, xyz, offset) : 0;
}

}  // namespace LOM::Ivra
