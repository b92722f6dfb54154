#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace engine::layers {

/// A layer's number, -1 when no layer has the name.
int ByName(std::string_view name);
const std::string& Name(int layer);
inline uint32_t Mask(int layer) { return layer < 0 ? 0 : 1u << layer; }
constexpr uint32_t All = 0xFFFFFFFF;

}  // namespace engine::layers
