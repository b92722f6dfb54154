#pragma once

#include <tiny_gltf.h>

#include <string>
#include <vector>

#include "engine/base/Quaternion.h"

namespace engine::model {

/// Reads the numbers of a glTF file, each place checked against the file's size.
///
/// glTF is right-handed with counter-clockwise fronts and counts texture rows from the top; the engine is
/// left-handed with clockwise fronts and counts from the bottom. Everything is mirrored at x = 0:
///   places, normals, movements   (x, y, z)    <-> (-x, y, z)
///   turns                        (x, y, z, w) <-> (x, -y, -z, w)
///   triangles                    (a, b, c)    <-> (a, c, b)
///   coordinates                  (u, v)       <-> (u, 1 - v)
class GltfReader {
public:
    /// Throws an InvalidArgumentError for bytes that are no such file.
    explicit GltfReader(const std::string& bytes);

    const tinygltf::Model& File() const { return m_file; }

    /// As numbers from whatever kind is stored, `components` for each entry; throws for any other shape.
    std::vector<float> Numbers(int accessor, int components) const;
    std::vector<uint32_t> Indices(int accessor) const;

    std::vector<Vector3> Places(int accessor) const;
    std::vector<Quaternion> Turns(int accessor) const;

    [[noreturn]] static void Refuse(const std::string& reason);
    /// The entry of one of the file's lists; throws for a number outside of it.
    template <typename T>
    static const T& At(const std::vector<T>& list, int index) {
        if (index < 0 || static_cast<size_t>(index) >= list.size())
            Refuse("it names a part that it doesn't have");
        return list[static_cast<size_t>(index)];
    }

private:
    struct View {
        const unsigned char* bytes;
        size_t count, stride;
        int componentType, components;
        bool normalised;
    };
    View ViewOf(int accessor) const;

    tinygltf::Model m_file;
};

}  // namespace engine::model
