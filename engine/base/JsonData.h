#pragma once

#include <concepts>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace engine {

class JsonError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// A JSON value: objects keep the order of their members, numbers keep their kind.
///
/// Beside the strict readers (As..., At), which throw a JsonError for a value of another kind, stand lenient
/// ones (To..., GetValue), which never fail for what a server or a file may send: they fall back to parsing
/// the node's text form. A JSON null is a member that is present and whose node is none.
class JsonData {
public:
    enum class Kind {
        None = 0,
        Object = 1,
        Array = 2,
        String = 3,
        Int = 4,
        Long = 5,
        Double = 6,
        Boolean = 7
    };
    using Member = std::pair<std::string, JsonData>;

    JsonData() = default;
    JsonData(std::nullptr_t) {}
    /// A whole number becomes an Int when it fits in 32 bits, else a Long; ids above the signed range stay
    /// exact. A template, so that no pointer turns into a flag.
    template <std::integral T>
    JsonData(T value) {
        if constexpr (std::is_same_v<T, bool>)
            SetBool(value);
        else if constexpr (std::is_signed_v<T>)
            SetSigned(value);
        else
            SetUnsigned(value);
    }
    JsonData(double value);
    /// Writes the float's own shortest text, not that of the wider number.
    JsonData(float value);
    JsonData(std::string value);
    JsonData(std::string_view value) : JsonData(std::string(value)) {}
    JsonData(const char* value) : JsonData(std::string(value)) {}
    JsonData(const JsonData& other);
    JsonData(JsonData&& other) noexcept
        : m_kind(std::exchange(other.m_kind, Kind::None)),
          m_unsigned(other.m_unsigned),
          m_single(other.m_single),
          m_value(other.m_value) {}
    JsonData& operator=(JsonData other) noexcept {
        Swap(other);
        return *this;
    }
    ~JsonData() {
        if (m_kind >= Kind::Object && m_kind <= Kind::String) Free();
    }

    static JsonData Object();
    static JsonData Array();

    /// Throws a JsonError with the place for text that isn't JSON or nests deeper than 256 levels. The last
    /// of several members with one name counts, at the place of the first.
    static JsonData Parse(std::string_view text);
    /// Compact, Chinese as it is; a whole double gets ".0", one that is no number becomes null, and damaged
    /// UTF-8 is repaired.
    std::string Write() const;
    void WriteTo(std::string& out) const;

    Kind GetKind() const { return m_kind; }
    bool IsNone() const { return m_kind == Kind::None; }
    bool IsObject() const { return m_kind == Kind::Object; }
    bool IsArray() const { return m_kind == Kind::Array; }
    bool IsString() const { return m_kind == Kind::String; }
    bool IsNumber() const { return m_kind == Kind::Int || m_kind == Kind::Long || m_kind == Kind::Double; }

    /// Members or elements; 0 for any other kind.
    size_t Count() const;
    std::vector<std::string> Keys() const;
    /// In order; empty for any other kind.
    const std::vector<Member>& Members() const;
    const std::vector<JsonData>& Elements() const;

    // --- Strict

    bool AsBool() const;
    /// Of an Int or Long that fits.
    int32_t AsInt() const;
    int64_t AsLong() const;
    uint64_t AsUnsigned() const;
    /// Of any number.
    double AsDouble() const;
    const std::string& AsText() const;
    /// Throw for an absent key, a position outside, or a node of another kind.
    const JsonData& At(std::string_view key) const;
    const JsonData& At(size_t index) const;

    // --- Writing

    /// The member under `key`, added when absent. Turns a None node into an object.
    JsonData& operator[](std::string_view key);
    /// The element of an array; throws for a position outside.
    JsonData& operator[](size_t index);
    /// Turns a None node into an array. Returns the new element, good until the next one is added.
    JsonData& Add(JsonData element);
    /// False when the key was absent.
    bool Remove(std::string_view key);

    // --- Lenient. The key tests work on objects; a None node counts as an empty object, and is one from then
    // on unless it's constant. Any other kind throws.

    bool Has(std::string_view key) const;
    /// None when the key is absent or its value is null.
    const JsonData* GetValue(std::string_view key) const;
    /// True when the key is there, also for null; `result` is what GetValue() returns.
    bool TryGetValue(std::string_view key, const JsonData*& result) const;
    int32_t GetValue(std::string_view key, int32_t fallback) const;
    int64_t GetValue(std::string_view key, int64_t fallback) const;
    bool GetValue(std::string_view key, bool fallback) const;
    float GetValue(std::string_view key, float fallback) const;
    std::string GetValue(std::string_view key, const std::string& fallback) const;
    std::string GetValue(std::string_view key, const char* fallback) const;

    bool Has(std::string_view key) { return Opened().Has(key); }
    bool TryGetValue(std::string_view key, const JsonData*& result) {
        return Opened().TryGetValue(key, result);
    }
    template <typename... Fallback>
    auto GetValue(std::string_view key, const Fallback&... fallback) {
        return Opened().GetValue(key, fallback...);
    }

    int32_t ToInt() const;
    int64_t ToLong() const;
    float ToFloat() const;
    bool ToBool() const;
    /// Text as it is, digits, "True" or "False"; a fixed text that is no number for the other kinds.
    std::string ToString() const;

    /// Same kinds, values and order.
    bool operator==(const JsonData& other) const;

private:
    struct Table;  // the members, with an index by key once there are many
    using List = std::vector<JsonData>;

    union Value {
        bool boolean;
        int64_t integer;
        double number;
        std::string* text;
        List* elements;
        Table* members;
    };

    void SetBool(bool value);
    void SetSigned(int64_t value);
    void SetUnsigned(uint64_t value);
    void Swap(JsonData& other) noexcept {
        std::swap(m_kind, other.m_kind);
        std::swap(m_unsigned, other.m_unsigned);
        std::swap(m_single, other.m_single);
        std::swap(m_value, other.m_value);
    }
    void Free();
    void Free(List& tooDeep, int level);
    const JsonData& Opened() {
        if (IsNone()) *this = Object();
        return *this;
    }
    /// For the lenient readers: none for a None node, an error for other kinds.
    const Table* ObjectOrNone() const;

    Kind m_kind = Kind::None;
    /// A Long above the signed range; a Double that began as a 32-bit float.
    bool m_unsigned = false, m_single = false;
    Value m_value{};
};

}  // namespace engine
