#include "content/generators/gltf/GltfModel.h"

#include <cmath>
#include <cstring>

#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

/// A file that GltfFile has written. The JSON describes it, and refers to lists of numbers, the accessors.
class Reader {
public:
    explicit Reader(const std::string& path) : m_file(engine::files::Read(path)) {
        // The file has a header and two chunks: the JSON text, and the data of all accessors. The header of a
        // chunk begins with the chunk's length.
        constexpr size_t FileHeader = 12, ChunkHeader = 8, TextStart = FileHeader + ChunkHeader;
        uint32_t textLength = 0;
        std::memcpy(&textLength, m_file.data() + FileHeader, sizeof textLength);
        json = JsonData::Parse(m_file.substr(TextStart, textLength));
        m_bytes = m_file.data() + TextStart + textLength + ChunkHeader;
    }

    /// Returns the numbers of an accessor as they are in the file, without converting them to the engine's
    /// coordinate system. `accessor`: JSON number with the accessor's index; `components`: how many numbers
    /// each element has.
    template <typename T>
    std::vector<T> Numbers(const JsonData& accessor, size_t components) const {
        const JsonData& entry = json.At("accessors").At(Index(accessor));
        // GltfFile gives each accessor a buffer view of its own, which contains nothing else.
        const JsonData& view = json.At("bufferViews").At(Index(entry.At("bufferView")));
        std::vector<T> numbers(Index(entry.At("count")) * components);
        std::memcpy(numbers.data(), m_bytes + Index(view.At("byteOffset")), numbers.size() * sizeof(T));
        return numbers;
    }
    /// Returns the vectors of an accessor in the engine's coordinate system.
    std::vector<Vector3> Vectors(const JsonData& accessor) const {
        const auto numbers = Numbers<float>(accessor, /*components=*/3);
        std::vector<Vector3> list;
        for (size_t i = 0; i < numbers.size(); i += 3)
            list.push_back({-numbers[i], numbers[i + 1], numbers[i + 2]});
        return list;
    }
    std::vector<uint32_t> Indices(const JsonData& accessor) const {
        // Meshes with few vertices have indices of 16 bits, the others of 32 bits.
        constexpr int UnsignedShort = 5123;
        const JsonData& entry = json.At("accessors").At(Index(accessor));
        const bool isShort = entry.At("componentType").AsInt() == UnsignedShort;
        if (!isShort) return Numbers<uint32_t>(accessor, /*components=*/1);
        const auto numbers = Numbers<uint16_t>(accessor, /*components=*/1);
        return {numbers.begin(), numbers.end()};
    }
    /// Converts a JSON number to an index or a size.
    static size_t Index(const JsonData& number) { return static_cast<size_t>(number.AsInt()); }

    JsonData json;

private:
    std::string m_file;
    const char* m_bytes;  // the data of all accessors, in `m_file`
};

/// Converts a channel of a colour from linear light to sRGB. `light` is 65535 for full brightness.
float ToSrgb(uint16_t light) {
    const float linear = static_cast<float>(light) / 65535;
    return linear <= 0.0031308f ? linear * 12.92f : 1.055f * std::pow(linear, 1 / 2.4f) - 0.055f;
}

/// Reads the triangles of a skinned mesh that have the same material.
MeshPart ReadPart(const Reader& file, const JsonData& primitive) {
    MeshPart part;
    part.material = file.json.At("materials").At(Reader::Index(primitive.At("material"))).At("name").AsText();

    // The vertices.
    const JsonData& attributes = primitive.At("attributes");
    Surface& surface = part.surface;
    surface.positions = file.Vectors(attributes.At("POSITION"));
    surface.normals = file.Vectors(attributes.At("NORMAL"));
    if (const JsonData* colours = attributes.GetValue("COLOR_0")) {
        // Alpha isn't a brightness, so it's not converted.
        const auto numbers = file.Numbers<uint16_t>(*colours, /*components=*/4);
        for (size_t i = 0; i < numbers.size(); i += 4) {
            surface.colours.push_back({ToSrgb(numbers[i]), ToSrgb(numbers[i + 1]), ToSrgb(numbers[i + 2]),
                                       static_cast<float>(numbers[i + 3]) / 65535});
        }
    } else {
        surface.Paint(Colour::White());
    }

    // Four bones for each vertex.
    const auto bones = file.Numbers<uint16_t>(attributes.At("JOINTS_0"), /*components=*/4);
    const auto weights = file.Numbers<uint16_t>(attributes.At("WEIGHTS_0"), /*components=*/4);
    surface.weights.resize(surface.VertexCount());
    for (size_t i = 0; i < bones.size(); ++i) {
        surface.weights[i / 4].bones[i % 4] = bones[i];
        surface.weights[i / 4].weights[i % 4] = static_cast<float>(weights[i]) / 65535;
    }

    // In the file, the triangles have the opposite winding order.
    surface.triangles = file.Indices(primitive.At("indices"));
    for (size_t t = 0; t < surface.triangles.size(); t += 3)
        std::swap(surface.triangles[t + 1], surface.triangles[t + 2]);

    // The blend shapes, without the offsets of their normals, which the generators don't use.
    if (const JsonData* targets = primitive.GetValue("targets")) {
        for (const JsonData& target : targets->Elements())
            part.positionOffsets.push_back(file.Vectors(target.At("POSITION")));
    }
    return part;
}

/// Reads names and positions of the bones that move a mesh.
std::vector<GltfModel::Bone> ReadBones(const Reader& file, const JsonData& skin) {
    std::vector<GltfModel::Bone> bones;
    const auto matrices = file.Numbers<float>(skin.At("inverseBindMatrices"), /*components=*/16);
    for (const JsonData& joint : skin.At("joints").Elements()) {
        // The last column of the bone's matrix is the negative of the bone's position in the file's
        // coordinate system. There, the x axis has the opposite direction, so x already has the right sign.
        constexpr size_t MatrixSize = 16, LastColumn = 12;
        const float* column = matrices.data() + MatrixSize * bones.size() + LastColumn;
        bones.push_back({.name = file.json.At("nodes").At(Reader::Index(joint)).At("name").AsText(),
                         .position = {column[0], -column[1], -column[2]}});
    }
    return bones;
}

/// Reads the mesh of a node that has a skin.
GltfModel::Mesh ReadMesh(const Reader& file, const JsonData& node) {
    GltfModel::Mesh mesh{.name = node.At("name").AsText()};
    mesh.bones = ReadBones(file, file.json.At("skins").At(Reader::Index(node.At("skin"))));

    const JsonData& entry = file.json.At("meshes").At(Reader::Index(node.At("mesh")));
    for (const JsonData& primitive : entry.At("primitives").Elements())
        mesh.parts.push_back(ReadPart(file, primitive));
    // The names of the blend shapes.
    if (const JsonData* extras = entry.GetValue("extras")) {
        for (const JsonData& name : extras->At("targetNames").Elements())
            mesh.shapeNames.push_back(name.AsText());
    }
    return mesh;
}

}  // namespace

/// Reads the skinned meshes of a body or a garment. Portraits and spectators are made from them.
GltfModel GltfModel::Read(const std::string& path) {
    const Reader file(path);
    GltfModel model;
    for (const JsonData& node : file.json.At("nodes").Elements()) {
        // The nodes of bones have no mesh.
        const bool isSkinned = node.GetValue("skin") != nullptr;
        if (isSkinned) model.meshes.push_back(ReadMesh(file, node));
    }
    return model;
}

}  // namespace content
