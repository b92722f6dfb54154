#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/JsonData.h"
#include "engine/base/Quaternion.h"
#include "engine/base/Vector.h"

namespace engine::model {

/// Reads the lists and numbers of a binary glTF file, each place checked against the file's size. What such a
/// file keeps outside of itself is refused.
///
/// glTF is right-handed with counter-clockwise fronts and counts texture rows from the top; the engine is
/// left-handed with clockwise fronts and counts from the bottom. Everything is mirrored at x = 0:
///   places, normals, movements   (x, y, z)    <-> (-x, y, z)
///   turns                        (x, y, z, w) <-> (x, -y, -z, w)
///   triangles                    (a, b, c)    <-> (a, c, b)
///   coordinates                  (u, v)       <-> (u, 1 - v)
class GltfReader {
public:
    /// The bytes stay in use. Throws an InvalidArgumentError or a JsonError for bytes that are no such file,
    /// as all functions do for damage.
    explicit GltfReader(std::string_view bytes);

    const JsonData& Root() const { return m_root; }
    /// The entry of one of the file's lists, such as "nodes"; throws for a number outside of it.
    const JsonData& At(std::string_view list, int index) const;
    /// A member that is a list; empty when it's absent.
    static const std::vector<JsonData>& List(const JsonData& data, std::string_view name);
    /// A member that is the number of an entry; -1 when it's absent.
    static int Index(const JsonData& data, std::string_view name) { return data.GetValue(name, -1); }

    /// As numbers from whatever kind is stored, `components` for each entry; throws for any other shape.
    std::vector<float> Numbers(int accessor, int components) const;
    std::vector<uint32_t> Indices(int accessor) const;
    /// The file of a picture.
    std::string_view Picture(int image) const;

    std::vector<Vector3> Places(int accessor) const;
    std::vector<Quaternion> Turns(int accessor) const;
    static Vector3 Place(const float* numbers) { return {-numbers[0], numbers[1], numbers[2]}; }
    static Quaternion Turn(const float* numbers) {
        return Quaternion{numbers[0], -numbers[1], -numbers[2], numbers[3]}.Normalised();
    }

    /// Counts numbers against the most that a model may take. A short file can use one long list again and
    /// again.
    void Spend(size_t numbers) const;
    [[noreturn]] static void Refuse(const std::string& reason);

private:
    struct Entries {
        std::string_view bytes;
        size_t count, stride;
        int kind, components;
        bool normalised;
    };
    Entries EntriesOf(int accessor) const;
    std::string_view View(int bufferView) const;

    JsonData m_root;
    std::string_view m_bytes;
    mutable size_t m_left = size_t{64} << 20;
};

}  // namespace engine::model
