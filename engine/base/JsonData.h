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

/// A JSON value. Objects keep the order of their members. Numbers keep their kind: Int, Long or Double.
///
/// Strict readers (As...() and At()) throw a JsonError for a value of another kind. Lenient readers (To...()
/// and GetValue()) convert such a value, and return 0 or false if that isn't possible. They read numbers from
/// texts, too, but ToBool() returns true only for a JSON true and for the number 1. A key whose value is a
/// JSON null is present, and its node is of kind None.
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
    /// Creates a Boolean from a bool, an Int from a number that fits in 32 bits, and a Long from a larger
    /// number. Unsigned numbers too large for int64_t stay exact. This is a template so that pointers don't
    /// convert to bool.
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
    /// Remembers that the value is a float, so that 0.1f is written as 0.1, not as 0.10000000149011612.
    JsonData(float value);
    JsonData(std::string value);
    JsonData(std::string_view value) : JsonData(std::string(value)) {}
    JsonData(const char* value) : JsonData(std::string(value)) {}
    JsonData(const JsonData& other);
    JsonData(JsonData&& other) noexcept
        : m_kind(std::exchange(other.m_kind, Kind::None)),
          m_exceedsInt64(other.m_exceedsInt64),
          m_isFloat(other.m_isFloat),
          m_value(other.m_value) {}
    JsonData& operator=(JsonData other) noexcept {
        Swap(other);
        return *this;
    }
    ~JsonData() {
        // Objects, arrays and strings have memory to free.
        if (m_kind >= Kind::Object && m_kind <= Kind::String) Free();
    }

    static JsonData Object();
    static JsonData Array();

    /// Parses JSON text. Throws a JsonError with line and column if the text isn't JSON, and also if it nests
    /// deeper than 256 levels. If a key occurs several times in an object, the last value counts, at the
    /// position of the first.
    static JsonData Parse(std::string_view text);
    /// Write() returns compact JSON text, WriteTo() appends it to `out`. Chinese characters aren't escaped,
    /// whole doubles end in ".0", NaN and infinity become null, and invalid UTF-8 bytes become U+FFFD.
    std::string Write() const;
    void WriteTo(std::string& out) const;

    Kind GetKind() const { return m_kind; }
    bool IsNone() const { return m_kind == Kind::None; }
    bool IsObject() const { return m_kind == Kind::Object; }
    bool IsArray() const { return m_kind == Kind::Array; }
    bool IsString() const { return m_kind == Kind::String; }
    bool IsNumber() const { return m_kind == Kind::Int || m_kind == Kind::Long || m_kind == Kind::Double; }

    /// Returns the number of an object's members or an array's elements; 0 for other kinds.
    size_t Count() const;
    std::vector<std::string> Keys() const;
    /// The next two functions return an object's members and an array's elements, in order. The result is
    /// empty for other kinds.
    const std::vector<Member>& Members() const;
    const std::vector<JsonData>& Elements() const;

    // --- Strict readers

    bool AsBool() const;
    /// The next three functions accept an Int or a Long whose value fits in the return type.
    int32_t AsInt() const;
    int64_t AsLong() const;
    uint64_t AsUnsigned() const;
    /// Accepts an Int, a Long or a Double.
    double AsDouble() const;
    const std::string& AsText() const;
    /// The next two functions throw a JsonError if the key is absent, the index is out of range, or the node
    /// is of another kind.
    const JsonData& At(std::string_view key) const;
    const JsonData& At(size_t index) const;

    // --- Writing

    /// Returns the member `key`, and adds it if it's absent. Turns a None node into an object.
    JsonData& operator[](std::string_view key);
    /// Returns an element of an array. Throws a JsonError if the index is out of range.
    JsonData& operator[](size_t index);
    /// Appends an element and returns it. Turns a None node into an array. The returned reference is valid
    /// until the next Add().
    JsonData& Add(JsonData element);
    /// Removes a member. Returns false if the key was absent.
    bool Remove(std::string_view key);

    // --- Lenient readers. Has(), GetValue() and TryGetValue() throw a JsonError if the node is neither an
    // object nor None. They read a None node as an empty object. If the node isn't const, they also turn it
    // into one.

    bool Has(std::string_view key) const;
    /// Returns the key's value, or null if the key is absent or its value is a JSON null.
    const JsonData* GetValue(std::string_view key) const;
    /// Returns whether the key is present, even if its value is a JSON null. Sets `result` to GetValue(key).
    bool TryGetValue(std::string_view key, const JsonData*& result) const;
    /// The next six functions return `fallback` if the key is absent or its value is a JSON null.
    int32_t GetValue(std::string_view key, int32_t fallback) const;
    int64_t GetValue(std::string_view key, int64_t fallback) const;
    bool GetValue(std::string_view key, bool fallback) const;
    float GetValue(std::string_view key, float fallback) const;
    std::string GetValue(std::string_view key, const std::string& fallback) const;
    std::string GetValue(std::string_view key, const char* fallback) const;

    bool Has(std::string_view key) { return NoneToObject().Has(key); }
    bool TryGetValue(std::string_view key, const JsonData*& result) {
        return NoneToObject().TryGetValue(key, result);
    }
    template <typename... Fallback>
    auto GetValue(std::string_view key, const Fallback&... fallback) {
        return NoneToObject().GetValue(key, fallback...);
    }

    int32_t ToInt() const;
    int64_t ToLong() const;
    float ToFloat() const;
    bool ToBool() const;
    /// Returns a string unchanged, a number as text, and a boolean as "True" or "False". For objects, arrays
    /// and None, returns a fixed text that isn't a number, so that ToInt() and the like return 0.
    std::string ToString() const;

    /// Compares kinds, values and the order of members.
    bool operator==(const JsonData& other) const;

private:
    struct Table;  // an object's members, with a hash table if there are many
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
        std::swap(m_exceedsInt64, other.m_exceedsInt64);
        std::swap(m_isFloat, other.m_isFloat);
        std::swap(m_value, other.m_value);
    }
    void Free();
    void Free(List& tooDeep, int level);
    const JsonData& NoneToObject() {
        if (IsNone()) *this = Object();
        return *this;
    }
    const Table* ObjectOrNone() const;

    Kind m_kind = Kind::None;
    /// The value is a Long too large for int64_t. `m_value.integer` holds the bits of a uint64_t.
    bool m_exceedsInt64 = false;
    /// The value is a Double made from a float.
    bool m_isFloat = false;
    Value m_value{};
};

}  // namespace engine
