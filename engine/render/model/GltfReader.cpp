#include "engine/render/model/GltfReader.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "engine/base/Errors.h"

namespace engine::model {

namespace {

/// The size of a file's header, and of the header of each chunk in it.
constexpr size_t FileHeaderSize = 12, ChunkHeaderSize = 8;

/// Types of numbers, with the values that stand for them in glTF files.
enum Kind { Byte = 5120, UnsignedByte, Short, UnsignedShort, UnsignedInt = 5125, Float };

/// Returns the size in bytes of a number of this type.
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

/// Returns how many numbers an entry of a list has, given its type in the file.
int ComponentsOf(const std::string& type) {
    if (type == "SCALAR") return 1;
    if (type == "MAT4") return 16;
    if (type == "VEC2") return 2;
    if (type == "VEC3") return 3;
    if (type == "VEC4") return 4;
    GltfReader::ThrowError("an accessor has an unknown type");
}

/// Reads a value at an offset. Throws if the file ends before.
template <typename T>
T Read(std::string_view bytes, size_t offset) {
    T value;
    const bool isInside = bytes.size() >= sizeof value && offset <= bytes.size() - sizeof value;
    if (!isInside) GltfReader::ThrowError("it is truncated");
    std::memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

/// Returns the content of the chunk that begins at `offset`. Its header consists of its length and its kind,
/// with four bytes each.
std::string_view ReadChunk(std::string_view bytes, size_t offset, std::string_view kind) {
    const size_t length = Read<uint32_t>(bytes, offset);
    const bool isKindRight = bytes.substr(offset + 4, 4) == kind;
    const size_t begin = offset + ChunkHeaderSize;
    if (!isKindRight || bytes.size() - begin < length) GltfReader::ThrowError("it is truncated");
    return bytes.substr(begin, length);
}

/// Converts a number to a float. With `normalised`, an integer becomes a fraction of the largest value of its
/// type.
template <typename T>
float ToFloat(T value, bool normalised) {
    const float number = static_cast<float>(value);
    if (!normalised) return number;
    // The smallest signed integer would give slightly less than -1.
    const float largest = static_cast<float>(std::numeric_limits<T>::max());
    return std::max(number / largest, -1.0f);
}

/// Reads a number of the type `kind`, and converts it to a float.
float NumberAt(std::string_view bytes, size_t offset, int kind, bool normalised) {
    switch (kind) {
        case Byte:
            return ToFloat(Read<int8_t>(bytes, offset), normalised);
        case UnsignedByte:
            return ToFloat(Read<uint8_t>(bytes, offset), normalised);
        case Short:
            return ToFloat(Read<int16_t>(bytes, offset), normalised);
        case UnsignedShort:
            return ToFloat(Read<uint16_t>(bytes, offset), normalised);
        case UnsignedInt:
            return ToFloat(Read<uint32_t>(bytes, offset), normalised);
        default:
            return Read<float>(bytes, offset);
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

void GltfReader::CountTowardsSizeLimit(size_t numbers) const {
    if (numbers > m_numbersLeft) ThrowError("it is too large");
    m_numbersLeft -= numbers;
}

GltfReader::GltfReader(std::string_view bytes) {
    constexpr size_t VersionOffset = 4;
    if (!bytes.starts_with("glTF") || Read<uint32_t>(bytes, VersionOffset) != 2)
        ThrowError("it isn't a binary glTF 2.0 file");

    // The file has two chunks: the description as JSON, then the data. A model without data lacks the second.
    const std::string_view json = ReadChunk(bytes, FileHeaderSize, "JSON");
    m_root = JsonData::Parse(json);
    const size_t dataChunk = FileHeaderSize + ChunkHeaderSize + json.size();
    if (dataChunk < bytes.size()) m_bytes = ReadChunk(bytes, dataChunk, std::string_view("BIN\0", 4));
}

const std::vector<JsonData>& GltfReader::List(const JsonData& data, std::string_view name) {
    static const JsonData none;
    const JsonData* list = data.GetValue(name);
    return list ? list->Elements() : none.Elements();
}

const JsonData& GltfReader::At(std::string_view name, int index) const {
    const std::vector<JsonData>& list = List(m_root, name);
    if (index < 0 || static_cast<size_t>(index) >= list.size())
        ThrowError("it refers to an element that doesn't exist");
    return list[static_cast<size_t>(index)];
}

/// Returns the bytes of a buffer view: a section of the file's data.
std::string_view GltfReader::BufferViewBytes(int index) const {
    const JsonData& view = At("bufferViews", index);
    // The data in this file is the first buffer, which has no "uri". All other buffers are separate files.
    if (Index(view, "buffer") != 0 || At("buffers", 0).Has("uri"))
        ThrowError("data in separate files isn't supported");

    const size_t begin = SizeAt(view, "byteOffset");
    const size_t length = SizeAt(view, "byteLength");
    const bool isInside = begin <= m_bytes.size() && length <= m_bytes.size() - begin;
    if (!isInside) ThrowError("it is truncated");
    return m_bytes.substr(begin, length);
}

/// Finds the numbers of an accessor, which describes a list in the file's data: where its numbers are, and of
/// which type. Throws unless all of them are in the file.
GltfReader::Entries GltfReader::EntriesOf(int index) const {
    const JsonData& accessor = At("accessors", index);
    const int view = Index(accessor, "bufferView");
    if (accessor.Has("sparse") || view < 0)
        ThrowError("an accessor is sparse or has no buffer view, which isn't supported");

    const int kind = Index(accessor, "componentType");
    const int components = ComponentsOf(accessor.At("type").AsText());
    const size_t entrySize = SizeOf(kind) * static_cast<size_t>(components);
    const size_t count = SizeAt(accessor, "count");
    const size_t begin = SizeAt(accessor, "byteOffset");

    // If the file gives no stride, there are no gaps between the entries.
    size_t stride = SizeAt(At("bufferViews", view), "byteStride");
    if (stride == 0) stride = entrySize;

    std::string_view bytes = BufferViewBytes(view);
    bytes.remove_prefix(std::min(begin, bytes.size()));
    // The last entry may end without the gap that follows the others.
    const bool fits =
        count == 0 || (bytes.size() >= entrySize && (bytes.size() - entrySize) / stride >= count - 1);
    if (!fits || stride < entrySize) ThrowError("it is truncated");

    CountTowardsSizeLimit(count * static_cast<size_t>(components));
    return {.bytes = bytes,
            .count = count,
            .stride = stride,
            .kind = kind,
            .components = components,
            .normalised = accessor.GetValue("normalized", false)};
}

std::vector<float> GltfReader::Numbers(int accessor, int components) const {
    const Entries entries = EntriesOf(accessor);
    if (entries.components != components) ThrowError("an accessor has the wrong number of components");

    const size_t numberSize = SizeOf(entries.kind);
    std::vector<float> numbers;
    numbers.reserve(entries.count * static_cast<size_t>(components));
    for (size_t i = 0; i < entries.count; ++i) {
        for (size_t c = 0; c < static_cast<size_t>(components); ++c) {
            const size_t offset = i * entries.stride + c * numberSize;
            const float number = NumberAt(entries.bytes, offset, entries.kind, entries.normalised);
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
        const size_t offset = i * entries.stride;
        switch (entries.kind) {
            case UnsignedByte:
                indices[i] = Read<uint8_t>(entries.bytes, offset);
                break;
            case UnsignedShort:
                indices[i] = Read<uint16_t>(entries.bytes, offset);
                break;
            case UnsignedInt:
                indices[i] = Read<uint32_t>(entries.bytes, offset);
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
    std::vector<Vector3> positions(numbers.size() / 3);
    for (size_t i = 0; i < positions.size(); ++i) positions[i] = ConvertPosition(&numbers[i * 3]);
    return positions;
}

/// Reads rotations, and converts them to the engine's axes.
std::vector<Quaternion> GltfReader::Rotations(int accessor) const {
    const std::vector<float> numbers = Numbers(accessor, 4);
    std::vector<Quaternion> rotations(numbers.size() / 4);
    for (size_t i = 0; i < rotations.size(); ++i) rotations[i] = ConvertRotation(&numbers[i * 4]);
    return rotations;
}

}  // namespace engine::model
