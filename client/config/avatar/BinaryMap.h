#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using IndexMap = std::map<int32_t, std::map<std::string, int32_t>>;

/// Reads a map from numbers to maps from texts to numbers, as the authoring tools' platform stores its
/// objects (MS-NRBF). None for a stored null. Throws a runtime_error for anything else: the bytes may name
/// any class, but nothing is ever made by a name.
std::optional<IndexMap> ReadBinaryMap(std::string_view bytes);

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
