#include "engine/base/Settings.h"

#include <cerrno>
#include <cmath>
#include <fstream>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"

namespace engine {

namespace {

bool ParseValue(std::string_view text, bool& value) {
    value = EqualsIgnoringCase(text, "true") || text == "1";
    return value || EqualsIgnoringCase(text, "false") || text == "0";
}
bool ParseValue(std::string_view text, int& value) {
    const auto number = ParseInteger<int>(text);
    value = number.value_or(0);
    return number.has_value();
}
bool ParseValue(std::string_view text, double& value) {
    const auto number = ParseDouble(text);
    value = number.value_or(0);
    return number.has_value();
}
bool ParseValue(std::string_view text, std::string& value) {
    value = text;
    return true;
}

/// Returns whether a setting may have this value. Numbers must be positive; 0 is allowed only if it's the
/// default.
template <typename T>
bool IsAllowed(const T& value, const T& standard) {
    if constexpr (std::is_same_v<T, int> || std::is_same_v<T, double>)
        return std::isfinite(value) && (value > 0 || (value == 0 && standard == 0));
    else
        return true;
}

[[noreturn]] void ThrowUnknownSetting(std::string_view name) {
    throw InvalidArgumentError(Format("There is no setting \"{0}\"; --help lists them", name));
}

bool IsSwitch(std::string_view name) {
#define SETTING(kind, setting, value, help) \
    if (name == #setting) return std::is_same_v<kind, bool>;
    ENGINE_SETTINGS(SETTING)
#undef SETTING
    ThrowUnknownSetting(name);
}

}  // namespace

Settings& Settings::Get() {
    static Settings& settings = *new Settings;
    return settings;
}

void Settings::Set(std::string_view name, std::string_view value) {
    const auto assign = [&](auto& setting, const auto& standard) {
        auto read = setting;
        if (!ParseValue(value, read) || !IsAllowed(read, standard))
            throw InvalidArgumentError(Format("The setting {0} can't be \"{1}\"", name, value));
        setting = std::move(read);
    };
#define SETTING(kind, setting, value, help) \
    if (name == #setting) return assign(setting, kind(value));
    ENGINE_SETTINGS(SETTING)
#undef SETTING
    ThrowUnknownSetting(name);
}

void Settings::ReadCommandLine(const std::vector<std::string>& arguments) {
    for (size_t i = 0; i < arguments.size(); ++i) {
        std::string_view argument = arguments[i];
        const bool dashes = argument.starts_with("--");
        if (dashes) argument.remove_prefix(2);
        const size_t sign = argument.find('=');
        if (sign != argument.npos) {
            Set(argument.substr(0, sign), argument.substr(sign + 1));
            continue;
        }
        if (!dashes)
            throw InvalidArgumentError(
                Format("\"{0}\" isn't a setting; write --name value or name=value", argument));
        const std::string_view next = i + 1 < arguments.size() ? std::string_view(arguments[i + 1]) : "";
        bool ignored;
        if (IsSwitch(argument) && !ParseValue(next, ignored)) {
            Set(argument, "true");
        } else if (i + 1 < arguments.size() && !next.starts_with("--")) {
            Set(argument, next);
            ++i;
        } else {
            throw InvalidArgumentError(Format("--{0} needs a value", argument));
        }
    }
}

void Settings::ReadFile(const std::string& path) {
    std::ifstream file(path);
    if (!file) throw FileError::FromErrno(errno, path);
    for (std::string line; std::getline(file, line);) {
        const std::string_view text = Trim(line);
        if (text.empty()) continue;
        const size_t sign = text.find('=');
        if (sign == text.npos)
            throw InvalidArgumentError(Format("The line \"{0}\" doesn't have the form name=value", text));
        Set(Trim(text.substr(0, sign)), Trim(text.substr(sign + 1)));
    }
}

std::string Settings::Help() {
    std::string help;
#define SETTING(kind, setting, value, text)                                                         \
    help += Format("  --{0}{1} {2}", #setting, std::string(12 - sizeof #setting, ' '), text);       \
    if (const std::string standard = ToText(kind(value)); !standard.empty() && standard != "False") \
        help += Format(" ({0})", standard);                                                         \
    help += '\n';
    ENGINE_SETTINGS(SETTING)
#undef SETTING
    return help;
}

}  // namespace engine
