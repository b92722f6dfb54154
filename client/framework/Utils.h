#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <type_traits>

#include "engine/base/Text.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::APPFramework::Utility {

/// Small helpers, mostly for parsing numbers. If a text isn't a number, the parsing functions log that and
/// return a default.
class Utils {
public:
    using Text = std::optional<std::string>;

    /// A value to parse: a text, or something that is converted to text first, such as a number or a JSON
    /// node.
    ///
    /// If the text is null or isn't a number, the parsing functions log an error and return the default. For
    /// a null pointer to another value, they return the default without an error.
    class Target {
    public:
        Target() = default;
        Target(Text text) : m_text(std::move(text)) {}
        Target(std::string text) : m_text(std::move(text)) {}
        Target(const char* text) : m_text(text ? Text(text) : Text()) {}
        template <typename T>
        requires(!std::is_convertible_v<const T&, Text> && !std::is_pointer_v<T>) Target(const T& thing)
            : m_text(TextOf(thing)) {}
        template <typename T>
        Target(const T* thing) : m_isNullObject(!thing) {
            if (thing) m_text = TextOf(*thing);
        }

    private:
        friend class Utils;

        /// Returns the text from which the number is parsed.
        template <typename T>
        static std::string TextOf(const T& thing) {
            if constexpr (requires { engine::ToText(thing); })
                return engine::ToText(thing);
            else
                return thing.ToString();
        }

        Text m_text;
        /// Whether the value was a null pointer to something other than a text.
        bool m_isNullObject = false;
    };

    static int32_t TryParseInt(const Target& target);
    static int32_t TryParseIntDefault(const Target& target, int32_t fallback = 0);
    static uint64_t TryParseUlong(const Target& target);
    static int64_t TryParseLong(const Target& target);
    static float TryParseFloat(const Target& target);

    /// Formats a ratio as a percentage with one decimal: 0.4567 gives "45.7%".
    static std::string TryParsePerCent(float ratio);
    /// Destroys all children, from the last to the first.
    static void DestoryAllChild(engine::Transform* target);
    static bool IsNullOrEmpty(const Text& s) { return !s || s->empty(); }

private:
    template <typename T>
    static T Parse(const Target& target, const char* errorText, T fallback = 0);
};

}  // namespace Telvo::APPFramework::Utility
