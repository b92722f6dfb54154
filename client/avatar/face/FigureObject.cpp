#include "client/avatar/face/FigureObject.h"

#include "client/avatar/face/BonePointMethods.h"
#include "engine/base/Log.h"

namespace LOM::Ivra {

FigurePoint::FigurePoint(const std::vector<NodeInfoData>& datas, const BoneNodes& bone)
    : m_bonePointName(datas.size()) {
    for (const NodeInfoData& data : datas) {
        auto point = Create(data, bone);
        if (!point) continue;
        const std::string name = point->NodeName;
        const size_t place = static_cast<size_t>(data.m_id) - 1;
        if (place >= datas.size() || !m_bonePointName[place].empty() || Exists(name)) {
            engine::LogWarning(
                "Ignoring the face point {0}, {1}: its id or name is already taken or out of range",
                data.m_id, name);
            continue;
        }
        m_bonePointName[place] = name;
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
    const auto place = static_cast<size_t>(index);
    if (place < m_bonePointName.size() && !m_bonePointName[place].empty())
        return (*this)[m_bonePointName[place]];
    engine::LogInfo("{0}索引不在脸部骨骼范围之内。", index);
    return nullptr;
}

void FigurePoint::SetAllBone(const BonePointData& data) {
    for (const std::string& name : m_bonePointName) {
        if (!name.empty()) m_points.at(name)->SetPointData(data.GetFaceNodeData(name));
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
    const auto first = bones.GetBoneObject(names.front()), last = bones.GetBoneObject(names.back());
    if (!first || !last) {
        engine::LogWarning("The figure has no bone for the face point {0}", data.m_path);
        return nullptr;
    }
    std::unique_ptr<FigureBonePoint> point;
    if (names.size() == 2)
        point = std::make_unique<BonePointMethodsB::FigureBonePoint_LR>(data, *first, *last);
    else
        point = std::make_unique<BonePointMethodsB::FigureBonePoint_Centre>(data, *first, bones);
    point->SetAttach(bones.GetCorrelationBoneObject(names.front()));
    return point;
}

FigureObject::FigureObject(int32_t gender, engine::SceneObject* head, engine::Transform* rootBone,
                           const std::vector<NodeInfoData>& datas)
    : m_gender(gender), m_head(head), m_bones(rootBone), m_point(datas, m_bones) {
    if (head) head->SetActive(false);
}

void FigureObject::SetAction(bool action) {
    if (m_head) m_head->SetActive(action);
}

double FigureObject::GetPointValue(std::string_view nodename, AxisType aType, AxisXYZType xyz,
                                   double value) const {
    const auto point = m_point[nodename];
    return point ? point->GetPointValue(aType, xyz, value) : 0;
}

double FigureObject::GetFormValue(std::string_view nodename, AxisType aType, AxisXYZType xyz,
                                  double value) const {
    const auto point = m_point[nodename];
    return point ? point->GetFormValue(aType, xyz, value) : 0;
}

}  // namespace LOM::Ivra
