#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/scene/SceneObject.h"

namespace Telvo::APPFramework::Utility {

/// Lenient parsing that tells the log what it couldn't read, and small helpers. A missing text is one that
/// doesn't parse.
class Utils {
public:
    using Text = std::optional<std::string>;

    static int32_t TryParseInt(const Text& target);
    static int32_t TryParseIntDefault(const Text& target, int32_t defualt = 0);
    static uint64_t TryParseUlong(const Text& target);
    static int64_t TryParseLong(const Text& target);
    static float TryParseFloat(const Text& target);

    /// 0.4567 gives "45.7%".
    static std::string TryParsePerCent(float target);
    /// From the last child to the first.
    static void DestoryAllChild(engine::Transform* target);
    static bool IsNullOrEmpty(const Text& s) { return !s || s->empty(); }
};

}  // namespace Telvo::APPFramework::Utility
