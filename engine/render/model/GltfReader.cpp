#include "engine/render/model/GltfReader.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "engine/base/Errors.h"

namespace engine::model {

namespace {

/// Types of numbers, with the values that stand for them in glTF files.
enum Kind { Byte = 5120, UnsignedByte, Short, UnsignedShort, UnsignedInt = 5125, Float };

size_t SizeOf(int kind) {
    switch (kind) {
        case Byte:
        case UnsignedByte:
            return 1;
        case Short:
        case UnsignedShort:
            return 2;
        case UnsignedInt:
        case Float:
            return 4;
        default:
            GltfReader::ThrowError("an accessor has an unknown component type");
    }
}

int ComponentsOf(const std::string& type) {
    if (type == "SCALAR") return 1;
    if (type == "MAT4") return 16;
    if (type.size() == 4 && type.starts_with("VEC") && type[3] >= '2' && type[3] <= '4') return type[3] - '0';
    GltfReader::ThrowError("an accessor has an unknown type");
}

template <typename T>
T Read(std::string_view bytes, size_t place) {
    T value;
    if (bytes.size() < sizeof value || place > bytes.size() - sizeof value)
        GltfReader::ThrowError("it is truncated");
    std::memcpy(&value, bytes.data() + place, sizeof value);
    return value;
}

template <typename T>
float ToFloat(T value, bool normalised) {
    const float number = static_cast<float>(value);
    return normalised ? std::max(number / static_cast<float>(std::numeric_limits<T>::max()), -1.0f) : number;
}

float NumberAt(std::string_view bytes, size_t place, int kind, bool normalised) {
    switch (kind) {
        case Byte:
            return ToFloat(Read<int8_t>(bytes, place), normalised);
        case UnsignedByte:
            return ToFloat(Read<uint8_t>(bytes, place), normalised);
        case Short:
            return ToFloat(Read<int16_t>(bytes, place), normalised);
        case UnsignedShort:
            return ToFloat(Read<uint16_t>(bytes, place), normalised);
        case UnsignedInt:
            return ToFloat(Read<uint32_t>(bytes, place), normalised);
        default:
            return Read<float>(bytes, place);
    }
}

size_t SizeAt(const JsonData& data, std::string_view name) {
    const int64_t size = data.GetValue(name, int64_t{0});
    if (size < 0) GltfReader::ThrowError("a size is negative");
    return static_cast<size_t>(size);
}

}  // namespace

void GltfReader::ThrowError(const std::string& reason) {
    throw InvalidArgumentError("Can't read the glTF model: " + reason);
}

void GltfReader::CountTowardsLimit(size_t numbers) const {
    if (numbers > m_left) ThrowError("it is too large");
    m_left -= numbers;
}

GltfReader::GltfReader(std::string_view bytes) {
    if (!bytes.starts_with("glTF") || Read<uint32_t>(bytes, 4) != 2)
        ThrowError("it isn't a binary glTF 2.0 file");
    // The file has two chunks: the description as JSON, then the data. Each begins with its length and kind.
    const auto chunk = [&](size_t place, std::string_view kind) -> std::string_view {
        const size_t length = Read<uint32_t>(bytes, place);
        if (bytes.substr(place + 4, 4) != kind || bytes.size() - place - 8 < length)
            ThrowError("it is truncated");
        return bytes.substr(place + 8, length);
    };
    const std::string_view text = chunk(12, "JSON");
    m_root = JsonData::Parse(text);
    const size_t next = 20 + text.size();
    if (next < bytes.size()) m_bytes = chunk(next, std::string_view("BIN\0", 4));
}

const std::vector<JsonData>& GltfReader::List(const JsonData& data, std::string_view name) {
    static const JsonData none;
    const JsonData* list = data.GetValue(name);
    return (list ? *list : none).Elements();
}

const JsonData& GltfReader::At(std::string_view name, int index) const {
    const std::vector<JsonData>& list = List(m_root, name);
    if (index < 0 || static_cast<size_t>(index) >= list.size())
        ThrowError("it refers to an element that doesn't exist");
    return list[static_cast<size_t>(index)];
}

std::string_view GltfReader::BufferViewBytes(int index) const {
    const JsonData& view = At("bufferViews", index);
    if (Index(view, "buffer") != 0 || At("buffers", 0).Has("uri"))
        ThrowError("data in separate files isn't supported");
    const size_t begin = SizeAt(view, "byteOffset"), length = SizeAt(view, "byteLength");
    if (begin > m_bytes.size() || length > m_bytes.size() - begin) ThrowError("it is truncated");
    return m_bytes.substr(begin, length);
}

GltfReader::Entries GltfReader::EntriesOf(int index) const {
    const JsonData& accessor = At("accessors", index);
    const int view = Index(accessor, "bufferView"), kind = Index(accessor, "componentType");
    if (accessor.Has("sparse") || view < 0)
        ThrowError("an accessor is sparse or has no buffer view, which isn't supported");
    const int components = ComponentsOf(accessor.At("type").AsText());
    const size_t entry = SizeOf(kind) * static_cast<size_t>(components);
    const size_t count = SizeAt(accessor, "count"), begin = SizeAt(accessor, "byteOffset");
    const size_t given = SizeAt(At("bufferViews", view), "byteStride"), stride = given ? given : entry;
    std::string_view bytes = BufferViewBytes(view);
    bytes.remove_prefix(std::min(begin, bytes.size()));
    const bool fits = count == 0 || (bytes.size() >= entry && (bytes.size() - entry) / stride >= count - 1);
    if (!fits || stride < entry) ThrowError("it is truncated");
    CountTowardsLimit(count * static_cast<size_t>(components));
    return {bytes, count, stride, kind, components, accessor.GetValue("normalized", false)};
}

std::vector<float> GltfReader::Numbers(int accessor, int components) const {
    const Entries entries = EntriesOf(accessor);
    if (entries.components != components) ThrowError("an accessor has the wrong number of components");
    const size_t size = SizeOf(entries.kind);
    std::vector<float> numbers;
    numbers.reserve(entries.count * static_cast<size_t>(components));
    for (size_t i = 0; i < entries.count; ++i) {
        for (size_t c = 0; c < static_cast<size_t>(components); ++c) {
            const float number =
                NumberAt(entries.bytes, i * entries.stride + c * size, entries.kind, entries.normalised);
            if (!std::isfinite(number)) ThrowError("it contains a number that is infinite or NaN");
            numbers.push_back(number);
        }
    }
    return numbers;
}

std::vector<uint32_t> GltfReader::Indices(int accessor) const {
    const Entries entries = EntriesOf(accessor);
    std::vector<uint32_t> indices(entries.count);
    for (size_t i = 0; i < entries.count; ++i) {
        const size_t place = i * entries.stride;
        switch (entries.kind) {
            case UnsignedByte:
                indices[i] = Read<uint8_t>(entries.bytes, place);
                break;
            case UnsignedShort:
                indices[i] = Read<uint16_t>(entries.bytes, place);
                break;
            case UnsignedInt:
                indices[i] = Read<uint32_t>(entries.bytes, place);
                break;
            default:
                ThrowError("the vertex indices aren't unsigned integers");
        }
    }
    return indices;
}

std::string_view GltfReader::ImageBytes(int image) const {
    const int view = Index(At("images", image), "bufferView");
    if (view < 0) ThrowError("images in separate files aren't supported");
    return BufferViewBytes(view);
}

std::vector<Vector3> GltfReader::Positions(int accessor) const {
    const std::vector<float> numbers = Numbers(accessor, 3);
    std::vector<Vector3> places(numbers.size() / 3);
    for (size_t i = 0; i < places.size(); ++i) places[i] = ConvertPosition(&numbers[i * 3]);
    return places;
}

std::vector<Quaternion> GltfReader::Rotations(int accessor) const {
    const std::vector<float> numbers = Numbers(accessor, 4);
    std::vector<Quaternion> turns(numbers.size() / 4);
    for (size_t i = 0; i < turns.size(); ++i) turns[i] = ConvertRotation(&numbers[i * 4]);
    return turns;
}

}  // namespace engine::model
