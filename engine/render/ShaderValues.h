#pragma once

#include <span>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Matrix.h"
#include "engine/render/PropertyName.h"

namespace engine {

class Texture;

/// Named values for shaders. Materials, property blocks and ShaderGlobals() are such lists of values.
///
/// A number can be read as float or integer, regardless of how it was set. A value that was never set reads
/// as zero, and a texture as null.
class ShaderValues {
public:
    enum class Kind : uint8_t { Float, Integer, Vector, Matrix, Texture };

    void SetFloat(PropertyName name, float value) { SetNumbers(name, Kind::Float, &value, 1, 1); }
    void SetInteger(PropertyName name, int32_t value);
    void SetVector(PropertyName name, Vector4 value) { SetNumbers(name, Kind::Vector, &value.x, 4, 1); }
    void SetColour(PropertyName name, Colour value) { SetNumbers(name, Kind::Vector, &value.r, 4, 1); }
    void SetMatrix(PropertyName name, const Matrix& value) { SetNumbers(name, Kind::Matrix, value.m, 16, 1); }
    void SetFloats(PropertyName name, std::span<const float> values) {
        SetNumbers(name, Kind::Float, values.data(), 1, values.size());
    }
    void SetVectors(PropertyName name, std::span<const Vector4> values) {
        SetNumbers(name, Kind::Vector, &values.data()->x, 4, values.size());
    }
    void SetMatrices(PropertyName name, std::span<const Matrix> values) {
        SetNumbers(name, Kind::Matrix, values.data()->m, 16, values.size());
    }
    /// Null is also a value: shaders read it as black, and it hides a global texture of the same name.
    void SetTexture(PropertyName name, Asset<Texture> texture);

    float GetFloat(PropertyName name) const;
    /// Returns the value as an integer. Other numbers are truncated, and limited to what fits.
    int32_t GetInteger(PropertyName name) const;
    Vector4 GetVector(PropertyName name) const;
    Colour GetColour(PropertyName name) const;
    std::vector<Vector4> GetVectors(PropertyName name) const;
    std::vector<Matrix> GetMatrices(PropertyName name) const;
    Asset<Texture> GetTexture(PropertyName name) const;

    bool Has(PropertyName name) const { return Find(name) != nullptr; }
    void Remove(PropertyName name);
    void Clear();
    bool Empty() const { return m_entries.empty(); }

    // --- For code that passes values to shaders

    struct Entry {
        PropertyName name;
        Kind kind;
        /// Number of elements in an array; 1 for a single value.
        uint32_t count;
        /// `index`: where the entry's numbers begin in `m_numbers`, or where its texture is in `m_textures`.
        /// `capacity`: how many numbers fit there; 1 for a texture.
        uint32_t index, capacity;
    };
    const std::vector<Entry>& Entries() const { return m_entries; }
    /// Returns a number that changes when an entry is added or removed, or gets another kind or size. Until
    /// then, all values stay at the same place in memory. Two objects with the same number have the same
    /// layout, since one is a copy of the other or both are empty.
    uint32_t LayoutVersion() const { return m_layout; }
    /// Returns a number that changes whenever a numeric value may have changed. Textures don't count.
    uint32_t Version() const { return m_version; }
    const Entry* Find(PropertyName name) const {
        for (const Entry& entry : m_entries) {
            if (entry.name == name) return &entry;
        }
        return nullptr;
    }
    /// Returns the numbers of an entry. Integers are stored as the bits of a float.
    const float* Numbers(const Entry& entry) const { return m_numbers.data() + entry.index; }
    const Asset<Texture>& TextureOf(const Entry& entry) const { return m_textures[entry.index]; }

private:
    void MarkLayoutChanged();
    Entry& FindOrAdd(PropertyName name, Kind kind, uint32_t count);
    void EraseValue(const Entry& entry);
    void SetNumbers(PropertyName name, Kind kind, const float* values, size_t width, size_t count);

    std::vector<Entry> m_entries;
    std::vector<float> m_numbers;
    std::vector<Asset<Texture>> m_textures;
    uint32_t m_layout = 0, m_version = 0;
};

/// Values of a renderer that override those of its materials. Renderers copy them, so one block can be used
/// for many renderers.
class PropertyBlock : public ShaderValues {};

/// Returns the global values. Shaders read them unless the material or a property block has a
/// value of that name.
ShaderValues& ShaderGlobals();

}  // namespace engine
