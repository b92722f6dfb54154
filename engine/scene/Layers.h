#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace engine::layers {

/// A layer's number, -1 when no layer has the name.
int ByName(std::string_view name);
const std::string& Name(int layer);
inline uint32_t Mask(int layer) { return layer < 0 ? 0 : 1u << layer; }
/// None when no layer has the name.
inline uint32_t Mask(std::string_view name) { return Mask(ByName(name)); }
constexpr uint32_t All = 0xFFFFFFFF;

}  // namespace engine::layers
