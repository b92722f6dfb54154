#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// JSON as the collector wants it: pure ASCII, with a blank behind each comma.
struct JSONHelper {
    static std::string JsonEncode(const engine::JsonData& value);
    /// None for text that isn't JSON.
    static std::optional<engine::JsonData> JsonDecode(std::string_view text);
    /// With its quotes.
    static std::string Quote(std::string_view text);
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
