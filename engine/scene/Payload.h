#pragma once

#include <any>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "engine/base/TypeName.h"

namespace engine {

/// What a message brings: nothing, or a value of any kind. Records travel as `std::shared_ptr<T>`, so that
/// all handlers see one object; scalars and text by value (a literal becomes a std::string).
class Payload {
public:
    Payload() = default;
    Payload(std::string_view text) : Payload(std::string(text)) {}
    Payload(const char* text) : Payload(std::string(text)) {}
    template <typename T>
    requires(!std::is_same_v<std::remove_cvref_t<T>, Payload>) Payload(T&& value)
        : m_value(std::forward<T>(value)), m_kind(&KindOf<std::remove_cvref_t<T>>) {}

    bool Empty() const { return !m_value.has_value(); }
    /// To be used like a pointer; none when the payload is of another kind. Numbers of all kinds are one: a
    /// uint32_t is read as an int32_t too, and one that doesn't fit leaves a log line.
    template <typename T>
    auto Get() const {
        if constexpr (IsNumber<T>)
            return Number<T>();
        else
            return std::any_cast<T>(&m_value);
    }
    /// The record, also as one of its bases; none when it is of another kind.
    template <typename T>
    std::shared_ptr<T> Record() const;
    /// Empty for no payload.
    std::string KindName() const { return m_kind ? m_kind->name() : std::string(); }

private:
    struct Kind {
        const std::string& (*name)();
        /// Of a number: a long double holds all that the others do.
        long double (*number)(const std::any& value);
        // Of a record.
        std::shared_ptr<const void> (*holder)(const std::any& value);
        void (*throwPointer)(const std::any& value);
    };

    template <typename T>
    static constexpr bool IsNumber = std::is_arithmetic_v<T> && !std::is_same_v<T, bool>;

    template <typename T>
    static constexpr Kind MakeKind(const T*) {
        if constexpr (IsNumber<T>)
            return {&TypeName<T>,
                    [](const std::any& value) -> long double { return std::any_cast<T>(value); }};
        else
            return {&TypeName<T>};
    }
    template <typename T>
    static constexpr Kind MakeKind(const std::shared_ptr<T>*) {
        using Pointer = std::shared_ptr<T>;
        return {&TypeName<Pointer>, nullptr,
                [](const std::any& value) -> std::shared_ptr<const void> {
                    return std::any_cast<Pointer>(value);
                },
                [](const std::any& value) { throw std::any_cast<const Pointer&>(value).get(); }};
    }
    template <typename T>
    static constexpr Kind KindOf = MakeKind(static_cast<const T*>(nullptr));

    template <typename T>
    std::optional<T> Number() const {
        if (const T* same = std::any_cast<T>(&m_value)) return *same;
        if (!m_kind || !m_kind->number) return std::nullopt;
        const long double number = m_kind->number(m_value);
        if (number >= std::numeric_limits<T>::lowest() && number <= std::numeric_limits<T>::max()) {
            const T result = static_cast<T>(number);
            if (std::is_floating_point_v<T> || result == number) return result;
        }
        ReportMisfit(TypeName<T>());
        return std::nullopt;
    }
    void ReportMisfit(const std::string& wanted) const;

    std::any m_value;
    const Kind* m_kind = nullptr;
};

template <typename T>
std::shared_ptr<T> Payload::Record() const {
    if (const auto* same = std::any_cast<std::shared_ptr<T>>(&m_value)) return *same;
    if (!m_kind || !m_kind->throwPointer) return nullptr;
    // Who reads and who wrote know nothing of each other's types; a catch clause alone finds the base then.
    try {
        m_kind->throwPointer(m_value);
    } catch (T* record) {
        return {m_kind->holder(m_value), record};
    } catch (...) {
    }
    return nullptr;
}

}  // namespace engine
