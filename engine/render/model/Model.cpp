#include "engine/render/model/Model.h"

#include <algorithm>
#include <any>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/render/Renderer.h"
#include "engine/render/Texture.h"
#include "engine/render/animation/Animator.h"
#include "engine/render/model/GltfReader.h"
#include "engine/scene/FieldValues.h"
#include "engine/scene/Tree.h"

namespace engine::model {

namespace {

constexpr int DeepestNode = 256;

/// One file on its way into a template.
class Builder {
public:
    Builder(const std::string& bytes, const std::string& key)
        : m_reader(bytes), m_file(m_reader.File()), m_key(key) {}

    SceneObject& Build() {
        const tinygltf::Scene& scene = GltfReader::At(m_file.scenes, std::max(m_file.defaultScene, 0));
        m_objects.resize(m_file.nodes.size());
        SceneObject* root = Tree::NewObject(NameOfFile(), false);
        try {
            for (const int node : scene.nodes) AddNode(node, *root, 0);
            for (size_t i = 0; i < m_objects.size(); ++i) {
                if (m_objects[i] && m_file.nodes[i].mesh >= 0) AddRenderer(m_file.nodes[i], *m_objects[i]);
            }
            if (!m_file.animations.empty()) AddAnimator(*root);
        } catch (...) {
            Tree::Free(*root);
            throw;
        }
        return *root;
    }

private:
    std::string NameOfFile() const {
        const size_t begin = m_key.find_last_of('/') + 1;
        return m_key.substr(begin, m_key.find_last_of('.') - begin);
    }

    void AddNode(int index, SceneObject& parent, int depth) {
        if (depth > DeepestNode) GltfReader::Refuse("its nodes are nested too deeply");
        const tinygltf::Node& node = GltfReader::At(m_file.nodes, index);
        if (m_objects[static_cast<size_t>(index)]) GltfReader::Refuse("a node hangs on two others");
        SceneObject* object = Tree::NewObject(node.name, false);
        m_objects[static_cast<size_t>(index)] = object;
        Tree::Place(*object, &parent, nullptr);
        Transform& place = object->Transform();
        if (node.translation.size() == 3) {
            place.SetLocalPosition(
                {-Number(node.translation[0]), Number(node.translation[1]), Number(node.translation[2])});
        }
        if (node.rotation.size() == 4) {
            place.SetLocalRotation({Number(node.rotation[0]), -Number(node.rotation[1]),
                                    -Number(node.rotation[2]), Number(node.rotation[3])});
        }
        if (node.scale.size() == 3) {
            place.SetLocalScale({Number(node.scale[0]), Number(node.scale[1]), Number(node.scale[2])});
        }
        for (const int child : node.children) AddNode(child, *object, depth + 1);
    }
    static float Number(double number) { return static_cast<float>(number); }

    // --- Meshes

    void AddRenderer(const tinygltf::Node& node, SceneObject& object) {
        const tinygltf::Mesh& source = GltfReader::At(m_file.meshes, node.mesh);
        const bool skinned = node.skin >= 0 || !source.primitives.at(0).targets.empty();
        const ComponentType& type =
            skinned ? ComponentType::Of<SkinnedMeshRenderer>() : ComponentType::Of<MeshRenderer>();
        auto* renderer = static_cast<Renderer*>(Tree::NewComponent(object, type));
        m_meshes.resize(m_file.meshes.size());
        Asset<Mesh>& mesh = m_meshes[static_cast<size_t>(node.mesh)];
        if (!mesh) mesh = MakeMesh(source);
        renderer->SetMesh(mesh);
        std::vector<Asset<Material>> materials;
        for (const tinygltf::Primitive& part : source.primitives) materials.push_back(MaterialOf(part.material));
        renderer->SetSharedMaterials(std::move(materials));
        if (node.skin >= 0) AddSkin(GltfReader::At(m_file.skins, node.skin), *renderer->AsSkinned(), *mesh);
    }

    /// All parts share one list of vertices, each part behind the one before it.
    Asset<Mesh> MakeMesh(const tinygltf::Mesh& source) {
        Asset<Mesh> mesh = Asset<Mesh>::Make(source.name);
        std::vector<Vector3> vertices, normals;
        std::vector<Vector2> coordinates;
        std::vector<Colour> colours;
        std::vector<BoneInfluence> influences;
        std::vector<std::vector<Vector3>> moves, normalMoves;
        std::vector<std::vector<uint32_t>> triangles;
        for (const tinygltf::Primitive& part : source.primitives) {
            const size_t first = vertices.size();
            Append(vertices, m_reader.Places(Attribute(part, "POSITION")));
            const size_t count = vertices.size();
            // What a part leaves out is filled up, so that all lists stay as long as the vertices.
            const auto fill = [&](auto& list, const char* name, auto value, auto read) {
                if (Has(part, name)) {
                    list.resize(first, value);
                    Append(list, read());
                }
                if (!list.empty()) list.resize(count, value);
            };
            fill(normals, "NORMAL", Vector3::Up(),
                 [&] { return m_reader.Places(Attribute(part, "NORMAL")); });
            fill(coordinates, "TEXCOORD_0", Vector2{},
                 [&] { return Coordinates(Attribute(part, "TEXCOORD_0")); });
            fill(colours, "COLOR_0", Colour::White(), [&] { return Colours(Attribute(part, "COLOR_0")); });
            fill(influences, "JOINTS_0", BoneInfluence{}, [&] { return Influences(part); });
            AddMoves(part, first, count, moves, normalMoves);
            triangles.push_back(Triangles(part, first, count));
        }
        mesh->SetVertices(vertices);
        if (!normals.empty()) mesh->SetNormals(normals);
        if (!coordinates.empty()) mesh->SetUv(coordinates);
        if (!colours.empty()) mesh->SetColours(colours);
        if (!influences.empty()) mesh->SetBoneInfluences(influences);
        for (size_t i = 0; i < triangles.size(); ++i) mesh->SetTriangles(triangles[i], i);
        if (normals.empty()) mesh->RecalculateNormals();
        const tinygltf::Value& names =
            source.extras.IsObject() ? source.extras.Get("targetNames") : source.extras;
        for (size_t i = 0; i < moves.size(); ++i) {
            const bool named = names.IsArray() && i < names.ArrayLen() && names.Get(i).IsString();
            moves[i].resize(vertices.size());
            normalMoves[i].resize(vertices.size());
            mesh->AddBlendShape(named ? names.Get(i).Get<std::string>() : "", moves[i], normalMoves[i]);
        }
        return mesh;
    }

    template <typename T>
    static void Append(std::vector<T>& list, const std::vector<T>& more) {
        list.insert(list.end(), more.begin(), more.end());
    }
    static bool Has(const tinygltf::Primitive& part, const char* name) {
        return part.attributes.contains(name);
    }
    static int Attribute(const tinygltf::Primitive& part, const char* name) {
        const auto found = part.attributes.find(name);
        return found == part.attributes.end() ? -1 : found->second;
    }

    std::vector<Vector2> Coordinates(int accessor) const {
        const std::vector<float> numbers = m_reader.Numbers(accessor, 2);
        std::vector<Vector2> coordinates(numbers.size() / 2);
        for (size_t i = 0; i < coordinates.size(); ++i)
            coordinates[i] = {numbers[i * 2], 1 - numbers[i * 2 + 1]};
        return coordinates;
    }
    std::vector<Colour> Colours(int accessor) const {
        const int components = GltfReader::At(m_file.accessors, accessor).type == TINYGLTF_TYPE_VEC3 ? 3 : 4;
        const std::vector<float> numbers = m_reader.Numbers(accessor, components);
        std::vector<Colour> colours(numbers.size() / static_cast<size_t>(components));
        for (size_t i = 0; i < colours.size(); ++i) {
            const float* n = &numbers[i * static_cast<size_t>(components)];
            colours[i] = {n[0], n[1], n[2], components == 4 ? n[3] : 1};
        }
        return colours;
    }
    std::vector<BoneInfluence> Influences(const tinygltf::Primitive& part) const {
        const std::vector<float> bones = m_reader.Numbers(Attribute(part, "JOINTS_0"), 4);
        const std::vector<float> weights = m_reader.Numbers(Attribute(part, "WEIGHTS_0"), 4);
        if (bones.size() != weights.size()) GltfReader::Refuse("bones and weights don't match");
        std::vector<BoneInfluence> influences(bones.size() / 4);
        for (size_t i = 0; i < bones.size(); ++i) {
            influences[i / 4].bones[i % 4] = static_cast<uint16_t>(bones[i]);
            influences[i / 4].weights[i % 4] = weights[i];
        }
        return influences;
    }
    void AddMoves(const tinygltf::Primitive& part, size_t first, size_t count,
                  std::vector<std::vector<Vector3>>& moves,
                  std::vector<std::vector<Vector3>>& normalMoves) const {
        moves.resize(std::max(moves.size(), part.targets.size()));
        normalMoves.resize(moves.size());
        for (size_t i = 0; i < part.targets.size(); ++i) {
            const auto add = [&](const char* name, std::vector<Vector3>& list) {
                list.resize(first);
                const auto found = part.targets[i].find(name);
                if (found != part.targets[i].end()) Append(list, m_reader.Places(found->second));
                if (list.size() > count) GltfReader::Refuse("a shape has more vertices than its mesh");
                list.resize(count);
            };
            add("POSITION", moves[i]);
            add("NORMAL", normalMoves[i]);
        }
    }
    std::vector<uint32_t> Triangles(const tinygltf::Primitive& part, size_t first, size_t count) const {
        if (part.mode != TINYGLTF_MODE_TRIANGLES && part.mode != -1)
            GltfReader::Refuse("it isn't made of triangles");
        std::vector<uint32_t> indices;
        if (part.indices >= 0) {
            indices = m_reader.Indices(part.indices);
        } else {
            for (size_t i = first; i < count; ++i) indices.push_back(static_cast<uint32_t>(i - first));
        }
        indices.resize(indices.size() / 3 * 3);
        for (uint32_t& index : indices) {
            if (index >= count - first) GltfReader::Refuse("a triangle has a corner that doesn't exist");
            index += static_cast<uint32_t>(first);
        }
        for (size_t i = 0; i < indices.size(); i += 3) std::swap(indices[i + 1], indices[i + 2]);
        return indices;
    }

    void AddSkin(const tinygltf::Skin& skin, SkinnedMeshRenderer& renderer, Mesh& mesh) const {
        for (const int joint : skin.joints) renderer.bones.push_back(BoneObject(joint));
        renderer.SetRootBone(BoneObject(skin.skeleton >= 0 ? skin.skeleton : skin.joints.at(0)));
        for (const BoneInfluence& influence : mesh.BoneInfluences()) {
            for (int i = 0; i < 4; ++i) {
                if (influence.weights[i] > 0 && influence.bones[i] >= skin.joints.size())
                    GltfReader::Refuse("a vertex follows a bone that doesn't exist");
            }
        }
        if (!mesh.bindPoses.empty()) return;
        mesh.bindPoses.resize(skin.joints.size());
        if (skin.inverseBindMatrices < 0) return;
        const std::vector<float> numbers = m_reader.Numbers(skin.inverseBindMatrices, 16);
        if (numbers.size() < skin.joints.size() * 16) GltfReader::Refuse("a bone has no pose");
        for (size_t i = 0; i < mesh.bindPoses.size(); ++i) {
            for (size_t k = 0; k < 16; ++k) {
                // Mirroring changes the sign of what leads from x to another axis or back.
                const bool crosses = (k % 4 == 0) != (k / 4 == 0);
                mesh.bindPoses[i].m[k] = numbers[i * 16 + k] * (crosses ? -1.0f : 1.0f);
            }
        }
    }
    Transform* BoneObject(int node) const {
        GltfReader::At(m_file.nodes, node);
        SceneObject* object = m_objects[static_cast<size_t>(node)];
        if (!object) GltfReader::Refuse("a bone isn't part of the scene");
        return &object->Transform();
    }

    // --- Materials

    Asset<Material> MaterialOf(int index) {
        m_materials.resize(m_file.materials.size() + 1);
        Asset<Material>& material = m_materials[static_cast<size_t>(index + 1)];
        if (material) return material;
        const tinygltf::Material source =
            index < 0 ? tinygltf::Material() : GltfReader::At(m_file.materials, index);
        const std::any shipped =
            FieldReader().LoadAsset(typeid(Material), "Materials/" + source.name + ".mat");
        if (const auto* found = std::any_cast<Asset<Material>>(&shipped)) material = *found;
        if (material) return material;

        material = Asset<Material>::Make(Shader::Find("Standard"), source.name);
        const std::vector<double>& colour = source.pbrMetallicRoughness.baseColorFactor;
        if (colour.size() == 4) {
            material->SetColour("_Color",
                                {Number(colour[0]), Number(colour[1]), Number(colour[2]), Number(colour[3])});
        }
        if (const int texture = source.pbrMetallicRoughness.baseColorTexture.index; texture >= 0) {
            const tinygltf::Image& image =
                GltfReader::At(m_file.images, GltfReader::At(m_file.textures, texture).source);
            const std::string_view bytes(reinterpret_cast<const char*>(image.image.data()),
                                         image.image.size());
            material->SetMainTexture(Texture::Decode(bytes, image.name));
        }
        return material;
    }

    // --- Clips

    void AddAnimator(SceneObject& root) {
        auto* animator = static_cast<Animator*>(Tree::NewComponent(root, ComponentType::Of<Animator>()));
        for (const tinygltf::Animation& source : m_file.animations) {
            animator->states.push_back({source.name, MakeClip(source), 1, ""});
        }
    }

    Asset<AnimationClip> MakeClip(const tinygltf::Animation& source) const {
        Asset<AnimationClip> clip = Asset<AnimationClip>::Make();
        clip->name = source.name;
        std::map<int, size_t> timelines;
        std::map<std::pair<int, size_t>, size_t> tracks;
        for (const tinygltf::AnimationChannel& channel : source.channels) {
            const tinygltf::AnimationSampler& sampler = GltfReader::At(source.samplers, channel.sampler);
            if (sampler.interpolation == "CUBICSPLINE") GltfReader::Refuse("a clip moves along curves");
            const auto [timeline, isNew] = timelines.try_emplace(sampler.input, clip->timelines.size());
            if (isNew) AddTimeline(*clip, sampler.input);
            const auto [place, isFirst] =
                tracks.try_emplace({channel.target_node, timeline->second}, clip->tracks.size());
            if (isFirst) {
                clip->tracks.push_back({.node = GltfReader::At(m_file.nodes, channel.target_node).name,
                                        .timeline = timeline->second});
            }
            AnimationClip::Track& track = clip->tracks[place->second];
            if (channel.target_path == "translation") track.positions = m_reader.Places(sampler.output);
            if (channel.target_path == "rotation") track.turns = m_reader.Turns(sampler.output);
            if (channel.target_path == "scale") track.scales = Sizes(sampler.output);
            for (const size_t count : {track.positions.size(), track.turns.size(), track.scales.size()}) {
                if (count != 0 && count != clip->timelines[track.timeline].size())
                    GltfReader::Refuse("a clip has more moments than poses");
            }
        }
        clip->loops = std::all_of(clip->tracks.begin(), clip->tracks.end(), EndsAsItBegins);
        return clip;
    }
    void AddTimeline(AnimationClip& clip, int accessor) const {
        std::vector<float> times = m_reader.Numbers(accessor, 1);
        if (times.empty() || !std::is_sorted(times.begin(), times.end()))
            GltfReader::Refuse("a clip's times don't rise");
        clip.length = std::max(clip.length, times.back());
        clip.timelines.push_back(std::move(times));
    }
    std::vector<Vector3> Sizes(int accessor) const {
        std::vector<Vector3> sizes = m_reader.Places(accessor);
        for (Vector3& size : sizes) size.x = -size.x;
        return sizes;
    }
    static bool EndsAsItBegins(const AnimationClip::Track& track) {
        const auto same = [](const auto& values, auto near) {
            return values.empty() || near(values.front(), values.back());
        };
        return same(track.positions, [](Vector3 a, Vector3 b) { return Distance(a, b) < 1e-3f; }) &&
               same(track.turns, [](Quaternion a, Quaternion b) { return std::abs(Dot(a, b)) > 0.9999f; });
    }

    const GltfReader m_reader;
    const tinygltf::Model& m_file;
    const std::string& m_key;
    std::vector<SceneObject*> m_objects;
    std::vector<Asset<Mesh>> m_meshes;
    std::vector<Asset<Material>> m_materials;
};

}  // namespace

Asset<Template> Load(const std::string& bytes, const std::string& key) {
    try {
        return Asset<Template>::Make(Builder(bytes, key).Build());
    } catch (const std::out_of_range&) {
        GltfReader::Refuse("it lacks a part that it needs");
    }
}

}  // namespace engine::model
