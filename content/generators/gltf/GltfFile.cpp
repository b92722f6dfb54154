#include "content/generators/gltf/GltfFile.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

/// glTF's numbers for the types of components.
constexpr int Float = 5126, UnsignedShort = 5123, UnsignedInt = 5125;

/// Returns the coordinates of all vectors in a row, in glTF's coordinate system, whose x axis has the
/// opposite direction.
std::vector<float> PackMirrored(const std::vector<Vector3>& list) {
    std::vector<float> numbers;
    for (const Vector3& v : list) numbers.insert(numbers.end(), {-v.x, v.y, v.z});
    return numbers;
}

/// Converts a channel of an sRGB colour to linear light.
float ToLinear(float srgb) {
    return srgb <= 0.04045f ? srgb / 12.92f : std::pow((srgb + 0.055f) / 1.055f, 2.4f);
}

/// Converts the colours to linear light, as glTF requires, with 16 bits for each channel.
std::vector<uint16_t> PackColours(const std::vector<Colour>& colours) {
    constexpr int One = 65535;
    std::vector<uint16_t> result;
    const auto add = [&](float value) {
        result.push_back(static_cast<uint16_t>(std::lround(engine::Clamp01(value) * One)));
    };
    for (const Colour& colour : colours) {
        add(ToLinear(colour.r));
        add(ToLinear(colour.g));
        add(ToLinear(colour.b));
        add(colour.a);
    }
    return result;
}

/// Converts the weights to 16 bits. Adds the rounding errors to each vertex's largest weight, so that the sum
/// stays exact.
std::vector<uint16_t> PackWeights(const std::vector<BoneWeights>& list) {
    constexpr int One = 65535;
    std::vector<uint16_t> result;
    for (const BoneWeights& bound : list) {
        int missing = One;
        for (const float weight : bound.weights) {
            result.push_back(static_cast<uint16_t>(std::lround(engine::Clamp01(weight) * One)));
            missing -= result.back();
        }
        const auto largest = std::max_element(result.end() - 4, result.end());  // of this vertex's four
        *largest = static_cast<uint16_t>(*largest + missing);
    }
    return result;
}

/// Returns how many numbers an element of a glTF type has.
int ComponentCount(std::string_view type) {
    if (type == "SCALAR") return 1;
    if (type == "MAT4") return 16;
    return type.back() - '0';  // "VEC2", "VEC3" or "VEC4"
}

JsonData ToJsonArray(std::initializer_list<float> numbers) {
    JsonData list = JsonData::Array();
    for (const float number : numbers) list.Add(number);
    return list;
}

/// Appends a 32-bit number, the lowest byte first.
void AddWord(std::string& bytes, uint32_t word) {
    for (int i = 0; i < 4; ++i) bytes.push_back(static_cast<char>(word >> (8 * i) & 0xff));
}

/// Adds a movement to an animation clip: the accessor `output` has the values of the node's property `path`
/// ("translation" or "rotation") at the times in the accessor `input`.
void AddChannel(JsonData& clip, int node, const char* path, int input, int output) {
    JsonData sampler;
    sampler["input"] = input;
    sampler["interpolation"] = "LINEAR";
    sampler["output"] = output;

    JsonData channel;
    channel["sampler"] = static_cast<int64_t>(clip["samplers"].Count());
    channel["target"]["node"] = node;
    channel["target"]["path"] = path;

    clip["samplers"].Add(std::move(sampler));
    clip["channels"].Add(std::move(channel));
}

}  // namespace

GltfFile::GltfFile() {
    m_json["asset"]["version"] = "2.0";
    m_json["asset"]["generator"] = "Ostrel content";
    m_json["scene"] = 0;
    m_json["scenes"].Add(JsonData::Object());  // AddNode() adds the root nodes to it
}

// Stores a list of numbers and returns the index of its accessor, by which the JSON refers to it.
// `components`: how many numbers each element has. `normalised`: whether integers stand for the numbers from
// 0 to 1.
template <typename T>
int GltfFile::AddAccessor(const std::vector<T>& data, int components, int componentType, const char* type,
                          bool normalised) {
    // If the same list has been stored before, use its accessor again.
    const std::string_view bytes(reinterpret_cast<const char*>(data.data()), data.size() * sizeof(T));
    const std::string key = type + std::to_string(componentType) + ":" + std::string(bytes);
    const auto [entry, isNew] = m_accessors.try_emplace(key, 0);  // the index replaces the 0 below
    if (!isNew) return entry->second;

    m_bytes.resize((m_bytes.size() + 3) / 4 * 4);  // each list begins at a multiple of 4 bytes
    JsonData view;
    view["buffer"] = 0;
    view["byteOffset"] = static_cast<int64_t>(m_bytes.size());
    view["byteLength"] = static_cast<int64_t>(bytes.size());
    m_json["bufferViews"].Add(std::move(view));
    m_bytes.append(bytes);

    JsonData accessor;
    accessor["bufferView"] = static_cast<int64_t>(m_json["bufferViews"].Count() - 1);
    accessor["componentType"] = componentType;
    accessor["count"] = static_cast<int64_t>(data.size() / components);
    accessor["type"] = type;
    if (normalised) accessor["normalized"] = true;
    m_json["accessors"].Add(std::move(accessor));
    entry->second = static_cast<int>(m_json["accessors"].Count()) - 1;
    return entry->second;
}

// Stores a list of numbers and returns the index of its accessor. `limits`: whether to add the smallest and
// largest values, which glTF requires for some lists.
int GltfFile::AddFloatAccessor(const std::vector<float>& numbers, const char* type, bool limits) {
    const int components = ComponentCount(type);
    const int accessor = AddAccessor(numbers, components, Float, type, /*normalised=*/false);
    if (!limits) return accessor;

    // Find the smallest and the largest value of each component.
    JsonData low = JsonData::Array(), high = JsonData::Array();
    for (int i = 0; i < components; ++i) {
        float least = std::numeric_limits<float>::max(), most = std::numeric_limits<float>::lowest();
        for (size_t k = i; k < numbers.size(); k += components) {
            least = std::min(least, numbers[k]);
            most = std::max(most, numbers[k]);
        }
        low.Add(least);
        high.Add(most);
    }
    JsonData& entry = m_json["accessors"][static_cast<size_t>(accessor)];
    entry["min"] = std::move(low);
    entry["max"] = std::move(high);
    return accessor;
}

// Returns the index of a material, and adds the material if it's new. The file contains only its name, by
// which the engine finds it.
int GltfFile::MaterialIndex(const std::string& name) {
    const auto [entry, isNew] = m_materials.try_emplace(name, static_cast<int>(m_materials.size()));
    if (isNew) {
        JsonData material;
        material["name"] = name;
        m_json["materials"].Add(std::move(material));
    }
    return entry->second;
}

// Returns the JSON for the vertices of a mesh: the accessors of their data.
JsonData GltfFile::MakeAttributes(const Surface& surface) {
    JsonData attributes;
    attributes["POSITION"] = AddFloatAccessor(PackMirrored(surface.positions), "VEC3", /*limits=*/true);
    attributes["NORMAL"] = AddFloatAccessor(PackMirrored(surface.normals), "VEC3");
    if (!surface.coordinates.empty()) {
        // glTF counts the rows of textures from the top.
        std::vector<float> coordinates;
        for (const Vector2& uv : surface.coordinates) coordinates.insert(coordinates.end(), {uv.x, 1 - uv.y});
        attributes["TEXCOORD_0"] = AddFloatAccessor(coordinates, "VEC2");
    }
    if (!surface.colours.empty()) {
        attributes["COLOR_0"] = AddAccessor(PackColours(surface.colours), /*components=*/4, UnsignedShort,
                                            "VEC4", /*normalised=*/true);
    }
    if (!surface.weights.empty()) {
        std::vector<uint16_t> bones;
        for (const BoneWeights& bound : surface.weights)
            bones.insert(bones.end(), bound.bones.begin(), bound.bones.end());
        attributes["JOINTS_0"] =
            AddAccessor(bones, /*components=*/4, UnsignedShort, "VEC4", /*normalised=*/false);
        attributes["WEIGHTS_0"] = AddAccessor(PackWeights(surface.weights), /*components=*/4, UnsignedShort,
                                              "VEC4", /*normalised=*/true);
    }
    return attributes;
}

int GltfFile::AddTriangles(const Surface& surface) {
    // In glTF, triangles have the opposite winding order.
    std::vector<uint32_t> triangles = surface.triangles;
    for (size_t t = 0; t < triangles.size(); t += 3) std::swap(triangles[t + 1], triangles[t + 2]);

    const bool isSmall = surface.VertexCount() < 65535;  // glTF doesn't allow the index 65535 here
    if (!isSmall)
        return AddAccessor(triangles, /*components=*/1, UnsignedInt, "SCALAR", /*normalised=*/false);
    const std::vector<uint16_t> shortIndices(triangles.begin(), triangles.end());
    return AddAccessor(shortIndices, /*components=*/1, UnsignedShort, "SCALAR", /*normalised=*/false);
}

JsonData GltfFile::MakeBlendShape(const std::vector<Vector3>& positionOffsets,
                                  const std::vector<Vector3>& normalOffsets) {
    JsonData target;
    target["POSITION"] = AddFloatAccessor(PackMirrored(positionOffsets), "VEC3", /*limits=*/true);
    target["NORMAL"] = AddFloatAccessor(PackMirrored(normalOffsets), "VEC3");
    return target;
}

// Returns the JSON for a part of a mesh, which glTF calls a primitive.
JsonData GltfFile::MakePrimitive(const MeshPart& part) {
    JsonData primitive;
    primitive["attributes"] = MakeAttributes(part.surface);
    primitive["indices"] = AddTriangles(part.surface);
    primitive["material"] = MaterialIndex(part.material);
    for (size_t shape = 0; shape < part.positionOffsets.size(); ++shape)
        primitive["targets"].Add(MakeBlendShape(part.positionOffsets[shape], part.normalOffsets[shape]));
    return primitive;
}

int GltfFile::AddMesh(const std::string& name, const std::vector<MeshPart>& parts,
                      const std::vector<std::string>& shapeNames) {
    JsonData mesh;
    mesh["name"] = name;
    for (const MeshPart& part : parts) mesh["primitives"].Add(MakePrimitive(part));
    // glTF has no property for the names of blend shapes. It's usual to put them here.
    for (const std::string& shape : shapeNames) mesh["extras"]["targetNames"].Add(shape);
    m_json["meshes"].Add(std::move(mesh));
    return static_cast<int>(m_json["meshes"].Count()) - 1;
}

int GltfFile::AddNode(const std::string& name, int parent, Vector3 position, int mesh, int skin) {
    const int node = static_cast<int>(m_json["nodes"].Count());
    JsonData entry;
    entry["name"] = name;
    // The x axis of glTF has the opposite direction.
    if (position.SquaredLength() > 0)
        entry["translation"] = ToJsonArray({-position.x, position.y, position.z});
    if (mesh >= 0) entry["mesh"] = mesh;
    if (skin >= 0) entry["skin"] = skin;
    m_json["nodes"].Add(std::move(entry));
    if (parent >= 0)
        m_json["nodes"][static_cast<size_t>(parent)]["children"].Add(node);
    else
        m_json["scenes"][0]["nodes"].Add(node);
    return node;
}

int GltfFile::AddSkin(const std::vector<int>& bones, const std::vector<Vector3>& positions, int root) {
    // A bone's matrix moves points of the meshes into the bone's space: it subtracts the bone's position. The
    // numbers below are the matrix's columns, one after the other. Only x keeps its sign in the last column,
    // because the x axis of glTF has the opposite direction.
    JsonData skin;
    std::vector<float> inverses;
    for (size_t i = 0; i < bones.size(); ++i) {
        skin["joints"].Add(bones[i]);
        inverses.insert(inverses.end(), {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, positions[i].x, -positions[i].y,
                                         -positions[i].z, 1});
    }

    skin["skeleton"] = root;
    skin["inverseBindMatrices"] = AddFloatAccessor(inverses, "MAT4");
    m_json["skins"].Add(std::move(skin));
    return static_cast<int>(m_json["skins"].Count()) - 1;
}

void GltfFile::AddClip(const std::string& name, const std::vector<float>& times,
                       const std::vector<NodeMovement>& movements) {
    JsonData clip;
    clip["name"] = name;
    const int input = AddFloatAccessor(times, "SCALAR", /*limits=*/true);
    for (const NodeMovement& movement : movements) {
        if (!movement.positions.empty()) {
            const int positions = AddFloatAccessor(PackMirrored(movement.positions), "VEC3");
            AddChannel(clip, movement.node, "translation", input, positions);
        }
        if (!movement.turns.empty()) {
            // Mirror the rotations at x = 0, like the positions.
            std::vector<float> mirrored;
            for (const Quaternion& q : movement.turns)
                mirrored.insert(mirrored.end(), {q.x, -q.y, -q.z, q.w});
            const int rotations = AddFloatAccessor(mirrored, "VEC4");
            AddChannel(clip, movement.node, "rotation", input, rotations);
        }
    }
    m_json["animations"].Add(std::move(clip));
}

void GltfFile::Save(const std::string& path) const {
    // The JSON says how many bytes follow it.
    JsonData json = m_json;
    JsonData buffer;
    buffer["byteLength"] = static_cast<int64_t>(m_bytes.size());
    json["buffers"].Add(std::move(buffer));

    // The file has a header and two chunks: the JSON text, and the data of all accessors. The length of a
    // chunk must be a multiple of 4 bytes.
    std::string text = json.Write(), bytes = m_bytes;
    text.resize((text.size() + 3) / 4 * 4, ' ');
    bytes.resize((bytes.size() + 3) / 4 * 4);
    constexpr size_t FileHeader = 12, ChunkHeader = 8;
    const size_t length = FileHeader + ChunkHeader + text.size() + ChunkHeader + bytes.size();

    std::string file;
    AddWord(file, 0x46546c67);  // "glTF"
    AddWord(file, 2);           // version
    AddWord(file, static_cast<uint32_t>(length));

    AddWord(file, static_cast<uint32_t>(text.size()));
    AddWord(file, 0x4e4f534a);  // "JSON"
    file += text;

    AddWord(file, static_cast<uint32_t>(bytes.size()));
    AddWord(file, 0x004e4942);  // "BIN"
    file += bytes;
    engine::files::Write(path, file);
}

void GltfFile::SaveMesh(const std::map<std::string, Surface>& surfaces, const std::string& name,
                        const std::string& path) {
    GltfFile file;
    std::vector<MeshPart> parts;
    for (const auto& [material, surface] : surfaces)
        parts.push_back({.material = material, .surface = surface});
    const int mesh = file.AddMesh(name, parts);
    file.AddNode(name, /*parent=*/-1, /*position=*/{}, mesh);
    file.Save(path);
}

}  // namespace content
