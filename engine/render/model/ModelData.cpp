#include "engine/render/model/ModelData.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "engine/render/model/GltfReader.h"
#include "engine/render/model/Model.h"

namespace engine::model {

namespace {

constexpr int DeepestNode = 256;

template <typename T>
void Append(std::vector<T>& list, const std::vector<T>& more) {
    list.insert(list.end(), more.begin(), more.end());
}

/// Returns the list of numbers that `data` has under this name. Returns an empty list if there is none, or if
/// it doesn't have `count` numbers.
std::vector<float> Numbers(const JsonData& data, std::string_view name, size_t count) {
    const JsonData* list = data.GetValue(name);
    if (!list || list->Count() != count) return {};
    std::vector<float> numbers;
    for (const JsonData& element : list->Elements()) {
        numbers.push_back(static_cast<float>(element.AsDouble()));
        if (!std::isfinite(numbers.back()))
            GltfReader::ThrowError("it contains a number that is infinite or NaN");
    }
    return numbers;
}

/// Reads a file into a ModelData. Leaves out nodes, meshes and materials that the file's scene doesn't use.
class ModelReader {
public:
    explicit ModelReader(std::string_view bytes) : m_reader(bytes) {}

    std::shared_ptr<const ModelData> Read() {
        const JsonData& root = m_reader.Root();
        m_places.resize(GltfReader::List(root, "nodes").size(), -1);
        m_data->meshes.resize(GltfReader::List(root, "meshes").size());
        m_data->skins.resize(GltfReader::List(root, "skins").size());
        m_data->materials.resize(GltfReader::List(root, "materials").size());
        const int scene = std::max(GltfReader::Index(root, "scene"), 0);
        AddNodes(GltfReader::List(m_reader.At("scenes", scene), "nodes"), -1, 0);
        for (const ModelData::Node& node : m_data->nodes) {
            if (node.mesh != -1) ReadMesh(node.mesh);
            if (node.skin != -1) ReadSkin(node.skin);
            if (node.mesh != -1 && node.skin != -1) SetBindPoses(node);
        }
        for (const JsonData& clip : GltfReader::List(root, "animations"))
            m_data->clips.push_back(ReadClip(clip));
        return m_data;
    }

private:
    void AddNodes(const std::vector<JsonData>& list, int parent, int depth) {
        if (depth > DeepestNode) GltfReader::ThrowError("its nodes are nested too deeply");
        for (const JsonData& entry : list) {
            const JsonData& source = m_reader.At("nodes", entry.AsInt());
            int& place = m_places[static_cast<size_t>(entry.AsInt())];
            if (place != -1) GltfReader::ThrowError("a node has two parents");
            place = static_cast<int>(m_data->nodes.size());
            ModelData::Node node{source.GetValue("name", ""), parent};
            if (const auto v = Numbers(source, "translation", 3); !v.empty())
                node.position = GltfReader::ConvertPosition(v.data());
            if (const auto q = Numbers(source, "rotation", 4); !q.empty())
                node.rotation = GltfReader::ConvertRotation(q.data());
            if (const auto v = Numbers(source, "scale", 3); !v.empty()) node.size = {v[0], v[1], v[2]};
            node.mesh = GltfReader::Index(source, "mesh");
            node.skin = GltfReader::Index(source, "skin");
            m_data->nodes.push_back(std::move(node));
            AddNodes(GltfReader::List(source, "children"), place, depth + 1);
        }
    }

    // --- Meshes

    /// Reads a mesh. Its sub-meshes share one vertex list, in which the vertices of each sub-mesh follow
    /// those of the previous one.
    void ReadMesh(int index) {
        const JsonData& source = m_reader.At("meshes", index);
        ModelData::MeshData& meshData = m_data->meshes[static_cast<size_t>(index)];
        if (meshData.mesh) return;
        meshData.mesh = Asset<Mesh>::Make(source.GetValue("name", ""));
        Mesh& mesh = *meshData.mesh;
        std::vector<Vector3> vertices, normals;
        std::vector<Vector2> coordinates;
        std::vector<Colour> colours;
        std::vector<BoneInfluence> influences;
        std::vector<std::vector<uint32_t>> triangles;
        std::vector<size_t> ends;
        for (const JsonData& section : GltfReader::List(source, "primitives")) {
            const JsonData& attributes = section.At("attributes");
            const size_t first = vertices.size();
            Append(vertices, m_reader.Positions(attributes.At("POSITION").AsInt()));
            const size_t count = vertices.size();
            // If only some sub-meshes have an attribute, fill up its list with `value` for the others: the
            // list must have one entry for each vertex.
            const auto fill = [&](auto& list, const char* name, auto value, auto read) {
                if (attributes.Has(name)) {
                    list.resize(first, value);
                    Append(list, read(attributes.At(name).AsInt()));
                }
                if (!list.empty()) list.resize(count, value);
            };
            fill(normals, "NORMAL", Vector3::Up(), [&](int list) { return m_reader.Positions(list); });
            fill(coordinates, "TEXCOORD_0", Vector2{}, [&](int list) { return Coordinates(list); });
            fill(colours, "COLOR_0", Colour::White(), [&](int list) { return Colours(list); });
            fill(influences, "JOINTS_0", BoneInfluence{},
                 [&](int list) { return Influences(list, attributes.At("WEIGHTS_0").AsInt()); });
            triangles.push_back(Triangles(section, first, count));
            ends.push_back(count);
            meshData.materials.push_back(GltfReader::Index(section, "material"));
            if (meshData.materials.back() != -1) ReadMaterial(meshData.materials.back());
        }
        m_reader.CountTowardsLimit(ends.size() * vertices.size());
        mesh.SetVertices(vertices);
        if (!normals.empty()) mesh.SetNormals(normals);
        if (!coordinates.empty()) mesh.SetUv(coordinates);
        if (!colours.empty()) mesh.SetColours(colours);
        if (!influences.empty()) mesh.SetBoneInfluences(influences);
        for (size_t i = 0; i < triangles.size(); ++i) mesh.SetTriangles(triangles[i], i);
        if (normals.empty()) mesh.RecalculateNormals();
        mesh.MakeCoarserLevels();
        AddBlendShapes(source, ends, mesh);
    }

    std::vector<Vector2> Coordinates(int accessor) const {
        const std::vector<float> numbers = m_reader.Numbers(accessor, 2);
        std::vector<Vector2> coordinates(numbers.size() / 2);
        for (size_t i = 0; i < coordinates.size(); ++i)
            coordinates[i] = {numbers[i * 2], 1 - numbers[i * 2 + 1]};
        return coordinates;
    }
    std::vector<Colour> Colours(int accessor) const {
        const size_t parts = m_reader.At("accessors", accessor).GetValue("type", "") == "VEC3" ? 3 : 4;
        const std::vector<float> numbers = m_reader.Numbers(accessor, static_cast<int>(parts));
        std::vector<Colour> colours(numbers.size() / parts);
        for (size_t i = 0; i < colours.size(); ++i) {
            const float* n = &numbers[i * parts];
            colours[i] = {n[0], n[1], n[2], parts == 4 ? n[3] : 1};
        }
        return colours;
    }
    std::vector<BoneInfluence> Influences(int boneList, int weightList) const {
        const std::vector<float> bones = m_reader.Numbers(boneList, 4);
        const std::vector<float> weights = m_reader.Numbers(weightList, 4);
        if (bones.size() != weights.size())
            GltfReader::ThrowError("the numbers of joints and weights differ");
        std::vector<BoneInfluence> influences(bones.size() / 4);
        for (size_t i = 0; i < bones.size(); ++i) {
            // Skip bones without weight: their numbers don't have to be valid.
            if (weights[i] <= 0) continue;
            if (bones[i] < 0 || bones[i] > 65535) ThrowMissingBone();
            influences[i / 4].bones[i % 4] = static_cast<uint16_t>(bones[i]);
            influences[i / 4].weights[i % 4] = weights[i];
        }
        return influences;
    }
    std::vector<uint32_t> Triangles(const JsonData& section, size_t first, size_t count) const {
        constexpr int32_t OfTriangles = 4;
        if (section.GetValue("mode", OfTriangles) != OfTriangles)
            GltfReader::ThrowError("a mesh isn't made of triangles");
        std::vector<uint32_t> indices;
        if (const int accessor = GltfReader::Index(section, "indices"); accessor != -1) {
            indices = m_reader.Indices(accessor);
        } else {
            for (size_t i = first; i < count; ++i) indices.push_back(static_cast<uint32_t>(i - first));
        }
        indices.resize(indices.size() / 3 * 3);
        for (uint32_t& index : indices) {
            if (index >= count - first)
                GltfReader::ThrowError("a triangle refers to a vertex that doesn't exist");
            index += static_cast<uint32_t>(first);
        }
        for (size_t i = 0; i < indices.size(); i += 3) std::swap(indices[i + 1], indices[i + 2]);
        return indices;
    }

    /// Adds the mesh's blend shapes. `ends`: for each sub-mesh, the index after its last vertex.
    void AddBlendShapes(const JsonData& source, const std::vector<size_t>& ends, Mesh& mesh) const {
        const std::vector<JsonData>& sections = GltfReader::List(source, "primitives");
        size_t count = 0;
        for (const JsonData& section : sections)
            count = std::max(count, GltfReader::List(section, "targets").size());
        m_reader.CountTowardsLimit(count * mesh.VertexCount());
        const JsonData* extras = source.GetValue("extras");
        const std::vector<JsonData>& names =
            GltfReader::List(extras && extras->IsObject() ? *extras : source, "targetNames");
        for (size_t shape = 0; shape < count; ++shape) {
            std::vector<Vector3> moves, normalMoves;
            for (size_t i = 0; i < ends.size(); ++i) {
                const std::vector<JsonData>& targets = GltfReader::List(sections[i], "targets");
                const auto add = [&](const char* name, std::vector<Vector3>& list) {
                    const int accessor =
                        shape < targets.size() ? GltfReader::Index(targets[shape], name) : -1;
                    if (accessor != -1) Append(list, m_reader.Positions(accessor));
                    if (list.size() > ends[i])
                        GltfReader::ThrowError("a blend shape has more vertices than its mesh");
                    list.resize(ends[i]);
                };
                add("POSITION", moves);
                add("NORMAL", normalMoves);
            }
            mesh.AddBlendShape(shape < names.size() ? names[shape].ToString() : "", moves, normalMoves);
        }
    }

    // --- Bones

    void ReadSkin(int index) {
        const JsonData& source = m_reader.At("skins", index);
        ModelData::Skin& skin = m_data->skins[static_cast<size_t>(index)];
        if (!skin.bones.empty()) return;
        for (const JsonData& joint : GltfReader::List(source, "joints"))
            skin.bones.push_back(NodeIndex(joint.AsInt()));
        if (skin.bones.empty()) GltfReader::ThrowError("a skin has no joints");
        const int root = GltfReader::Index(source, "skeleton");
        skin.root = root == -1 ? skin.bones.front() : NodeIndex(root);
    }
    int NodeIndex(int node) const {
        m_reader.At("nodes", node);
        const int place = m_places[static_cast<size_t>(node)];
        if (place == -1) GltfReader::ThrowError("a joint isn't part of the scene");
        return place;
    }
    [[noreturn]] static void ThrowMissingBone() {
        GltfReader::ThrowError("a vertex refers to a joint that doesn't exist");
    }

    /// Sets the mesh's bind poses from the node's skin. Refuses the file if a vertex follows a bone that
    /// doesn't exist.
    void SetBindPoses(const ModelData::Node& node) {
        const size_t bones = m_data->skins[static_cast<size_t>(node.skin)].bones.size();
        Mesh& mesh = *m_data->meshes[static_cast<size_t>(node.mesh)].mesh;
        m_reader.CountTowardsLimit(bones + mesh.VertexCount());
        for (const BoneInfluence& influence : mesh.BoneInfluences()) {
            if (*std::ranges::max_element(influence.bones) >= bones) ThrowMissingBone();
        }
        if (!mesh.bindPoses.empty()) return;
        mesh.bindPoses.resize(bones);
        const int poses = GltfReader::Index(m_reader.At("skins", node.skin), "inverseBindMatrices");
        if (poses == -1) return;
        const std::vector<float> numbers = m_reader.Numbers(poses, 16);
        if (numbers.size() < bones * 16) GltfReader::ThrowError("a joint has no inverse bind matrix");
        for (size_t i = 0; i < bones; ++i) {
            for (size_t k = 0; k < 16; ++k) {
                // Mirroring at x = 0 changes the sign of all elements that link x to another axis.
                const bool crosses = (k % 4 == 0) != (k / 4 == 0);
                mesh.bindPoses[i].m[k] = numbers[i * 16 + k] * (crosses ? -1.0f : 1.0f);
            }
        }
    }

    // --- Materials

    void ReadMaterial(int index) {
        const JsonData& source = m_reader.At("materials", index);
        ModelData::MaterialData& material = m_data->materials[static_cast<size_t>(index)];
        material.name = source.GetValue("name", "");
        const JsonData* look = source.GetValue("pbrMetallicRoughness");
        if (!look) return;
        if (const auto c = Numbers(*look, "baseColorFactor", 4); !c.empty())
            material.colour = {c[0], c[1], c[2], c[3]};
        const JsonData* texture = look->GetValue("baseColorTexture");
        if (!texture || material.picture) return;
        const int image =
            GltfReader::Index(m_reader.At("textures", GltfReader::Index(*texture, "index")), "source");
        material.picture =
            Texture::Decode(m_reader.ImageBytes(image), m_reader.At("images", image).GetValue("name", ""));
    }

    // --- Clips

    Asset<AnimationClip> ReadClip(const JsonData& source) const {
        ClipData clip{.name = source.GetValue("name", "")};
        const std::vector<JsonData>& samplers = GltfReader::List(source, "samplers");
        for (const JsonData& channel : GltfReader::List(source, "channels")) {
            const auto number = static_cast<size_t>(GltfReader::Index(channel, "sampler"));
            const JsonData &sampler = samplers.at(number), &target = channel.At("target");
            if (sampler.GetValue("interpolation", "") == "CUBICSPLINE")
                GltfReader::ThrowError("animations with cubic splines aren't supported");
            const int node = GltfReader::Index(target, "node"), output = GltfReader::Index(sampler, "output");
            ClipData::Track track{.node = m_reader.At("nodes", node).GetValue("name", "")};
            if (track.node.empty()) continue;  // an empty name would mean the animator's own object
            track.times = m_reader.Numbers(GltfReader::Index(sampler, "input"), 1);
            const std::string path = target.GetValue("path", "");
            if (path == "translation")
                SetKeyframes(track, "position", m_reader.Positions(output));
            else if (path == "rotation")
                SetKeyframes(track, "rotation", m_reader.Rotations(output));
            else if (path == "scale")
                SetKeyframes(track, "scale", m_reader.Numbers(output, 3));
            else
                continue;
            clip.tracks.push_back(std::move(track));
        }
        Asset<AnimationClip> made = Asset<AnimationClip>::Make(std::move(clip));
        made->loops = made->EndsAsItBegins();
        return made;
    }
    template <typename T>
    static void SetKeyframes(ClipData::Track& track, const char* value, const std::vector<T>& moments) {
        track.value = value;
        const auto* numbers = reinterpret_cast<const float*>(moments.data());
        track.numbers.assign(numbers, numbers + moments.size() * (sizeof(T) / sizeof(float)));
    }

    const GltfReader m_reader;
    const std::shared_ptr<ModelData> m_data = std::make_shared<ModelData>();
    /// For each node of the file, its index in ModelData::nodes, or -1 if it isn't part of the scene.
    std::vector<int> m_places;
};

}  // namespace

std::shared_ptr<const ModelData> Read(std::string_view bytes) {
    try {
        return ModelReader(bytes).Read();
    } catch (const JsonError& error) {
        GltfReader::ThrowError(error.what());
    } catch (const std::out_of_range&) {
        GltfReader::ThrowError("it refers to an element that doesn't exist");
    }
}

}  // namespace engine::model
