#include "client/framework/Utils.h"

#include <cmath>
#include <cstdio>

#include "client/framework/LoggerUtils.h"
#include "engine/base/Text.h"

namespace Telvo::APPFramework::Utility {

namespace {

template <typename T>
T OrComplain(std::optional<T> parsed, const Utils::Text& target, const char* complaint, T fallback = 0) {
    if (parsed) return *parsed;
    LoggerUtils::LogError(complaint + target.value_or(""));
    return fallback;
}

}  // namespace

int32_t Utils::TryParseInt(const Text& target) {
    return OrComplain(engine::ParseInteger<int32_t>(target.value_or("")), target, "@WARNING ParseIntError：");
}

int32_t Utils::TryParseIntDefault(const Text& target, int32_t defualt) {
    return OrComplain(engine::ParseInteger<int32_t>(target.value_or("")), target,
                      "@WARNING ParseIntError:", defualt);
}

uint64_t Utils::TryParseUlong(const Text& target) {
    return OrComplain(engine::ParseInteger<uint64_t>(target.value_or("")), target, "@WARNING ParseIntError");
}

int64_t Utils::TryParseLong(const Text& target) {
    return OrComplain(engine::ParseInteger<int64_t>(target.value_or("")), target,
                      "@WARNING TryParseLongError");
}

float Utils::TryParseFloat(const Text& target) {
    return OrComplain(engine::ParseFloat(target.value_or("")), target, "@WARNING ParseFloatError");
}

std::string Utils::TryParsePerCent(float target) {
    // Half away from zero, as people round.
    const double tenths = std::round(static_cast<double>(target) * 1000);
    char text[64];
    std::snprintf(text, sizeof text, "%.0f", std::abs(tenths));
    std::string digits = text;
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
