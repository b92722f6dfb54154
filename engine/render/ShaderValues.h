#pragma once

#include <span>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Matrix.h"
#include "engine/render/PropertyName.h"

namespace engine {

class Texture;

/// Named values for shaders: what a material, a property block and the globals hold.
///
/// A number reads as float or integer, whichever way it was written. A value that was never set reads as
/// zero, and a texture as none.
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
    /// None is a value too: it reads black in the shader and hides a global.
    void SetTexture(PropertyName name, Asset<Texture> texture);

    float GetFloat(PropertyName name) const;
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

    // --- For those who hand values to shaders

    struct Entry {
        PropertyName name;
        Kind kind;
        /// Elements of an array; 1 for a single value.
        uint32_t count;
        /// Where the numbers or the texture stand, and how many numbers fit there.
        uint32_t place, room;
    };
    const std::vector<Entry>& Entries() const { return m_entries; }
    /// Another number whenever an entry came, went or changed its kind or size; until then all values stay
    /// where they are in memory. Values with equal numbers are copies of each other.
    uint32_t Layout() const { return m_layout; }
    /// Another number whenever one of the numbers may have changed; textures don't count.
    uint32_t Version() const { return m_version; }
    const Entry* Find(PropertyName name) const {
        for (const Entry& entry : m_entries) {
            if (entry.name == name) return &entry;
        }
        return nullptr;
    }
    /// An integer stands here by its bits.
    const float* Numbers(const Entry& entry) const { return m_numbers.data() + entry.place; }
    const Asset<Texture>& TextureOf(const Entry& entry) const { return m_textures[entry.place]; }

private:
    Entry& Place(PropertyName name, Kind kind, uint32_t count);
    void FreePlace(const Entry& entry);
    void SetNumbers(PropertyName name, Kind kind, const float* values, size_t width, size_t count);

    std::vector<Entry> m_entries;
    std::vector<float> m_numbers;
    std::vector<Asset<Texture>> m_textures;
    void ChangeLayout();
    uint32_t m_layout = 0, m_version = 0;
};

/// Values that a renderer puts over those of its materials; applied by copy, so one block serves many
/// renderers.
class PropertyBlock : public ShaderValues {};

/// The values that every shader sees unless its material or a property block has one of that name.
ShaderValues& ShaderGlobals();

}  // namespace engine
