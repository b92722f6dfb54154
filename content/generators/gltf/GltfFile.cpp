#include "content/generators/gltf/GltfFile.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

constexpr int Float = 5126, UnsignedShort = 5123, UnsignedInt = 5125;

std::vector<float> PackMirrored(const std::vector<Vector3>& list) {
    std::vector<float> numbers;
    for (const Vector3& v : list) numbers.insert(numbers.end(), {-v.x, v.y, v.z});
    return numbers;
}

float ToLinear(float shown) {
    return shown <= 0.04045f ? shown / 12.92f : std::pow((shown + 0.055f) / 1.055f, 2.4f);
}

std::vector<uint16_t> PackColours(const std::vector<Colour>& colours) {
    std::vector<uint16_t> result;
    const auto add = [&](float value) {
        result.push_back(static_cast<uint16_t>(std::lround(engine::Clamp01(value) * 65535)));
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
    constexpr int Whole = 65535;
    std::vector<uint16_t> result;
    for (const BoneWeights& bound : list) {
        int left = Whole;
        for (const float weight : bound.weights) {
            result.push_back(static_cast<uint16_t>(std::lround(engine::Clamp01(weight) * Whole)));
            left -= result.back();
        }
        const auto heaviest = std::max_element(result.end() - 4, result.end());
        *heaviest = static_cast<uint16_t>(*heaviest + left);
    }
    return result;
}

JsonData ToJsonArray(std::initializer_list<float> numbers) {
    JsonData list = JsonData::Array();
    for (const float number : numbers) list.Add(number);
    return list;
}

void AddWord(std::string& bytes, uint32_t word) {
    for (int i = 0; i < 4; ++i) bytes.push_back(static_cast<char>(word >> (8 * i) & 0xff));
}

}  // namespace

GltfFile::GltfFile() {
    m_json["asset"]["version"] = "2.0";
    m_json["asset"]["generator"] = "Ostrel content";
    m_json["scene"] = 0;
    m_json["scenes"].Add(JsonData::Object());
}

template <typename T>
int GltfFile::AddAccessor(const std::vector<T>& data, int components, int componentType, const char* type,
                          bool normalised) {
    const std::string_view bytes(reinterpret_cast<const char*>(data.data()), data.size() * sizeof(T));
    const auto [known, isNew] =
        m_accessors.try_emplace(type + std::to_string(componentType) + ":" + std::string(bytes), 0);
    if (!isNew) return known->second;
    m_bytes.resize((m_bytes.size() + 3) / 4 * 4);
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
    return known->second = static_cast<int>(m_json["accessors"].Count()) - 1;
}

int GltfFile::AddFloatAccessor(const std::vector<float>& numbers, const char* type, bool limits) {
    const std::string_view name = type;
    const int components = name == "SCALAR" ? 1 : name == "MAT4" ? 16 : name.back() - '0';
    const int accessor = AddAccessor(numbers, components, Float, type, false);
    if (!limits) return accessor;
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
    JsonData& described = m_json["accessors"][static_cast<size_t>(accessor)];
    described["min"] = std::move(low);
    described["max"] = std::move(high);
    return accessor;
}

int GltfFile::MaterialIndex(const std::string& name) {
    const auto [place, isNew] = m_materials.try_emplace(name, static_cast<int>(m_materials.size()));
    if (isNew) {
        JsonData material;
        material["name"] = name;
        m_json["materials"].Add(std::move(material));
    }
    return place->second;
}

int GltfFile::AddMesh(const std::string& name, const std::vector<MeshPart>& parts,
                      const std::vector<std::string>& shapes) {
    JsonData mesh;
    mesh["name"] = name;
    for (const MeshPart& part : parts) {
        const Surface& surface = part.surface;
        JsonData primitive, attributes;
        attributes["POSITION"] = AddFloatAccessor(PackMirrored(surface.positions), "VEC3", true);
        attributes["NORMAL"] = AddFloatAccessor(PackMirrored(surface.normals), "VEC3");
        if (!surface.coordinates.empty()) {
            std::vector<float> coordinates;
            for (const Vector2& uv : surface.coordinates)
                coordinates.insert(coordinates.end(), {uv.x, 1 - uv.y});
            attributes["TEXCOORD_0"] = AddFloatAccessor(coordinates, "VEC2");
        }
        if (!surface.colours.empty()) {
            attributes["COLOR_0"] = AddAccessor(PackColours(surface.colours), 4, UnsignedShort, "VEC4", true);
        }
        if (!surface.weights.empty()) {
            std::vector<uint16_t> bones;
            for (const BoneWeights& bound : surface.weights)
                bones.insert(bones.end(), bound.bones.begin(), bound.bones.end());
            attributes["JOINTS_0"] = AddAccessor(bones, 4, UnsignedShort, "VEC4", false);
            attributes["WEIGHTS_0"] =
                AddAccessor(PackWeights(surface.weights), 4, UnsignedShort, "VEC4", true);
        }
        primitive["attributes"] = std::move(attributes);
        std::vector<uint32_t> triangles = surface.triangles;
        for (size_t t = 0; t < triangles.size(); t += 3) std::swap(triangles[t + 1], triangles[t + 2]);
        const bool isSmall = surface.VertexCount() < 65535;  // glTF doesn't allow the index 65535 here
        primitive["indices"] = isSmall
                                   ? AddAccessor(std::vector<uint16_t>(triangles.begin(), triangles.end()), 1,
                                                 UnsignedShort, "SCALAR", false)
                                   : AddAccessor(triangles, 1, UnsignedInt, "SCALAR", false);
        primitive["material"] = MaterialIndex(part.material);
        for (size_t shape = 0; shape < part.positionOffsets.size(); ++shape) {
            JsonData target;
            target["POSITION"] = AddFloatAccessor(PackMirrored(part.positionOffsets[shape]), "VEC3", true);
            target["NORMAL"] = AddFloatAccessor(PackMirrored(part.normalOffsets[shape]), "VEC3");
            primitive["targets"].Add(std::move(target));
        }
        mesh["primitives"].Add(std::move(primitive));
    }
    for (const std::string& shape : shapes) mesh["extras"]["targetNames"].Add(shape);
    m_json["meshes"].Add(std::move(mesh));
    return static_cast<int>(m_json["meshes"].Count()) - 1;
}

int GltfFile::AddNode(const std::string& name, int parent, Vector3 position, int mesh, int skin) {
    const int node = static_cast<int>(m_json["nodes"].Count());
    JsonData described;
    described["name"] = name;
    if (position.SquaredLength() > 0)
        described["translation"] = ToJsonArray({-position.x, position.y, position.z});
    if (mesh >= 0) described["mesh"] = mesh;
    if (skin >= 0) described["skin"] = skin;
    m_json["nodes"].Add(std::move(described));
    if (parent >= 0)
        m_json["nodes"][static_cast<size_t>(parent)]["children"].Add(node);
    else
        m_json["scenes"][0]["nodes"].Add(node);
    return node;
}

int GltfFile::AddSkin(const std::vector<int>& bones, const std::vector<Vector3>& places, int root) {
    JsonData skin;
    std::vector<float> inverses;
    for (size_t i = 0; i < bones.size(); ++i) {
        skin["joints"].Add(bones[i]);
        inverses.insert(inverses.end(),
                        {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, places[i].x, -places[i].y, -places[i].z, 1});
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
    const int input = AddFloatAccessor(times, "SCALAR", true);
    const auto add = [&](int node, const char* path, int output) {
        JsonData sampler, channel;
        sampler["input"] = input;
        sampler["interpolation"] = "LINEAR";
        sampler["output"] = output;
        channel["sampler"] = static_cast<int64_t>(clip["samplers"].Count());
        channel["target"]["node"] = node;
        channel["target"]["path"] = path;
        clip["samplers"].Add(std::move(sampler));
        clip["channels"].Add(std::move(channel));
    };
    for (const NodeMovement& movement : movements) {
        if (!movement.positions.empty())
            add(movement.node, "translation", AddFloatAccessor(PackMirrored(movement.positions), "VEC3"));
        if (movement.turns.empty()) continue;
        std::vector<float> turns;
        for (const Quaternion& q : movement.turns) turns.insert(turns.end(), {q.x, -q.y, -q.z, q.w});
        add(movement.node, "rotation", AddFloatAccessor(turns, "VEC4"));
    }
    m_json["animations"].Add(std::move(clip));
}

void GltfFile::Save(const std::string& path) const {
    JsonData json = m_json;
    JsonData buffer;
    buffer["byteLength"] = static_cast<int64_t>(m_bytes.size());
    json["buffers"].Add(std::move(buffer));
    std::string text = json.Write(), bytes = m_bytes;
    text.resize((text.size() + 3) / 4 * 4, ' ');
    bytes.resize((bytes.size() + 3) / 4 * 4);

    std::string file;
    AddWord(file, 0x46546c67);  // "glTF"
    AddWord(file, 2);
    AddWord(file, static_cast<uint32_t>(12 + 8 + text.size() + 8 + bytes.size()));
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
    for (const auto& [material, surface] : surfaces) parts.push_back({material, surface, {}, {}});
    file.AddNode(name, -1, {}, file.AddMesh(name, parts));
    file.Save(path);
}

}  // namespace content
