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
    // A part without colours ignores the call.
    if (!ColorData) return;
    const bool isInRange = index >= 0 && static_cast<size_t>(index) < ColorData->m_colors.size();
    if (isInRange)
        SetColor(ColorData->m_colors[static_cast<size_t>(index)]);
    else
        engine::LogWarning("Part {0} has no colour {1}", Type, index);
}

engine::Colour FigurePartBase::GetColor() const {
    const auto gender = static_cast<size_t>(m_gender);
    const bool hasMaterial =
        ColorData && gender < ColorData->m_material.size() && ColorData->m_material[gender];
    if (!hasMaterial) return engine::Colour::Clear();

    const std::string& propertyName = ColorData->m_materialsIndexName[gender];
    return ColorData->m_material[gender]->ColourOrDefault(propertyName);
}

FigureBonePart::FigureBonePart(FigureObject& owner, int32_t type, const std::vector<int32_t>& ids)
    : FigurePartBase(owner, type) {
    for (const int32_t id : ids) {
        // Ids count from 1, indices from 0. `point` is null if the face has none with this id.
        FigureBonePoint* point = owner.Point()[id - 1];
        const bool isListed = std::find(m_points.begin(), m_points.end(), point) != m_points.end();
        if (point && !isListed) m_points.push_back(point);
    }
}

void FigureBonePart::SetPartBoneData(const BonePointData& data) {
    for (FigureBonePoint* point : m_points) point->SetPointData(data.GetFaceNodeData(point->NodeName));
}

void FigureMeshPart::SetAction(bool action) {
    if (m_currentMesh) m_currentMesh->SetActive(action);
}

void FigureMeshPart::SetPartMeshData(engine::SceneObject* newMesh) {
    // SetAction() hides or shows the current mesh.
    SetAction(false);
    m_currentMesh = newMesh;
    if (!newMesh) return;

    newMesh->SetParent(Parent.Get());
    SetMeshBones(*newMesh);
    SetAction(true);
}

void FigureMeshPart::SetMeshBones(engine::SceneObject& target) {
    // An object that is shown again is already bound. Objects are recognised by name, so another object with
    // the same name counts as bound, too.
    const bool isNew = m_boundNames.insert(target.Name()).second;
    if (!isNew) return;

    std::vector<engine::SkinnedMeshRenderer*> meshes;
    CollectMeshes(target, meshes);
    for (engine::SkinnedMeshRenderer* mesh : meshes) {
        // If a mesh already uses the figure's bones, the remaining ones count as bound, too.
        const bool wasUnbound = BindBones(*mesh);
        if (!wasUnbound) return;
    }
}

/// Replaces the mesh's bones by the figure's bones with the same names. If the mesh already uses the figure's
/// bones, does nothing and returns false.
bool FigureMeshPart::BindBones(engine::SkinnedMeshRenderer& mesh) {
    const auto findFigureBone = [this](const engine::Transform& meshBone) {
        return Owner.Bones().GetBoneObject(meshBone.Owner().Name());
    };

    // Where the figure has no bone of the same name, the mesh keeps its own bone, which then follows the
    // figure.
    if (engine::Transform* root = mesh.RootBone()) {
        const auto figureRoot = findFigureBone(*root);
        const bool isBound = figureRoot == root;
        if (isBound) return false;

        if (figureRoot)
            mesh.SetRootBone(figureRoot);
        else
            MonitorTheBone(*root);
    }

    std::vector<engine::Ref<engine::Transform>> bones = mesh.bones;
    for (size_t i = 0; i < bones.size(); ++i) {
        if (!bones[i]) {
            engine::LogWarning("该对象{0}的第{1}号节点为空！", mesh.Owner().Name(), i);
        } else if (const auto figureBone = findFigureBone(*bones[i])) {
            bones[i] = figureBone;
        } else {
            MonitorTheBone(*bones[i]);
        }
    }
    mesh.bones = std::move(bones);
    return true;
}

void FigureMeshPart::MonitorTheBone(engine::Transform& bone) {
    const std::string& name = bone.Owner().Name();
    // If there is no "_", this is the whole name: find() returns npos, and npos + 1 is 0.
    const std::string nameWithoutPrefix = name.substr(name.find('_') + 1);
    if (const auto figureBone = Owner.Bones().GetBoneObject(nameWithoutPrefix))
        bone.Owner().GetOrAddComponent<Follow>()->SetTarget(figureBone);
}

}  // namespace LOM::Ivra
