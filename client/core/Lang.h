#pragma once

#include <string>
#include <string_view>

#include "engine/base/OrderedMap.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Built-in texts. Unlike the texts of Localization, they are available before anything has been downloaded.
///
///     Lang::Instance().FormatString("current_version", "2.5.1")
class Lang {
public:
    static const Lang& Instance();

    /// Returns the text with this name and fills in `args`. Returns an empty text if the name is unknown.
    template <typename... Args>
    std::string FormatString(std::string_view name, const Args&... args) const {
        const std::string* text = langs.Find(std::string(name));
        return text ? engine::Format(*text, args...) : std::string();
    }
    /// Returns the error text with this name and fills in `args`. If the name is unknown, returns the text
    /// named `defaultTips` without filling in anything, or an empty text if there is none. For errors of the
    /// world servers, `name` is the name of the NetworkErrorCode.
    template <typename... Args>
    std::string FormatErrorString(std::string_view name, std::string_view defaultTips,
                                  const Args&... args) const {
        if (const std::string* text = error_langs.Find(std::string(name)))
            return engine::Format(*text, args...);
        const std::string* text = error_langs.Find(std::string(defaultTips));
        return text ? *text : std::string();
    }

    using Table = engine::OrderedMap<std::string, std::string>;
    Table langs;
    Table error_langs;

private:
    Lang();
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
