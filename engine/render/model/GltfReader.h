#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/JsonData.h"
#include "engine/base/Quaternion.h"
#include "engine/base/Vector.h"

namespace engine::model {

/// Reads the lists and numbers of a binary glTF file, and checks that they lie within the file. Files that
/// refer to other files are refused.
///
/// glTF is right-handed, has counter-clockwise front faces and counts texture rows from the top. The engine
/// is left-handed, has clockwise front faces and counts texture rows from the bottom. So everything is
/// mirrored at x = 0:
///   positions, normals, offsets   (x, y, z)    <-> (-x, y, z)
///   rotations                     (x, y, z, w) <-> (x, -y, -z, w)
///   triangles                     (a, b, c)    <-> (a, c, b)
///   texture coordinates           (u, v)       <-> (u, 1 - v)
class GltfReader {
public:
    /// `bytes` must outlive the reader. Throws an InvalidArgumentError or a JsonError if this isn't a binary
    /// glTF file. All other functions throw the same errors if the file is damaged.
    explicit GltfReader(std::string_view bytes);

    const JsonData& Root() const { return m_root; }
    /// Returns an entry of one of the file's lists, such as "nodes". Throws if the index is out of range.
    const JsonData& At(std::string_view list, int index) const;
    /// Returns the list that `data` has under this name, or an empty list if there is none.
    static const std::vector<JsonData>& List(const JsonData& data, std::string_view name);
    /// Returns the index that `data` has under this name, or -1 if there is none. It's an index into one of
    /// the file's lists.
    static int Index(const JsonData& data, std::string_view name) { return data.GetValue(name, -1); }

    /// Reads a list of numbers as floats, whatever type they have in the file. Throws unless each entry has
    /// `components` numbers.
    std::vector<float> Numbers(int accessor, int components) const;
    std::vector<uint32_t> Indices(int accessor) const;
    /// Returns the bytes of an embedded image file, such as a PNG.
    std::string_view ImageBytes(int image) const;

    /// Positions() also reads normals and offsets. It and Rotations() mirror them as described above.
    std::vector<Vector3> Positions(int accessor) const;
    std::vector<Quaternion> Rotations(int accessor) const;
    static Vector3 ConvertPosition(const float* numbers) { return {-numbers[0], numbers[1], numbers[2]}; }
    static Quaternion ConvertRotation(const float* numbers) {
        return Quaternion{numbers[0], -numbers[1], -numbers[2], numbers[3]}.Normalised();
    }

    /// Counts numbers towards the limit for a model, and throws once it's exceeded. Even a short file could
    /// take a lot of memory, by using the same long list again and again.
    void CountTowardsSizeLimit(size_t numbers) const;
    [[noreturn]] static void ThrowError(const std::string& reason);

private:
    /// A list of numbers or vectors in the file.
    struct Entries {
        /// Begins with the first entry.
        std::string_view bytes;
        /// `stride`: bytes from the start of one entry to the start of the next.
        size_t count, stride;
        /// `kind`: type of the numbers, as in the file. `components`: how many numbers an entry has.
        int kind, components;
        /// True if integers stand for fractions of the largest value of their type.
        bool normalised;
    };
    Entries EntriesOf(int accessor) const;
    std::string_view BufferViewBytes(int bufferView) const;

    JsonData m_root;
    /// The file's data, without the description.
    std::string_view m_bytes;
    /// How many more numbers CountTowardsSizeLimit() allows.
    mutable size_t m_numbersLeft = size_t{64} << 20;
};

}  // namespace engine::model
