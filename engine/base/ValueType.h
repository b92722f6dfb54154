#pragma once

#include <string_view>

namespace engine {

class JsonData;
struct JsonReading;
template <typename T>
struct JsonForm;

/// The JSON form of a type that the code at hand doesn't know; JsonMapping.h makes one for each type.
struct ValueType {
    /// Throws a JsonError for a value of the wrong kind.
    void Read(const JsonData& json, void* value, const JsonReading& how) const;
    JsonData Write(const void* value) const;

    // None for what has no such form; the functions above throw then.
    void (*read)(const JsonData& json, void* value, const JsonReading& how) = nullptr;
    JsonData (*write)(const void* value) = nullptr;
};

/// A described member of a class that the code at hand doesn't know.
struct DescribedMember {
    std::string_view name;
    void* (*in)(void* object);
    const ValueType* type;
};

}  // namespace engine
