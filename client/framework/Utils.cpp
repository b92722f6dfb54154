#include "client/framework/Utils.h"

#include <cmath>

#include "client/framework/LoggerUtils.h"

namespace Telvo::APPFramework::Utility {

/// Returns the number that `target` contains. This can be a text, or another value whose text is parsed, such
/// as a JSON node. If the text isn't a number, logs `errorText` and returns `fallback`. For a null pointer to
/// another value than a text, returns `fallback` without logging anything.
template <typename T>
T Utils::Parse(const Target& target, const char* errorText, T fallback) {
    if (target.m_isNullObject) return fallback;

    const std::string text = target.m_text.value_or("");
    std::optional<T> parsed;
    if constexpr (std::is_floating_point_v<T>)
        parsed = engine::ParseFloat(text);
    else
        parsed = engine::ParseInteger<T>(text);

    if (!parsed) LoggerUtils::LogError(errorText + text);
    return parsed.value_or(fallback);
}

int32_t Utils::TryParseInt(const Target& target) {
    return Parse<int32_t>(target, "@WARNING ParseIntError：");
}
int32_t Utils::TryParseIntDefault(const Target& target, int32_t fallback) {
    return Parse<int32_t>(target, "@WARNING ParseIntError:", fallback);
}
uint64_t Utils::TryParseUlong(const Target& target) {
    return Parse<uint64_t>(target, "@WARNING ParseIntError");
}
int64_t Utils::TryParseLong(const Target& target) {
    return Parse<int64_t>(target, "@WARNING TryParseLongError");
}
float Utils::TryParseFloat(const Target& target) { return Parse<float>(target, "@WARNING ParseFloatError"); }

/// Despite its name, formats a ratio instead of parsing one.
std::string Utils::TryParsePerCent(float ratio) {
    // Round to tenths of a percent. Halves are rounded away from zero, as people expect.
    const double tenths = std::round(static_cast<double>(ratio) * 1000);
    // A negative ratio may have been rounded to zero, which gets no sign.
    const char* sign = tenths < 0 ? "-" : "";

    // Insert the point before the last digit: "457" becomes "45.7", and "5" becomes "0.5".
    std::string digits = engine::ToText(std::abs(tenths), /*decimals=*/0);
    if (digits.size() < 2) digits.insert(0, "0");
    digits.insert(digits.size() - 1, ".");
    return sign + digits + "%";
}

void Utils::DestoryAllChild(engine::Transform* target) {
    if (!target) return;
    engine::SceneObject& owner = target->Owner();
    // Begin with the last child: Destroy() also removes the child from the list.
    for (size_t i = owner.ChildCount(); i-- > 0;) owner.Child(i).Destroy();
}

}  // namespace Telvo::APPFramework::Utility
