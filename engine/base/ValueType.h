#pragma once

#include <string_view>

namespace engine {

class JsonData;
struct JsonReadOptions;
template <typename T>
struct JsonForm;

/// Reads and writes values of one type as JSON, for code that doesn't know the type at compile time.
/// JsonMapping.h makes a ValueType for each type.
struct ValueType {
    /// Reads `json` into `value`, which points to a value of this type. Throws a JsonError if `json` is of
    /// the wrong kind.
    void Read(const JsonData& json, void* value, const JsonReadOptions& options) const;
    JsonData Write(const void* value) const;

    // `read` is null if the type can't be read from JSON, and `write` is null if it can't be written to JSON.
    // Read() or Write() then throws a JsonError.
    void (*read)(const JsonData& json, void* value, const JsonReadOptions& options) = nullptr;
    JsonData (*write)(const void* value) = nullptr;
};

/// A member of a described class, for code that doesn't know the class at compile time. `addressIn` returns
/// the member's address inside `object`.
struct DescribedMember {
    std::string_view name;
    void* (*addressIn)(void* object);
    const ValueType* type;
};

}  // namespace engine
