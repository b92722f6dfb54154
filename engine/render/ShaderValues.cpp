#include "engine/render/ShaderValues.h"

#include <algorithm>
#include <atomic>
#include <bit>

#include "engine/render/Texture.h"

namespace engine {

namespace {

/// Returns how many numbers a single value of this kind has.
constexpr uint32_t ComponentCount(ShaderValues::Kind kind) {
    switch (kind) {
        case ShaderValues::Kind::Vector:
            return 4;
        case ShaderValues::Kind::Matrix:
            return 16;
        case ShaderValues::Kind::Texture:
            return 0;
        default:
            return 1;
    }
}

/// The last version that was given to any ShaderValues. They share one counter, so that two objects never get
/// the same version.
std::atomic<uint32_t> g_lastVersion = 0;

}  // namespace

ShaderValues& ShaderGlobals() {
    static ShaderValues& globals = *new ShaderValues;
    return globals;
}

/// Makes the prepared passes of materials look up the values again, because these may have moved in memory.
void ShaderValues::MarkLayoutChanged() { m_layout = m_version = ++g_lastVersion; }

/// Returns the entry of that name, with room for `count` elements of that kind. Adds it if it's missing.
ShaderValues::Entry& ShaderValues::FindOrAdd(PropertyName name, Kind kind, uint32_t count) {
    const auto found = std::ranges::find(m_entries, name, &Entry::name);
    Entry* entry = found == m_entries.end() ? nullptr : &*found;
    if (entry && entry->kind == kind && entry->count == count) return *entry;
    MarkLayoutChanged();

    // Reuse the entry's memory if the new value fits there. Textures have a list of their own, and all
    // numbers share another one.
    const bool isTexture = kind == Kind::Texture;
    const uint32_t size = isTexture ? 1 : ComponentCount(kind) * count;
    const bool fits = entry && isTexture == (entry->kind == Kind::Texture) && size <= entry->capacity;
    if (!fits) {
        if (entry)
            EraseValue(*entry);
        else
            entry = &m_entries.emplace_back(
                Entry{.name = name, .kind = kind, .count = 0, .index = 0, .capacity = 0});

        entry->index = static_cast<uint32_t>(isTexture ? m_textures.size() : m_numbers.size());
        entry->capacity = size;
        if (isTexture)
            m_textures.emplace_back();
        else
            m_numbers.resize(m_numbers.size() + size);
    }
    entry->kind = kind;
    entry->count = count;
    return *entry;
}

/// Removes the entry's numbers or texture, and moves up those that follow. The entry itself stays.
void ShaderValues::EraseValue(const Entry& erased) {
    const bool isTexture = erased.kind == Kind::Texture;
    const uint32_t index = erased.index, size = erased.capacity;
    if (isTexture)
        m_textures.erase(m_textures.begin() + index);
    else
        m_numbers.erase(m_numbers.begin() + index, m_numbers.begin() + index + size);

    for (Entry& entry : m_entries) {
        const bool isInSameList = (entry.kind == Kind::Texture) == isTexture;
        if (isInSameList && entry.index > index) entry.index -= size;
    }
}

/// Sets `count` elements with `width` numbers each.
void ShaderValues::SetNumbers(PropertyName name, Kind kind, const float* values, size_t width, size_t count) {
    const Entry& entry = FindOrAdd(name, kind, static_cast<uint32_t>(count));
    std::copy_n(values, width * count, m_numbers.data() + entry.index);
    m_version = ++g_lastVersion;
}

void ShaderValues::SetInteger(PropertyName name, int32_t value) {
    const float bits = std::bit_cast<float>(value);
    SetNumbers(name, Kind::Integer, &bits, 1, 1);
}

void ShaderValues::SetTexture(PropertyName name, Asset<Texture> texture) {
    m_textures[FindOrAdd(name, Kind::Texture, 1).index] = std::move(texture);
}

float ShaderValues::GetFloat(PropertyName name) const {
    const Entry* entry = Find(name);
    const bool hasNumber = entry && entry->kind != Kind::Texture && entry->count > 0;
    if (!hasNumber) return 0;
    const float number = *Numbers(*entry);
    return entry->kind == Kind::Integer ? static_cast<float>(std::bit_cast<int32_t>(number)) : number;
}

int32_t ShaderValues::GetInteger(PropertyName name) const {
    const Entry* entry = Find(name);
    if (entry && entry->kind == Kind::Integer) return std::bit_cast<int32_t>(*Numbers(*entry));

    // The lowest and the highest float that fit into the result.
    constexpr float Lowest = -2147483648.0f, Highest = 2147483520.0f;
    return static_cast<int32_t>(std::clamp(GetFloat(name), Lowest, Highest));
}

Vector4 ShaderValues::GetVector(PropertyName name) const {
    const Entry* entry = Find(name);
    const bool hasVector = entry && entry->count > 0 && ComponentCount(entry->kind) >= 4;
    // A single number becomes the first component.
    if (!hasVector) return {GetFloat(name), 0, 0, 0};
    const float* n = Numbers(*entry);
    return {n[0], n[1], n[2], n[3]};
}

Colour ShaderValues::GetColour(PropertyName name) const {
    const Vector4 v = GetVector(name);
    return {v.x, v.y, v.z, v.w};
}

std::vector<Vector4> ShaderValues::GetVectors(PropertyName name) const {
    const Entry* entry = Find(name);
    if (!entry || entry->kind != Kind::Vector) return {};
    std::vector<Vector4> values(entry->count);
    if (!values.empty()) std::copy_n(Numbers(*entry), 4 * values.size(), &values.data()->x);
    return values;
}

std::vector<Matrix> ShaderValues::GetMatrices(PropertyName name) const {
    const Entry* entry = Find(name);
    if (!entry || entry->kind != Kind::Matrix) return {};
    std::vector<Matrix> values(entry->count);
    for (size_t i = 0; i < values.size(); ++i) std::copy_n(Numbers(*entry) + 16 * i, 16, values[i].m);
    return values;
}

Asset<Texture> ShaderValues::GetTexture(PropertyName name) const {
    const Entry* entry = Find(name);
    return entry && entry->kind == Kind::Texture ? TextureOf(*entry) : nullptr;
}

void ShaderValues::Remove(PropertyName name) {
    const auto found = std::ranges::find(m_entries, name, &Entry::name);
    if (found == m_entries.end()) return;
    EraseValue(*found);
    m_entries.erase(found);
    MarkLayoutChanged();
}

void ShaderValues::Clear() {
    if (!m_entries.empty()) MarkLayoutChanged();
    m_entries.clear();
    m_numbers.clear();
    m_textures.clear();
}

}  // namespace engine
