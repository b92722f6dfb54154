#include "engine/render/model/Model.h"

#include <any>

#include "engine/render/Material.h"
#include "engine/render/Renderer.h"
#include "engine/render/animation/Animator.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuMesh.h"
#include "engine/render/model/Parts.h"
#include "engine/scene/FieldValues.h"
#include "engine/scene/Tree.h"

namespace engine::model {

namespace {

/// One model on its way into a template.
class Builder {
public:
    explicit Builder(const Parts& parts) : m_parts(parts) {}

    void Fill(SceneObject& root) {
        for (const Parts::Node& node : m_parts.nodes) {
            SceneObject* object = Tree::NewObject(node.name, false);
            Tree::Place(*object, node.parent < 0 ? &root : m_objects[static_cast<size_t>(node.parent)],
                        nullptr);
            object->Transform().SetLocalPose(node.position, node.turn, node.size);
            m_objects.push_back(object);
        }
        for (size_t i = 0; i < m_objects.size(); ++i) {
            if (m_parts.nodes[i].mesh >= 0) AddRenderer(m_parts.nodes[i], *m_objects[i]);
        }
        if (!m_parts.clips.empty()) AddAnimator(root);
    }

private:
    void AddRenderer(const Parts::Node& node, SceneObject& object) {
        const Parts::Shape& shape = m_parts.meshes[static_cast<size_t>(node.mesh)];
        const bool skinned = node.skin >= 0 || shape.mesh->BlendShapeCount() > 0;
        const ComponentType& type =
            skinned ? ComponentType::Of<SkinnedMeshRenderer>() : ComponentType::Of<MeshRenderer>();
        auto& renderer = static_cast<Renderer&>(*Tree::NewComponent(object, type));
        renderer.SetMesh(shape.mesh);
        // Not only in the frame that shows them all.
        if (gl.GenBuffers) GpuMesh::Use(*shape.mesh);
        std::vector<Asset<Material>> materials;
        for (const int material : shape.materials) materials.push_back(MaterialOf(material));
        renderer.SetSharedMaterials(std::move(materials));
        if (node.skin < 0) return;
        const Parts::Skin& skin = m_parts.skins[static_cast<size_t>(node.skin)];
        const auto bone = [&](int place) { return &m_objects[static_cast<size_t>(place)]->Transform(); };
        for (const int place : skin.bones) renderer.AsSkinned()->bones.push_back(bone(place));
        renderer.AsSkinned()->SetRootBone(bone(skin.root));
    }

    /// -1 is what has none.
    Asset<Material> MaterialOf(int index) {
        m_materials.resize(m_parts.materials.size() + 1);
        Asset<Material>& material = m_materials[static_cast<size_t>(index + 1)];
        if (material) return material;
        const Parts::Surface surface =
            index < 0 ? Parts::Surface() : m_parts.materials[static_cast<size_t>(index)];
        const std::any shipped = FieldReader::LoadAsset(typeid(Material), MaterialKey(surface.name));
        if (const auto* found = std::any_cast<Asset<Material>>(&shipped)) material = *found;
        if (material) return material;
        material = Asset<Material>::Make(Shader::Find("Standard"), surface.name);
        material->SetColour("_Color", surface.colour);
        if (!surface.picture) return material;
        surface.picture->Native();
        material->SetMainTexture(surface.picture);
        return material;
    }

    void AddAnimator(SceneObject& root) {
        auto& animator = static_cast<Animator&>(*Tree::NewComponent(root, ComponentType::Of<Animator>()));
        for (const Asset<AnimationClip>& clip : m_parts.clips)
            animator.states.push_back({clip->name, clip, 1, ""});
    }

    const Parts& m_parts;
    std::vector<SceneObject*> m_objects;
    std::vector<Asset<Material>> m_materials;
};

std::string NameOfFile(const std::string& key) {
    const size_t begin = key.find_last_of('/') + 1;
    return key.substr(begin, key.find_last_of('.') - begin);
}

}  // namespace

Asset<Template> Build(const Parts& parts, const std::string& key) {
    // The template frees it, also when the filling fails.
    Asset<Template> model = Asset<Template>::Make(*Tree::NewObject(NameOfFile(key), false));
    Builder(parts).Fill(model->Root());
    return model;
}

}  // namespace engine::model
