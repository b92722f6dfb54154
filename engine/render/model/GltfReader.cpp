#include "engine/render/model/GltfReader.h"

#include <cstring>
#include <limits>

#include "engine/base/Errors.h"

namespace engine::model {

namespace {

/// Pictures stay as they are in the file: textures decode them.
bool KeepPicture(tinygltf::Image* image, const int, std::string*, std::string*, int, int,
                 const unsigned char* bytes, int size, void*) {
    image->image.assign(bytes, bytes + size);
    return true;
}

template <typename T>
float NumberAt(const unsigned char* place, bool normalised) {
    T value;
    std::memcpy(&value, place, sizeof value);
    if constexpr (std::is_floating_point_v<T>) return value;
    const float number = static_cast<float>(value);
    return normalised ? std::max(number / static_cast<float>(std::numeric_limits<T>::max()), -1.0f) : number;
}

float NumberAt(const unsigned char* place, int componentType, bool normalised) {
    switch (componentType) {
        case TINYGLTF_COMPONENT_TYPE_FLOAT:
            return NumberAt<float>(place, false);
        case TINYGLTF_COMPONENT_TYPE_BYTE:
            return NumberAt<int8_t>(place, normalised);
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_BYTE:
            return NumberAt<uint8_t>(place, normalised);
        case TINYGLTF_COMPONENT_TYPE_SHORT:
            return NumberAt<int16_t>(place, normalised);
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_SHORT:
            return NumberAt<uint16_t>(place, normalised);
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_INT:
            return NumberAt<uint32_t>(place, normalised);
        default:
            GltfReader::Refuse("it holds numbers of an unknown kind");
    }
}

}  // namespace

void GltfReader::Refuse(const std::string& reason) {
    throw InvalidArgumentError("The model can't be used: " + reason);
}

GltfReader::GltfReader(const std::string& bytes) {
    tinygltf::TinyGLTF loader;
    loader.SetImageLoader(&KeepPicture, nullptr);
    std::string error, warning;
    const auto* data = reinterpret_cast<const unsigned char*>(bytes.data());
    if (!loader.LoadBinaryFromMemory(&m_file, &error, &warning, data, static_cast<unsigned>(bytes.size()))) {
        Refuse(error.empty() ? "it is no binary glTF file" : error.substr(0, error.find('\n')));
    }
}

GltfReader::View GltfReader::ViewOf(int index) const {
    const tinygltf::Accessor& accessor = At(m_file.accessors, index);
    const tinygltf::BufferView& view = At(m_file.bufferViews, accessor.bufferView);
    const std::vector<unsigned char>& bytes = At(m_file.buffers, view.buffer).data;
    const int size = tinygltf::GetComponentSizeInBytes(static_cast<uint32_t>(accessor.componentType));
    const int components = tinygltf::GetNumComponentsInType(static_cast<uint32_t>(accessor.type));
    if (accessor.sparse.isSparse || size <= 0 || components <= 0)
        Refuse("it stores numbers in an unknown way");

    const size_t entry = static_cast<size_t>(size) * static_cast<size_t>(components);
    const size_t stride = view.byteStride ? view.byteStride : entry;
    const size_t room =
        view.byteOffset <= bytes.size() ? std::min(view.byteLength, bytes.size() - view.byteOffset) : 0;
    const size_t behind = accessor.byteOffset <= room ? room - accessor.byteOffset : 0;
    const bool fits =
        accessor.count == 0 || (behind >= entry && (behind - entry) / stride >= accessor.count - 1);
    if (!fits || stride < entry) Refuse("it is cut short");
    return {bytes.data() + view.byteOffset + accessor.byteOffset,
            accessor.count,
            stride,
            accessor.componentType,
            components,
            accessor.normalized};
}

std::vector<float> GltfReader::Numbers(int accessor, int components) const {
    const View view = ViewOf(accessor);
    if (view.components != components) Refuse("a list has entries of another size");
    const size_t size =
        static_cast<size_t>(tinygltf::GetComponentSizeInBytes(static_cast<uint32_t>(view.componentType)));
    std::vector<float> numbers;
    numbers.reserve(view.count * static_cast<size_t>(components));
    for (size_t i = 0; i < view.count; ++i) {
        for (int c = 0; c < components; ++c) {
            const unsigned char* place = view.bytes + i * view.stride + static_cast<size_t>(c) * size;
            numbers.push_back(NumberAt(place, view.componentType, view.normalised));
        }
    }
    return numbers;
}

std::vector<uint32_t> GltfReader::Indices(int accessor) const {
    const View view = ViewOf(accessor);
    std::vector<uint32_t> indices(view.count);
    for (size_t i = 0; i < view.count; ++i) {
        const unsigned char* place = view.bytes + i * view.stride;
        switch (view.componentType) {
            case TINYGLTF_COMPONENT_TYPE_UNSIGNED_BYTE:
                indices[i] = *place;
                break;
            case TINYGLTF_COMPONENT_TYPE_UNSIGNED_SHORT: {
                uint16_t index;
                std::memcpy(&index, place, sizeof index);
                indices[i] = index;
                break;
            }
            case TINYGLTF_COMPONENT_TYPE_UNSIGNED_INT:
                std::memcpy(&indices[i], place, sizeof indices[i]);
                break;
            default:
                Refuse("its triangles are no whole numbers");
        }
    }
    return indices;
}

std::vector<Vector3> GltfReader::Places(int accessor) const {
    const std::vector<float> numbers = Numbers(accessor, 3);
    std::vector<Vector3> places(numbers.size() / 3);
    for (size_t i = 0; i < places.size(); ++i)
        places[i] = {-numbers[i * 3], numbers[i * 3 + 1], numbers[i * 3 + 2]};
    return places;
}

std::vector<Quaternion> GltfReader::Turns(int accessor) const {
    const std::vector<float> numbers = Numbers(accessor, 4);
    std::vector<Quaternion> turns(numbers.size() / 4);
    for (size_t i = 0; i < turns.size(); ++i) {
        const float* n = &numbers[i * 4];
        turns[i] = Quaternion{n[0], -n[1], -n[2], n[3]}.Normalised();
    }
    return turns;
}

}  // namespace engine::model
