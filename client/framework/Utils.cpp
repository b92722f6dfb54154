#include "client/framework/Utils.h"

#include <cmath>

#include "client/framework/LoggerUtils.h"

namespace Telvo::APPFramework::Utility {

template <typename T>
T Utils::Parse(const Target& target, const char* complaint, T fallback) {
    if (target.m_nothing) return fallback;
    const std::string text = target.m_text.value_or("");
    std::optional<T> parsed;
    if constexpr (std::is_floating_point_v<T>)
        parsed = engine::ParseFloat(text);
    else
        parsed = engine::ParseInteger<T>(text);
    if (!parsed) LoggerUtils::LogError(complaint + text);
    return parsed.value_or(fallback);
}

int32_t Utils::TryParseInt(const Target& target) {
    return Parse<int32_t>(target, "@WARNING ParseIntError：");
}
int32_t Utils::TryParseIntDefault(const Target& target, int32_t defualt) {
    return Parse<int32_t>(target, "@WARNING ParseIntError:", defualt);
}
uint64_t Utils::TryParseUlong(const Target& target) {
    return Parse<uint64_t>(target, "@WARNING ParseIntError");
}
int64_t Utils::TryParseLong(const Target& target) {
    return Parse<int64_t>(target, "@WARNING TryParseLongError");
}
float Utils::TryParseFloat(const Target& target) { return Parse<float>(target, "@WARNING ParseFloatError"); }

std::string Utils::TryParsePerCent(float target) {
    // Round halves away from zero, as people expect.
    const double tenths = std::round(static_cast<double>(target) * 1000);
    std::string digits = engine::ToText(std::abs(tenths), 0);
    if (digits.size() < 2) digits.insert(0, "0");
    digits.insert(digits.size() - 1, ".");
    return (tenths < 0 ? "-" : "") + digits + "%";
}

void Utils::DestoryAllChild(engine::Transform* target) {
    if (!target) return;
    engine::SceneObject& owner = target->Owner();
    for (size_t i = owner.ChildCount(); i-- > 0;) owner.Child(i).Destroy();
}

}  // namespace Telvo::APPFramework::Utility
