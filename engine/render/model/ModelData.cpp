#include "engine/render/model/ModelData.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "engine/render/model/GltfReader.h"
#include "engine/render/model/Model.h"

namespace engine::model {

namespace {

/// How deeply nodes may be nested.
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

/// The values of one attribute, such as the normals, for all vertices of a mesh. The list stays empty if no
/// sub-mesh has the attribute. Otherwise, it must have an entry for each vertex: `missing` for the vertices
/// of the other sub-meshes.
template <typename T>
struct AttributeList {
    std::vector<T> values;
    T missing{};

    /// Appends the values of a sub-mesh whose first vertex has the index `first`.
    void AppendAt(size_t first, const std::vector<T>& more) {
        values.resize(first, missing);
        Append(values, more);
    }
    /// Sets the number of vertices.
    void FillUp(size_t count) {
        if (!values.empty()) values.resize(count, missing);
    }
};

/// The vertices of all sub-meshes of a mesh, one sub-mesh after the other.
struct VertexLists {
    std::vector<Vector3> positions;
    AttributeList<Vector3> normals{{}, Vector3::Up()};
    AttributeList<Vector2> coordinates;
    AttributeList<Colour> colours{{}, Colour::White()};
    AttributeList<BoneInfluence> influences;
};

/// Reads a file into a ModelData. Leaves out nodes, meshes and materials that the file's scene doesn't use.
class ModelReader {
public:
    explicit ModelReader(std::string_view bytes) : m_reader(bytes) {}

    /// Reads the nodes of the file's scene with everything that they use, and all animations.
    std::shared_ptr<const ModelData> Read() {
        const JsonData& root = m_reader.Root();
        // Meshes, skins and materials keep their index in the file; unused ones stay empty. Nodes get new
        // indices, which AddNodes() stores in `m_nodeIndices`.
        m_nodeIndices.resize(GltfReader::List(root, "nodes").size(), -1);
        m_data->meshes.resize(GltfReader::List(root, "meshes").size());
        m_data->skins.resize(GltfReader::List(root, "skins").size());
        m_data->materials.resize(GltfReader::List(root, "materials").size());

        // A file that names no scene means its first one.
        const int scene = std::max(GltfReader::Index(root, "scene"), 0);
        AddNodes(GltfReader::List(m_reader.At("scenes", scene), "nodes"), /*parent=*/-1, /*depth=*/0);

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
    // --- Nodes

    /// Adds nodes, with everything below them. `list`: their indices in the file. `parent`: index in
    /// ModelData::nodes, or -1 for none.
    void AddNodes(const std::vector<JsonData>& list, int parent, int depth) {
        if (depth > DeepestNode) GltfReader::ThrowError("its nodes are nested too deeply");
        for (const JsonData& entry : list) {
            const int fileIndex = entry.AsInt();
            const JsonData& source = m_reader.At("nodes", fileIndex);
            int& index = m_nodeIndices[static_cast<size_t>(fileIndex)];
            const bool isAlreadyAdded = index != -1;
            if (isAlreadyAdded) GltfReader::ThrowError("a node has two parents");
            index = static_cast<int>(m_data->nodes.size());
            m_data->nodes.push_back(ReadNode(source, parent));
            AddNodes(GltfReader::List(source, "children"), index, depth + 1);
        }
    }

    /// Reads a node's name, pose, mesh and skin. Values that the file leaves out keep their defaults.
    static ModelData::Node ReadNode(const JsonData& source, int parent) {
        ModelData::Node node{source.GetValue("name", ""), parent};
        const std::vector<float> position = Numbers(source, "translation", 3);
        const std::vector<float> rotation = Numbers(source, "rotation", 4);
        const std::vector<float> scale = Numbers(source, "scale", 3);
        if (!position.empty()) node.position = GltfReader::ConvertPosition(position.data());
        if (!rotation.empty()) node.rotation = GltfReader::ConvertRotation(rotation.data());
        if (!scale.empty()) node.size = {scale[0], scale[1], scale[2]};
        node.mesh = GltfReader::Index(source, "mesh");
        node.skin = GltfReader::Index(source, "skin");
        return node;
    }

    // --- Meshes

    /// Reads a mesh. Its sub-meshes ("primitives" in the file) share one vertex list, in which the vertices
    /// of each sub-mesh follow those of the previous one.
    void ReadMesh(int index) {
        const JsonData& source = m_reader.At("meshes", index);
        ModelData::MeshData& meshData = m_data->meshes[static_cast<size_t>(index)];
        // Several nodes can have the same mesh, which is read only once.
        if (meshData.mesh) return;
        meshData.mesh = Asset<Mesh>::Make(source.GetValue("name", ""));

        VertexLists vertices;
        std::vector<std::vector<uint32_t>> triangles;
        // For each sub-mesh, the index after its last vertex.
        std::vector<size_t> ends;
        for (const JsonData& primitive : GltfReader::List(source, "primitives")) {
            const size_t first = vertices.positions.size();
            AppendVertices(vertices, primitive.At("attributes"));
            const size_t end = vertices.positions.size();
            triangles.push_back(Triangles(primitive, first, end));
            ends.push_back(end);

            const int material = GltfReader::Index(primitive, "material");
            meshData.materials.push_back(material);
            if (material != -1) ReadMaterial(material);
        }
        // SetTriangles() goes through all vertices for each sub-mesh, which takes long if there are many.
        m_reader.CountTowardsSizeLimit(ends.size() * vertices.positions.size());

        Mesh& mesh = *meshData.mesh;
        SetVertices(mesh, vertices);
        for (size_t i = 0; i < triangles.size(); ++i) mesh.SetTriangles(triangles[i], i);
        if (vertices.normals.values.empty()) mesh.RecalculateNormals();
        mesh.MakeCoarserLevels();  // to draw fewer triangles at a distance
        AddBlendShapes(source, ends, mesh);
    }

    /// Appends the vertices of one sub-mesh. `attributes`: for each vertex attribute that it has, the index
    /// of the accessor with the values.
    void AppendVertices(VertexLists& vertices, const JsonData& attributes) const {
        const auto accessorOf = [&](const char* attribute) { return attributes.At(attribute).AsInt(); };
        const size_t first = vertices.positions.size();
        Append(vertices.positions, m_reader.Positions(accessorOf("POSITION")));
        const size_t end = vertices.positions.size();

        if (attributes.Has("NORMAL"))
            vertices.normals.AppendAt(first, m_reader.Positions(accessorOf("NORMAL")));
        if (attributes.Has("TEXCOORD_0"))
            vertices.coordinates.AppendAt(first, Coordinates(accessorOf("TEXCOORD_0")));
        if (attributes.Has("COLOR_0")) vertices.colours.AppendAt(first, Colours(accessorOf("COLOR_0")));
        if (attributes.Has("JOINTS_0")) {
            const int bones = accessorOf("JOINTS_0");
            const int weights = accessorOf("WEIGHTS_0");
            vertices.influences.AppendAt(first, Influences(bones, weights));
        }

        // Other sub-meshes may have attributes that this one lacks. Its vertices get default values then.
        vertices.normals.FillUp(end);
        vertices.coordinates.FillUp(end);
        vertices.colours.FillUp(end);
        vertices.influences.FillUp(end);
    }

    /// Sets the positions, and the attributes that the file has.
    static void SetVertices(Mesh& mesh, const VertexLists& vertices) {
        mesh.SetVertices(vertices.positions);
        if (!vertices.normals.values.empty()) mesh.SetNormals(vertices.normals.values);
        if (!vertices.coordinates.values.empty()) mesh.SetUv(vertices.coordinates.values);
        if (!vertices.colours.values.empty()) mesh.SetColours(vertices.colours.values);
        if (!vertices.influences.values.empty()) mesh.SetBoneInfluences(vertices.influences.values);
    }

    std::vector<Vector2> Coordinates(int accessor) const {
        const std::vector<float> numbers = m_reader.Numbers(accessor, 2);
        std::vector<Vector2> coordinates(numbers.size() / 2);
        // The file counts texture rows from the top, the engine from the bottom.
        for (size_t i = 0; i < coordinates.size(); ++i)
            coordinates[i] = {numbers[i * 2], 1 - numbers[i * 2 + 1]};
        return coordinates;
    }
    std::vector<Colour> Colours(int accessor) const {
        const bool hasAlpha = m_reader.At("accessors", accessor).GetValue("type", "") != "VEC3";
        const size_t channels = hasAlpha ? 4 : 3;
        const std::vector<float> numbers = m_reader.Numbers(accessor, static_cast<int>(channels));
        std::vector<Colour> colours(numbers.size() / channels);
        for (size_t i = 0; i < colours.size(); ++i) {
            const float* colour = &numbers[i * channels];
            colours[i] = {colour[0], colour[1], colour[2], hasAlpha ? colour[3] : 1};
        }
        return colours;
    }
    /// Reads which bones move each vertex, and how much. Both lists have four numbers for each vertex.
    std::vector<BoneInfluence> Influences(int boneList, int weightList) const {
        const std::vector<float> bones = m_reader.Numbers(boneList, 4);
        const std::vector<float> weights = m_reader.Numbers(weightList, 4);
        if (bones.size() != weights.size())
            GltfReader::ThrowError("the numbers of joints and weights differ");

        std::vector<BoneInfluence> influences(bones.size() / 4);
        for (size_t i = 0; i < bones.size(); ++i) {
            // Skip bones without weight: their numbers don't have to be valid.
            if (weights[i] <= 0) continue;
            if (bones[i] < 0 || bones[i] > UINT16_MAX) ThrowMissingBone();
            influences[i / 4].bones[i % 4] = static_cast<uint16_t>(bones[i]);
            influences[i / 4].weights[i % 4] = weights[i];
        }
        return influences;
    }
    /// Reads the triangles of a sub-mesh, as indices into the vertices of the whole mesh. `first`, `end`:
    /// index of the sub-mesh's first vertex, and the index after its last one.
    std::vector<uint32_t> Triangles(const JsonData& primitive, size_t first, size_t end) const {
        constexpr int32_t TriangleMode = 4;
        if (primitive.GetValue("mode", TriangleMode) != TriangleMode)
            GltfReader::ThrowError("a mesh isn't made of triangles");

        const size_t vertexCount = end - first;
        std::vector<uint32_t> indices;
        const int accessor = GltfReader::Index(primitive, "indices");
        if (accessor != -1) {
            indices = m_reader.Indices(accessor);
        } else {
            // Without indices, each three vertices are a triangle.
            for (size_t i = 0; i < vertexCount; ++i) indices.push_back(static_cast<uint32_t>(i));
        }
        // Leave out an incomplete triangle at the end.
        indices.resize(indices.size() / 3 * 3);

        for (uint32_t& index : indices) {
            if (index >= vertexCount)
                GltfReader::ThrowError("a triangle refers to a vertex that doesn't exist");
            index += static_cast<uint32_t>(first);
        }
        // The mesh is mirrored (see GltfReader), so the vertices need the opposite order.
        for (size_t i = 0; i < indices.size(); i += 3) std::swap(indices[i + 1], indices[i + 2]);
        return indices;
    }

    /// Adds the mesh's blend shapes ("targets" in the file). `ends`: for each sub-mesh, the index after its
    /// last vertex.
    void AddBlendShapes(const JsonData& source, const std::vector<size_t>& ends, Mesh& mesh) const {
        const std::vector<JsonData>& primitives = GltfReader::List(source, "primitives");
        size_t shapeCount = 0;
        for (const JsonData& primitive : primitives)
            shapeCount = std::max(shapeCount, GltfReader::List(primitive, "targets").size());
        m_reader.CountTowardsSizeLimit(shapeCount * mesh.VertexCount());

        // The names are in the mesh's "extras", or directly in the mesh.
        const JsonData* extras = source.GetValue("extras");
        const bool hasExtras = extras && extras->IsObject();
        const std::vector<JsonData>& names = GltfReader::List(hasExtras ? *extras : source, "targetNames");

        for (size_t shape = 0; shape < shapeCount; ++shape) {
            std::vector<Vector3> moves, normalMoves;
            for (size_t i = 0; i < ends.size(); ++i) {
                // Not every sub-mesh has all shapes.
                const std::vector<JsonData>& targets = GltfReader::List(primitives[i], "targets");
                const JsonData* target = shape < targets.size() ? &targets[shape] : nullptr;
                AppendMoves(moves, target, "POSITION", ends[i]);
                AppendMoves(normalMoves, target, "NORMAL", ends[i]);
            }
            std::string name = shape < names.size() ? names[shape].ToString() : "";
            mesh.AddBlendShape(std::move(name), moves, normalMoves);
        }
    }
    /// Appends how a blend shape moves the positions or normals of one sub-mesh. `target`: the shape's data;
    /// null if the sub-mesh doesn't have the shape. Vertices up to `end` that the data doesn't mention stay
    /// where they are.
    void AppendMoves(std::vector<Vector3>& moves, const JsonData* target, const char* attribute,
                     size_t end) const {
        const int accessor = target ? GltfReader::Index(*target, attribute) : -1;
        if (accessor != -1) Append(moves, m_reader.Positions(accessor));
        if (moves.size() > end) GltfReader::ThrowError("a blend shape has more vertices than its mesh");
        moves.resize(end);
    }

    // --- Bones

    /// Reads the bones ("joints" in the file) that move a mesh.
    void ReadSkin(int index) {
        const JsonData& source = m_reader.At("skins", index);
        ModelData::Skin& skin = m_data->skins[static_cast<size_t>(index)];
        // Several nodes can have the same skin, which is read only once.
        if (!skin.bones.empty()) return;

        for (const JsonData& joint : GltfReader::List(source, "joints"))
            skin.bones.push_back(NodeIndex(joint.AsInt()));
        if (skin.bones.empty()) GltfReader::ThrowError("a skin has no joints");

        const int root = GltfReader::Index(source, "skeleton");
        skin.root = root == -1 ? skin.bones.front() : NodeIndex(root);
    }
    /// Converts a joint's index in the file to an index in ModelData::nodes.
    int NodeIndex(int joint) const {
        m_reader.At("nodes", joint);  // throws if there is no such node
        const int index = m_nodeIndices[static_cast<size_t>(joint)];
        if (index == -1) GltfReader::ThrowError("a joint isn't part of the scene");
        return index;
    }
    [[noreturn]] static void ThrowMissingBone() {
        GltfReader::ThrowError("a vertex refers to a joint that doesn't exist");
    }

    /// Sets the mesh's bind poses: for each bone of the node's skin, the matrix from the mesh's space to the
    /// bone's. Refuses the file if a vertex follows a bone that doesn't exist.
    void SetBindPoses(const ModelData::Node& node) {
        const size_t boneCount = m_data->skins[static_cast<size_t>(node.skin)].bones.size();
        Mesh& mesh = *m_data->meshes[static_cast<size_t>(node.mesh)].mesh;
        m_reader.CountTowardsSizeLimit(boneCount + mesh.VertexCount());
        for (const BoneInfluence& influence : mesh.BoneInfluences()) {
            const size_t highestBone = *std::ranges::max_element(influence.bones);
            if (highestBone >= boneCount) ThrowMissingBone();
        }

        // Another node with the same mesh may have set them already.
        if (!mesh.bindPoses.empty()) return;
        mesh.bindPoses.resize(boneCount);
        const int poses = GltfReader::Index(m_reader.At("skins", node.skin), "inverseBindMatrices");
        if (poses == -1) return;  // all matrices stay identities

        const std::vector<float> numbers = m_reader.Numbers(poses, 16);
        if (numbers.size() < boneCount * 16) GltfReader::ThrowError("a joint has no inverse bind matrix");
        for (size_t bone = 0; bone < boneCount; ++bone) {
            for (size_t k = 0; k < 16; ++k) {
                // The file stores matrices column by column. Mirroring at x = 0 (see GltfReader) changes the
                // sign of all elements that link x to another axis.
                const size_t row = k % 4, column = k / 4;
                const bool linksXToOther = (row == 0) != (column == 0);
                mesh.bindPoses[bone].m[k] = numbers[bone * 16 + k] * (linksXToOther ? -1.0f : 1.0f);
            }
        }
    }

    // --- Materials

    /// Reads a material's name, colour and picture.
    void ReadMaterial(int index) {
        const JsonData& source = m_reader.At("materials", index);
        ModelData::MaterialData& material = m_data->materials[static_cast<size_t>(index)];
        material.name = source.GetValue("name", "");
        const JsonData* look = source.GetValue("pbrMetallicRoughness");
        if (!look) return;

        const std::vector<float> colour = Numbers(*look, "baseColorFactor", 4);
        if (!colour.empty()) material.colour = {colour[0], colour[1], colour[2], colour[3]};

        // Several sub-meshes can have this material, but its picture takes long to decode, so do that once.
        const JsonData* texture = look->GetValue("baseColorTexture");
        if (!texture || material.picture) return;
        const JsonData& textureData = m_reader.At("textures", GltfReader::Index(*texture, "index"));
        const int image = GltfReader::Index(textureData, "source");
        material.picture =
            Texture::Decode(m_reader.ImageBytes(image), m_reader.At("images", image).GetValue("name", ""));
    }

    // --- Clips

    /// Reads an animation, which loops if it ends with the pose that it begins with. Leaves out tracks for
    /// nodes without a name, and for other values than position, rotation and scale.
    Asset<AnimationClip> ReadClip(const JsonData& source) const {
        ClipData clip{.name = source.GetValue("name", "")};
        const std::vector<JsonData>& samplers = GltfReader::List(source, "samplers");
        for (const JsonData& channel : GltfReader::List(source, "channels")) {
            // If there is no such sampler, at() throws an exception that model::Read() converts.
            const JsonData& sampler = samplers.at(static_cast<size_t>(GltfReader::Index(channel, "sampler")));
            const JsonData& target = channel.At("target");
            if (sampler.GetValue("interpolation", "") == "CUBICSPLINE")
                GltfReader::ThrowError("animations with cubic splines aren't supported");

            const JsonData& node = m_reader.At("nodes", GltfReader::Index(target, "node"));
            ClipData::Track track{.node = node.GetValue("name", "")};
            if (track.node.empty()) continue;  // an empty name would mean the animator's own object

            // A sampler's input are the times of its keyframes, the output their values.
            track.times = m_reader.Numbers(GltfReader::Index(sampler, "input"), 1);
            const int output = GltfReader::Index(sampler, "output");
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
        Asset<AnimationClip> result = Asset<AnimationClip>::Make(std::move(clip));
        result->loops = result->EndsAsItBegins();
        return result;
    }
    /// Sets which value the track changes, and its keyframes. `T` is float, or consists only of floats.
    template <typename T>
    static void SetKeyframes(ClipData::Track& track, const char* value, const std::vector<T>& keyframes) {
        track.value = value;
        const auto* numbers = reinterpret_cast<const float*>(keyframes.data());
        track.numbers.assign(numbers, numbers + keyframes.size() * (sizeof(T) / sizeof(float)));
    }

    const GltfReader m_reader;
    const std::shared_ptr<ModelData> m_data = std::make_shared<ModelData>();
    /// For each node of the file, its index in ModelData::nodes, or -1 if it isn't part of the scene.
    std::vector<int> m_nodeIndices;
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
