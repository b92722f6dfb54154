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

    /// Adds an object for each node below `root`, with its renderer, and an Animator if there are animations.
    void AddObjects(SceneObject& root) {
        // Parents come before their children in the list. The objects are part of a template, so they have no
        // scene. Only UI objects need a rectangle.
        for (const ModelData::Node& node : m_data.nodes) {
            SceneObject* parent = node.parent < 0 ? &root : m_objects[static_cast<size_t>(node.parent)];
            SceneObject* object = SceneTree::NewObject(node.name, /*rectangle=*/false);
            SceneTree::LinkToParent(*object, parent, /*scene=*/nullptr);
            object->Transform().SetLocalPose(node.position, node.rotation, node.size);
            m_objects.push_back(object);
        }
        // Renderers refer to their bones, so all objects must exist before the first renderer is added.
        for (size_t i = 0; i < m_objects.size(); ++i) {
            if (m_data.nodes[i].mesh >= 0) AddRenderer(m_data.nodes[i], *m_objects[i]);
        }
        if (!m_data.clips.empty()) AddAnimator(root);
    }

private:
    /// Adds a renderer that shows the node's mesh.
    void AddRenderer(const ModelData::Node& node, SceneObject& object) {
        const ModelData::MeshData& meshData = m_data.meshes[static_cast<size_t>(node.mesh)];
        const bool changesShape = node.skin >= 0 || meshData.mesh->BlendShapeCount() > 0;
        const ComponentType& type =
            changesShape ? ComponentType::Of<SkinnedMeshRenderer>() : ComponentType::Of<MeshRenderer>();
        auto& renderer = static_cast<Renderer&>(*SceneTree::NewComponent(object, type));
        renderer.SetMesh(meshData.mesh);
        // Upload the mesh now, so that the first frame with the model doesn't take longer.
        const bool hasGpuContext = gl.GenBuffers != nullptr;
        if (hasGpuContext) GpuMesh::Prepare(*meshData.mesh);

        std::vector<Asset<Material>> materials;
        for (const int material : meshData.materials) materials.push_back(MaterialOf(material));
        renderer.SetSharedMaterials(std::move(materials));
        if (node.skin >= 0) SetBones(*renderer.AsSkinned(), m_data.skins[static_cast<size_t>(node.skin)]);
    }

    void SetBones(SkinnedMeshRenderer& renderer, const ModelData::Skin& skin) {
        const auto boneOf = [&](int node) { return &m_objects[static_cast<size_t>(node)]->Transform(); };
        for (const int node : skin.bones) renderer.bones.push_back(boneOf(node));
        renderer.SetRootBone(boneOf(skin.root));
    }

    /// Returns the material with this index in the file: the asset of that name or, if there is none, a plain
    /// material with the file's colour and picture. For -1, which means that the file names none, it's white.
    Asset<Material> MaterialOf(int index) {
        // The first entry is for the index -1.
        m_materials.resize(m_data.materials.size() + 1);
        Asset<Material>& material = m_materials[static_cast<size_t>(index + 1)];
        if (material) return material;

        const ModelData::MaterialData materialData =
            index < 0 ? ModelData::MaterialData() : m_data.materials[static_cast<size_t>(index)];
        material = FindMaterial(materialData.name);
        if (!material) material = MakeMaterial(materialData);
        return material;
    }

    /// Returns the material that the assets contain under this name; null if there is none.
    static Asset<Material> FindMaterial(const std::string& name) {
        const std::any asset = FieldReader::LoadAsset(typeid(Material), MaterialKey(name));
        const auto* material = std::any_cast<Asset<Material>>(&asset);
        return material ? *material : nullptr;
    }

    /// Makes a plain material with the colour and picture from the file.
    static Asset<Material> MakeMaterial(const ModelData::MaterialData& materialData) {
        Asset<Material> material = Asset<Material>::Make(Shader::Find("Standard"), materialData.name);
        material->SetColour("_Color", materialData.colour);
        if (materialData.picture) {
            // Native() uploads the picture, so that the first frame with the model doesn't take longer.
            materialData.picture->Native();
            material->SetMainTexture(materialData.picture);
        }
        return material;
    }

    /// Adds an Animator that has a state for each clip.
    void AddAnimator(SceneObject& root) {
        auto& animator =
            static_cast<Animator&>(*SceneTree::NewComponent(root, ComponentType::Of<Animator>()));
        for (const Asset<AnimationClip>& clip : m_data.clips)
            animator.states.push_back({.name = clip->name, .clip = clip});
    }

    const ModelData& m_data;
    /// The object of each node.
    std::vector<SceneObject*> m_objects;
    /// The materials that MaterialOf() has returned so far, by index + 1.
    std::vector<Asset<Material>> m_materials;
};

/// Returns the name of the file with this asset key, without folder and extension.
std::string NameOfFile(const std::string& key) {
    const size_t begin = key.find_last_of('/') + 1;
    return key.substr(begin, key.find_last_of('.') - begin);
}

}  // namespace

Asset<Template> Build(const ModelData& data, const std::string& key) {
    SceneObject* root = SceneTree::NewObject(NameOfFile(key), /*rectangle=*/false);
    // The template owns the root from here on, and frees it even if AddObjects() throws an exception.
    Asset<Template> model = Asset<Template>::Make(*root);
    Builder(data).AddObjects(model->Root());
    return model;
}

}  // namespace engine::model
