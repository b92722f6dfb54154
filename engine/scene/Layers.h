#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace engine::layers {

/// Returns the number of the layer with this name, or -1 if there is none.
int ByName(std::string_view name);
const std::string& Name(int layer);
inline uint32_t Mask(int layer) { return layer < 0 ? 0 : 1u << layer; }
/// Returns the bit of the layer with this name, or 0 if there is none.
inline uint32_t Mask(std::string_view name) { return Mask(ByName(name)); }
constexpr uint32_t All = 0xFFFFFFFF;

}  // namespace engine::layers
