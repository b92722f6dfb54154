#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// The index of each bone, by the avatar model's id and then by the bone's name.
using IndexMap = std::map<int32_t, std::map<std::string, int32_t>>;

/// Reads an IndexMap from MS-NRBF, the binary format in which the authoring tools store objects. Returns
/// std::nullopt for a stored null, and throws a std::runtime_error if the bytes contain anything else. Class
/// names in the bytes are never used to create objects, so files from unknown sources are safe to read.
std::optional<IndexMap> ReadBinaryMap(std::string_view bytes);

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
