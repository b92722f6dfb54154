#include "engine/render/model/Model.h"

#include <any>

#include "engine/render/Material.h"
#include "engine/render/Renderer.h"
#include "engine/render/animation/Animator.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuMesh.h"
#include "engine/render/model/ModelData.h"
#include "engine/scene/FieldValues.h"
#include "engine/scene/SceneTree.h"

namespace engine::model {

namespace {

/// Builds a model's objects in a template, from which scenes copy them.
class Builder {
public:
    explicit Builder(const ModelData& data) : m_data(data) {}

    void AddObjects(SceneObject& root) {
        for (const ModelData::Node& node : m_data.nodes) {
            SceneObject* object = SceneTree::NewObject(node.name, false);
            SceneTree::LinkToParent(
                *object, node.parent < 0 ? &root : m_objects[static_cast<size_t>(node.parent)], nullptr);
            object->Transform().SetLocalPose(node.position, node.rotation, node.size);
            m_objects.push_back(object);
        }
        for (size_t i = 0; i < m_objects.size(); ++i) {
            if (m_data.nodes[i].mesh >= 0) AddRenderer(m_data.nodes[i], *m_objects[i]);
        }
        if (!m_data.clips.empty()) AddAnimator(root);
    }

private:
    void AddRenderer(const ModelData::Node& node, SceneObject& object) {
        const ModelData::MeshData& meshData = m_data.meshes[static_cast<size_t>(node.mesh)];
        const bool skinned = node.skin >= 0 || meshData.mesh->BlendShapeCount() > 0;
        const ComponentType& type =
            skinned ? ComponentType::Of<SkinnedMeshRenderer>() : ComponentType::Of<MeshRenderer>();
        auto& renderer = static_cast<Renderer&>(*SceneTree::NewComponent(object, type));
        renderer.SetMesh(meshData.mesh);
        // Upload the mesh now, so that the first frame with the model doesn't take longer.
        if (gl.GenBuffers) GpuMesh::Prepare(*meshData.mesh);
        std::vector<Asset<Material>> materials;
        for (const int material : meshData.materials) materials.push_back(MaterialOf(material));
        renderer.SetSharedMaterials(std::move(materials));
        if (node.skin < 0) return;
        const ModelData::Skin& skin = m_data.skins[static_cast<size_t>(node.skin)];
        const auto bone = [&](int place) { return &m_objects[static_cast<size_t>(place)]->Transform(); };
        for (const int place : skin.bones) renderer.AsSkinned()->bones.push_back(bone(place));
        renderer.AsSkinned()->SetRootBone(bone(skin.root));
    }

    /// Returns the material with this index in the file. Returns a plain material for -1, which means that
    /// the file names none.
    Asset<Material> MaterialOf(int index) {
        m_materials.resize(m_data.materials.size() + 1);
        Asset<Material>& material = m_materials[static_cast<size_t>(index + 1)];
        if (material) return material;
        const ModelData::MaterialData materialData =
            index < 0 ? ModelData::MaterialData() : m_data.materials[static_cast<size_t>(index)];
        const std::any shipped = FieldReader::LoadAsset(typeid(Material), MaterialKey(materialData.name));
        if (const auto* found = std::any_cast<Asset<Material>>(&shipped)) material = *found;
        if (material) return material;
        material = Asset<Material>::Make(Shader::Find("Standard"), materialData.name);
        material->SetColour("_Color", materialData.colour);
        if (!materialData.picture) return material;
        materialData.picture->Native();
        material->SetMainTexture(materialData.picture);
        return material;
    }

    void AddAnimator(SceneObject& root) {
        auto& animator =
            static_cast<Animator&>(*SceneTree::NewComponent(root, ComponentType::Of<Animator>()));
        for (const Asset<AnimationClip>& clip : m_data.clips)
            animator.states.push_back({clip->name, clip, 1, ""});
    }

    const ModelData& m_data;
    std::vector<SceneObject*> m_objects;
    std::vector<Asset<Material>> m_materials;
};

std::string NameOfFile(const std::string& key) {
    const size_t begin = key.find_last_of('/') + 1;
    return key.substr(begin, key.find_last_of('.') - begin);
}

}  // namespace

Asset<Template> Build(const ModelData& data, const std::string& key) {
    // The template owns the root from here on, and frees it even if the next step fails.
    Asset<Template> model = Asset<Template>::Make(*SceneTree::NewObject(NameOfFile(key), false));
    Builder(data).AddObjects(model->Root());
    return model;
}

}  // namespace engine::model
