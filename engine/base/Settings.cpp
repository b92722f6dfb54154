#include "engine/base/Settings.h"

#include <cerrno>
#include <cmath>
#include <fstream>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"

namespace engine {

namespace {

/// The next four functions read `value` from `text`. They return false if `text` isn't valid for its type.
bool ParseValue(std::string_view text, bool& value) {
    const bool isTrue = EqualsIgnoringCase(text, "true") || text == "1";
    const bool isFalse = EqualsIgnoringCase(text, "false") || text == "0";
    value = isTrue;
    return isTrue || isFalse;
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

/// Returns whether a setting may have this value. Numbers must be positive. 0 is allowed only if it's the
/// default, as for `seconds`, where it means no limit.
template <typename T>
bool IsAllowed(const T& value, const T& defaultValue) {
    if constexpr (std::is_same_v<T, int> || std::is_same_v<T, double>)
        return std::isfinite(value) && (value > 0 || (value == 0 && defaultValue == 0));
    else
        return true;
}

[[noreturn]] void ThrowUnknownSetting(std::string_view name) {
    throw InvalidArgumentError(Format("There is no setting \"{0}\"; --help lists them", name));
}

/// Changes one setting, whose name is only needed for the error's text.
template <typename T>
void ChangeSetting(T& setting, std::string_view name, std::string_view text, const T& defaultValue) {
    T value{};
    const bool isValid = ParseValue(text, value) && IsAllowed(value, defaultValue);
    if (!isValid) throw InvalidArgumentError(Format("The setting {0} can't be \"{1}\"", name, text));
    setting = std::move(value);
}

/// Returns whether the setting is a bool, which needs no value on the command line. Throws an
/// InvalidArgumentError if no setting has this name.
bool IsSwitch(std::string_view name) {
#define SETTING(type, setting, defaultValue, help) \
    if (name == #setting) return std::is_same_v<type, bool>;
    ENGINE_SETTINGS(SETTING)
#undef SETTING
    ThrowUnknownSetting(name);
}

bool IsBool(std::string_view text) {
    bool value;
    return ParseValue(text, value);
}

/// Returns a setting's line in the list that `--help` prints.
std::string HelpLine(std::string_view name, std::string_view help, const std::string& defaultValue) {
    constexpr size_t NameWidth = 11;  // no setting has a longer name
    const std::string padding(NameWidth - name.size(), ' ');
    std::string line = Format("  --{0}{1} {2}", name, padding, help);

    // An empty text or a switch that is off goes without saying.
    const bool showsDefault = !defaultValue.empty() && defaultValue != "False";
    if (showsDefault) line += Format(" ({0})", defaultValue);
    line += '\n';
    return line;
}

}  // namespace

Settings& Settings::Get() {
    // Never destroyed, because the logger may read a setting until the process ends.
    static Settings& settings = *new Settings;
    return settings;
}

void Settings::Set(std::string_view name, std::string_view value) {
    // ENGINE_SETTINGS() expands to one `if` for each setting.
#define SETTING(type, setting, defaultValue, help)               \
    if (name == #setting) {                                      \
        ChangeSetting(setting, name, value, type(defaultValue)); \
        return;                                                  \
    }
    ENGINE_SETTINGS(SETTING)
#undef SETTING
    ThrowUnknownSetting(name);
}

void Settings::ReadCommandLine(const std::vector<std::string>& arguments) {
    for (size_t i = 0; i < arguments.size(); ++i) {
        std::string_view argument = arguments[i];
        const bool hasDashes = argument.starts_with("--");
        if (hasDashes) argument.remove_prefix(2);

        // --name=value or name=value
        const size_t equalsSign = argument.find('=');
        if (equalsSign != argument.npos) {
            Set(argument.substr(0, equalsSign), argument.substr(equalsSign + 1));
            continue;
        }
        if (!hasDashes)
            throw InvalidArgumentError(
                Format("\"{0}\" isn't a setting; write --name value or name=value", argument));

        // --name value, or just --name for a bool
        const bool hasNext = i + 1 < arguments.size();
        const std::string_view next = hasNext ? std::string_view(arguments[i + 1]) : "";
        const bool standsAlone = IsSwitch(argument) && !IsBool(next);
        if (standsAlone) {
            Set(argument, "true");
        } else if (hasNext && !next.starts_with("--")) {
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
        const size_t equalsSign = text.find('=');
        if (equalsSign == text.npos)
            throw InvalidArgumentError(Format("The line \"{0}\" doesn't have the form name=value", text));
        Set(Trim(text.substr(0, equalsSign)), Trim(text.substr(equalsSign + 1)));
    }
}

std::string Settings::Help() {
    std::string help;
    // ENGINE_SETTINGS() expands to one statement for each setting.
#define SETTING(type, setting, defaultValue, text) \
    help += HelpLine(#setting, text, ToText(type(defaultValue)));
    ENGINE_SETTINGS(SETTING)
#undef SETTING
    return help;
}

}  // namespace engine
