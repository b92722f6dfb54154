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

/// The content of a message: nothing, or a value of any type. Pass an object as `std::shared_ptr<T>`, so that
/// all handlers get the same one. Numbers and texts are copied; string literals become std::string.
class Payload {
public:
    Payload() = default;
    Payload(std::string_view text) : Payload(std::string(text)) {}
    Payload(const char* text) : Payload(std::string(text)) {}
    template <typename T>
    requires(!std::is_same_v<std::remove_cvref_t<T>, Payload>) Payload(T&& value)
        : m_value(std::forward<T>(value)), m_kind(&KindOf<std::remove_cvref_t<T>>) {}

    bool Empty() const { return !m_value.has_value(); }
    /// Returns a pointer to the value, or null if the value has another type than T.
    ///
    /// If T is a number type, returns a std::optional instead, and converts between number types, for example
    /// from uint32_t to int32_t. If the number doesn't fit into a T, logs an error and returns
    /// `std::nullopt`.
    template <typename T>
    auto Get() const {
        if constexpr (IsNumber<T>)
            return Number<T>();
        else
            return std::any_cast<T>(&m_value);
    }
    /// Returns the payload if it is a `std::shared_ptr` to an object of class T or of a class derived from T.
    /// Otherwise returns null.
    template <typename T>
    std::shared_ptr<T> GetShared() const;
    /// Returns the name of the value's type; an empty text if there is no value.
    std::string KindName() const { return m_kind ? m_kind->name() : std::string(); }

private:
    struct Kind {
        const std::string& (*name)() = nullptr;
        /// Only for numbers: reads the value. A long double can hold the values of all other number types.
        long double (*number)(const std::any& value) = nullptr;
        // Only for payloads that are a `std::shared_ptr`; see GetShared(). `sharedPointer` returns a copy of
        // it, which keeps the object alive. `throwPointer` throws a plain pointer to the object.
        std::shared_ptr<const void> (*sharedPointer)(const std::any& value) = nullptr;
        void (*throwPointer)(const std::any& value) = nullptr;
    };

    template <typename T>
    static constexpr bool IsNumber = std::is_arithmetic_v<T> && !std::is_same_v<T, bool>;

    template <typename T>
    static constexpr Kind MakeKind(const T*) {
        if constexpr (IsNumber<T>)
            return {.name = &TypeName<T>,
                    .number = [](const std::any& value) -> long double { return std::any_cast<T>(value); }};
        else
            return {.name = &TypeName<T>};
    }
    template <typename T>
    static constexpr Kind MakeKind(const std::shared_ptr<T>*) {
        using Pointer = std::shared_ptr<T>;
        // GetShared() catches what `throwPointer` throws, to find out whether the object has the wanted type.
        return {
            .name = &TypeName<Pointer>,
            .sharedPointer = [](const std::any& value) -> std::shared_ptr<const void> {
                return std::any_cast<Pointer>(value);
            },
            .throwPointer = [](const std::any& value) { throw std::any_cast<const Pointer&>(value).get(); }};
    }
    template <typename T>
    static constexpr Kind KindOf = MakeKind(static_cast<const T*>(nullptr));

    template <typename T>
    std::optional<T> Number() const {
        if (const T* exact = std::any_cast<T>(&m_value)) return *exact;
        const bool isNumber = m_kind && m_kind->number;
        if (!isNumber) return std::nullopt;

        const long double number = m_kind->number(m_value);
        const bool isInRange =
            number >= std::numeric_limits<T>::lowest() && number <= std::numeric_limits<T>::max();
        if (isInRange) {
            const T result = static_cast<T>(number);
            // A fraction doesn't fit into an integer. Floating-point types may round.
            const bool fits = std::is_floating_point_v<T> || result == number;
            if (fits) return result;
        }
        LogOutOfRange(TypeName<T>());
        return std::nullopt;
    }
    void LogOutOfRange(const std::string& wanted) const;

    std::any m_value;
    const Kind* m_kind = nullptr;
};

template <typename T>
std::shared_ptr<T> Payload::GetShared() const {
    if (const auto* exact = std::any_cast<std::shared_ptr<T>>(&m_value)) return *exact;
    const bool isSharedPointer = m_kind && m_kind->throwPointer;
    if (!isSharedPointer) return nullptr;

    // Throw the pointer to find out whether T is a base class of the object's class: `catch (T*)` also
    // catches pointers to derived classes. A cast isn't possible, since no code here knows both classes.
    try {
        m_kind->throwPointer(m_value);
    } catch (T* object) {
        return {m_kind->sharedPointer(m_value), object};
    } catch (...) {
        // The object is no T.
    }
    return nullptr;
}

}  // namespace engine
