#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Reads JSON, and writes it in the format of the analytics server: only ASCII characters, and a space after
/// each comma.
struct JSONHelper {
    static std::string JsonEncode(const engine::JsonData& value);
    /// Returns std::nullopt if the text isn't valid JSON.
    static std::optional<engine::JsonData> JsonDecode(std::string_view text);
    /// Returns the text as a JSON string, with quotes around it.
    static std::string Quote(std::string_view text);
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
