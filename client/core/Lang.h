#pragma once

#include <string>
#include <string_view>

#include "engine/base/OrderedMap.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// The texts of the windows that must work before anything is downloaded. Everything later takes its texts
/// from Localization.
///
///     Lang::Instance().FormatString("current_version", "2.5.1")
class Lang {
public:
    static const Lang& Instance();

    /// Empty for an unknown name.
    template <typename... Args>
    std::string FormatString(std::string_view name, const Args&... args) const {
        const std::string* text = langs.Find(std::string(name));
        return text ? engine::Format(*text, args...) : std::string();
    }
    /// Of an unknown name, the text under `defaultTips` as it is, or nothing when that is unknown too. Errors
    /// of the world servers go by the names of NetworkErrorCode.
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
