#include "content/generators/gltf/GltfModel.h"

#include <cmath>
#include <cstring>

#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

class Reader {
public:
    explicit Reader(const std::string& path) : m_file(engine::files::Read(path)) {
        constexpr size_t Start = 20;
        uint32_t size = 0;
        std::memcpy(&size, m_file.data() + 12, sizeof size);
        json = JsonData::Parse(m_file.substr(Start, size));
        m_bytes = m_file.data() + Start + size + 8;
    }

    /// Returns the numbers of an accessor as they are in the file, without converting them to the engine's
    /// coordinate system. `accessor`: JSON number with the accessor's index.
    template <typename T>
    std::vector<T> Numbers(const JsonData& accessor, size_t components) const {
        const JsonData& described = json.At("accessors").At(Index(accessor));
        const JsonData& view = json.At("bufferViews").At(Index(described.At("bufferView")));
        std::vector<T> numbers(Index(described.At("count")) * components);
        std::memcpy(numbers.data(), m_bytes + Index(view.At("byteOffset")), numbers.size() * sizeof(T));
        return numbers;
    }
    std::vector<Vector3> Vectors(const JsonData& accessor) const {
        const auto numbers = Numbers<float>(accessor, 3);
        std::vector<Vector3> list;
        for (size_t i = 0; i < numbers.size(); i += 3)
            list.push_back({-numbers[i], numbers[i + 1], numbers[i + 2]});
        return list;
    }
    std::vector<uint32_t> Indices(const JsonData& accessor) const {
        constexpr int UnsignedShort = 5123;
        if (json.At("accessors").At(Index(accessor)).At("componentType").AsInt() != UnsignedShort)
            return Numbers<uint32_t>(accessor, 1);
        const auto numbers = Numbers<uint16_t>(accessor, 1);
        return {numbers.begin(), numbers.end()};
    }
    static size_t Index(const JsonData& number) { return static_cast<size_t>(number.AsInt()); }

    JsonData json;

private:
    std::string m_file;
    const char* m_bytes;
};

float ToSrgb(uint16_t light) {
    const float x = static_cast<float>(light) / 65535;
    return x <= 0.0031308f ? x * 12.92f : 1.055f * std::pow(x, 1 / 2.4f) - 0.055f;
}

MeshPart ReadPart(const Reader& file, const JsonData& primitive) {
    MeshPart part;
    part.material = file.json.At("materials").At(Reader::Index(primitive.At("material"))).At("name").AsText();
    const JsonData& attributes = primitive.At("attributes");
    Surface& surface = part.surface;
    surface.positions = file.Vectors(attributes.At("POSITION"));
    surface.normals = file.Vectors(attributes.At("NORMAL"));
    if (const JsonData* colours = attributes.GetValue("COLOR_0")) {
        const auto numbers = file.Numbers<uint16_t>(*colours, 4);
        for (size_t i = 0; i < numbers.size(); i += 4) {
            surface.colours.push_back({ToSrgb(numbers[i]), ToSrgb(numbers[i + 1]), ToSrgb(numbers[i + 2]),
                                       static_cast<float>(numbers[i + 3]) / 65535});
        }
    } else {
        surface.Paint(Colour::White());
    }
    const auto bones = file.Numbers<uint16_t>(attributes.At("JOINTS_0"), 4);
    const auto weights = file.Numbers<uint16_t>(attributes.At("WEIGHTS_0"), 4);
    surface.weights.resize(surface.VertexCount());
    for (size_t i = 0; i < bones.size(); ++i) {
        surface.weights[i / 4].bones[i % 4] = bones[i];
        surface.weights[i / 4].weights[i % 4] = static_cast<float>(weights[i]) / 65535;
    }
    surface.triangles = file.Indices(primitive.At("indices"));
    for (size_t t = 0; t < surface.triangles.size(); t += 3)
        std::swap(surface.triangles[t + 1], surface.triangles[t + 2]);
    if (const JsonData* targets = primitive.GetValue("targets")) {
        for (const JsonData& target : targets->Elements())
            part.positionOffsets.push_back(file.Vectors(target.At("POSITION")));
    }
    return part;
}

}  // namespace

GltfModel GltfModel::Read(const std::string& path) {
    const Reader file(path);
    GltfModel model;
    for (const JsonData& node : file.json.At("nodes").Elements()) {
        if (!node.GetValue("skin")) continue;
        Mesh mesh{.name = node.At("name").AsText()};
        const JsonData& skin = file.json.At("skins").At(Reader::Index(node.At("skin")));
        const auto binds = file.Numbers<float>(skin.At("inverseBindMatrices"), 16);
        for (const JsonData& joint : skin.At("joints").Elements()) {
            const float* place = binds.data() + 16 * mesh.bones.size() + 12;
            mesh.bones.push_back({file.json.At("nodes").At(Reader::Index(joint)).At("name").AsText(),
                                  {place[0], -place[1], -place[2]}});
        }
        const JsonData& described = file.json.At("meshes").At(Reader::Index(node.At("mesh")));
        for (const JsonData& primitive : described.At("primitives").Elements())
            mesh.parts.push_back(ReadPart(file, primitive));
        if (const JsonData* extras = described.GetValue("extras")) {
            for (const JsonData& name : extras->At("targetNames").Elements())
                mesh.shapes.push_back(name.AsText());
        }
        model.meshes.push_back(std::move(mesh));
    }
    return model;
}

}  // namespace content
