#include "client/avatar/face/FigurePart.h"

#include <algorithm>

#include "client/avatar/kit/BlendShapeModel.h"
#include "engine/base/Log.h"

namespace LOM::Ivra {

namespace {

/// Adds the meshes on and below `object` to `found`, except those of inactive children. Doesn't check whether
/// `object` and its parents are active: the head of a new figure isn't.
void CollectMeshes(engine::SceneObject& object, std::vector<engine::SkinnedMeshRenderer*>& found) {
    for (engine::SkinnedMeshRenderer* mesh : object.GetComponents<engine::SkinnedMeshRenderer>())
        found.push_back(mesh);
    for (size_t i = 0; i < object.ChildCount(); ++i) {
        if (object.Child(i).Active()) CollectMeshes(object.Child(i), found);
    }
}

}  // namespace

void FigurePartBase::SetColor(int32_t index) {
    if (!ColorData) return;
    const auto place = static_cast<size_t>(index);
    if (place < ColorData->m_colors.size())
        SetColor(ColorData->m_colors[place]);
    else
        engine::LogWarning("Part {0} has no colour {1}", Type, index);
}

engine::Colour FigurePartBase::GetColor() const {
    const auto gender = static_cast<size_t>(m_gender);
    if (!ColorData || gender >= ColorData->m_material.size() || !ColorData->m_material[gender])
        return engine::Colour::Clear();
    return ColorData->m_material[gender]->ColourOrDefault(ColorData->m_materialsIndexName[gender]);
}

FigureBonePart::FigureBonePart(FigureObject& owner, int32_t type, const std::vector<int32_t>& ids)
    : FigurePartBase(owner, type) {
    for (const int32_t id : ids) {
        FigureBonePoint* point = owner.Point()[id - 1];
        if (point && std::find(m_points.begin(), m_points.end(), point) == m_points.end())
            m_points.push_back(point);
    }
}

void FigureBonePart::SetPartBoneData(const BonePointData& data) {
    for (FigureBonePoint* point : m_points) point->SetPointData(data.GetFaceNodeData(point->NodeName));
}

void FigureMeshPart::SetAction(bool action) {
    if (m_currentMesh) m_currentMesh->SetActive(action);
}

void FigureMeshPart::SetPartMeshData(engine::SceneObject* replace) {
    SetAction(false);
    m_currentMesh = replace;
    if (!replace) return;
    replace->SetParent(Parent.Get());
    SetMeshBones(*replace);
    SetAction(true);
}

void FigureMeshPart::SetMeshBones(engine::SceneObject& target) {
    if (!m_existed.insert(target.Name()).second) return;
    std::vector<engine::SkinnedMeshRenderer*> meshes;
    CollectMeshes(target, meshes);
    for (engine::SkinnedMeshRenderer* mesh : meshes) {
        if (!BindBones(*mesh)) return;
    }
}

bool FigureMeshPart::BindBones(engine::SkinnedMeshRenderer& mesh) {
    const auto figureBone = [this](const engine::Transform& bone) {
        return Owner.Bones().GetBoneObject(bone.Owner().Name());
    };
    if (engine::Transform* root = mesh.RootBone()) {
        const auto found = figureBone(*root);
        if (found == root) return false;
        if (found)
            mesh.SetRootBone(found);
        else
            MonitorTheBone(*root);
    }
    std::vector<engine::Ref<engine::Transform>> bones = mesh.bones;
    for (size_t i = 0; i < bones.size(); ++i) {
        if (!bones[i]) {
            engine::LogWarning("该对象{0}的第{1}号节点为空！", mesh.Owner().Name(), i);
        } else if (const auto found = figureBone(*bones[i])) {
            bones[i] = found;
        } else {
            MonitorTheBone(*bones[i]);
        }
    }
    mesh.bones = std::move(bones);
    return true;
}

void FigureMeshPart::MonitorTheBone(engine::Transform& bone) {
    const std::string& name = bone.Owner().Name();
    // If there is no "_", look up the whole name: find() returns npos, and npos + 1 is 0.
    if (const auto found = Owner.Bones().GetBoneObject(name.substr(name.find('_') + 1)))
        bone.Owner().GetOrAddComponent<Follow>()->SetTarget(found);
}

}  // namespace LOM::Ivra
