#include "engine/base/JsonData.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <optional>

#include "engine/base/Text.h"

namespace engine {

struct JsonData::Table {
    static constexpr size_t Absent = -1;
    /// Up to this number of members, keys are found by a linear search, which is faster than a hash table.
    static constexpr size_t MostWithoutHashTable = 12;

    std::vector<Member> members;
    /// A hash table over the keys. Each slot holds a member's index in `members` plus 1, or 0 if it's free.
    /// At most half full. Empty while there are at most `MostWithoutHashTable` members.
    std::vector<uint32_t> slots;

    size_t Find(std::string_view key) const {
        // A small object has no hash table.
        if (slots.empty()) {
            for (size_t i = 0; i < members.size(); ++i) {
                if (members[i].first == key) return i;
            }
            return Absent;
        }
        const size_t indexPlusOne = slots[SlotOf(key)];
        const bool isSlotFree = indexPlusOne == 0;
        return isSlotFree ? Absent : indexPlusOne - 1;
    }
    JsonData& FindOrAdd(std::string_view key) {
        const size_t found = Find(key);
        if (found != Absent) return members[found].second;

        // Skip the vector's first steps of growth, from one member to two and four.
        if (members.empty()) members.reserve(4);
        JsonData& added = members.emplace_back(std::string(key), JsonData()).second;
        if (members.size() > MostWithoutHashTable) AddLastToHashTable();
        return added;
    }
    void Remove(size_t position) {
        members.erase(members.begin() + static_cast<ptrdiff_t>(position));
        // The members after it have moved, so the hash table has wrong indexes.
        slots.clear();
        if (members.size() > MostWithoutHashTable) MakeHashTable();
    }

private:
    /// Returns the slot of `key`, or the free slot for it if it's absent.
    size_t SlotOf(std::string_view key) const {
        const auto isTakenByOtherKey = [&](size_t slot) {
            const size_t indexPlusOne = slots[slot];
            return indexPlusOne != 0 && members[indexPlusOne - 1].first != key;
        };
        // The number of slots is a power of two, so `& mask` is the remainder of a division by it.
        const size_t mask = slots.size() - 1;
        size_t slot = std::hash<std::string_view>()(key) & mask;
        while (isTakenByOtherKey(slot)) slot = (slot + 1) & mask;
        return slot;
    }
    /// Enters the last member into the hash table, which is made or enlarged if needed.
    void AddLastToHashTable() {
        const bool isOverHalfFull = members.size() * 2 > slots.size();
        if (isOverHalfFull) {
            MakeHashTable();
            return;
        }
        // A slot holds an index plus 1. For the last member, this is the number of members.
        slots[SlotOf(members.back().first)] = static_cast<uint32_t>(members.size());
    }
    void MakeHashTable() {
        // SlotOf() needs a power of two. At most a quarter of the slots is filled now, so there is room for
        // twice as many members.
        slots.assign(std::bit_ceil(members.size() * 4), 0);
        for (size_t i = 0; i < members.size(); ++i)
            slots[SlotOf(members[i].first)] = static_cast<uint32_t>(i + 1);
    }
};

namespace {

[[noreturn]] void ThrowWrongKind(const char* needed, JsonData::Kind kind) {
    static constexpr const char* Names[] = {"null",     "an object", "an array", "a string",
                                            "a number", "a number",  "a number", "a boolean"};
    throw JsonError(Format("expected {0}, found {1}", needed, Names[static_cast<size_t>(kind)]));
}

/// Returns the value rounded toward zero, or std::nullopt if it doesn't fit in T.
template <typename T>
std::optional<T> Truncated(double value) {
    constexpr double Lowest = static_cast<double>(std::numeric_limits<T>::min());
    // T's highest number plus 1. A double holds this number exactly, but not always the highest itself.
    constexpr double End = -Lowest;
    // -2147483648.5 fits in an int32_t, too: rounded toward zero, it's the lowest number. For int64_t,
    // `Lowest - 1` is the same double as `Lowest`, so `Lowest` needs its own comparison.
    const bool fits = value < End && (value > Lowest - 1 || value == Lowest);
    if (!fits) return std::nullopt;
    return static_cast<T>(value);
}

}  // namespace

// --- Making and freeing

JsonData::JsonData(double value) : m_kind(Kind::Double) { m_value.number = value; }
JsonData::JsonData(float value) : m_kind(Kind::Double), m_isFloat(true) { m_value.number = value; }
JsonData::JsonData(std::string value) : m_kind(Kind::String) {
    m_value.text = new std::string(std::move(value));
}

JsonData::JsonData(const JsonData& other) : m_exceedsInt64(other.m_exceedsInt64), m_isFloat(other.m_isFloat) {
    switch (other.m_kind) {
        case Kind::Object:
            m_value.members = new Table(*other.m_value.members);
            break;
        case Kind::Array:
            m_value.elements = new List(*other.m_value.elements);
            break;
        case Kind::String:
            m_value.text = new std::string(*other.m_value.text);
            break;
        default:
            m_value = other.m_value;
    }
    m_kind = other.m_kind;
}

void JsonData::SetBool(bool value) {
    m_kind = Kind::Boolean;
    m_value.boolean = value;
}

void JsonData::SetSigned(int64_t value) {
    const bool fitsInInt = value == static_cast<int32_t>(value);
    m_kind = fitsInInt ? Kind::Int : Kind::Long;
    m_value.integer = value;
}

void JsonData::SetUnsigned(uint64_t value) {
    SetSigned(static_cast<int64_t>(value));
    const bool fitsInInt64 = value <= static_cast<uint64_t>(std::numeric_limits<int64_t>::max());
    if (fitsInInt64) return;

    // SetSigned() has taken the value for a negative number. The bits are right, but the kind may be wrong.
    m_kind = Kind::Long;
    m_exceedsInt64 = true;
}

JsonData JsonData::Object() {
    JsonData node;
    node.m_value.members = new Table;
    node.m_kind = Kind::Object;
    return node;
}

JsonData JsonData::Array() {
    JsonData node;
    node.m_value.elements = new List;
    node.m_kind = Kind::Array;
    return node;
}

void JsonData::Free() {
    // Limit the recursion depth: a deeply nested tree would overflow the stack. The call below moves the
    // objects and arrays beyond the limit to `tooDeep`, and the loop frees them one by one.
    constexpr int TopLevel = 0;
    List tooDeep;
    Free(tooDeep, TopLevel);
    while (!tooDeep.empty()) {
        JsonData next = std::move(tooDeep.back());
        tooDeep.pop_back();
        next.Free(tooDeep, TopLevel);
    }
}

/// Frees this node and the nodes below it, but limits the recursion: moves objects and arrays below the
/// deepest level to `tooDeep`, and leaves them to the caller. `level` is 0 where the recursion begins.
void JsonData::Free(List& tooDeep, int level) {
    constexpr int DeepestLevel = 100;
    const auto freeChild = [&](JsonData& child) {
        // Other kinds have no children. They're freed with the list that holds them, by `delete` below.
        if (!child.IsObject() && !child.IsArray()) return;
        if (level < DeepestLevel)
            child.Free(tooDeep, level + 1);
        else
            tooDeep.push_back(std::move(child));
    };

    // With the kind None, this node's destructor has nothing left to free.
    const Kind kind = std::exchange(m_kind, Kind::None);
    switch (kind) {
        case Kind::Object:
            for (Member& member : m_value.members->members) freeChild(member.second);
            delete m_value.members;
            break;
        case Kind::Array:
            for (JsonData& element : *m_value.elements) freeChild(element);
            delete m_value.elements;
            break;
        case Kind::String:
            delete m_value.text;
            break;
        default:
            break;
    }
}

// --- Content

size_t JsonData::Count() const { return IsArray() ? m_value.elements->size() : Members().size(); }

std::vector<std::string> JsonData::Keys() const {
    std::vector<std::string> keys;
    for (const Member& member : Members()) keys.push_back(member.first);
    return keys;
}

const std::vector<JsonData::Member>& JsonData::Members() const {
    static const std::vector<Member> none;
    return IsObject() ? m_value.members->members : none;
}

const std::vector<JsonData>& JsonData::Elements() const {
    static const List none;
    return IsArray() ? *m_value.elements : none;
}

JsonData& JsonData::operator[](std::string_view key) {
    if (IsNone()) *this = Object();
    if (!IsObject()) ThrowWrongKind("an object", m_kind);
    return m_value.members->FindOrAdd(key);
}

JsonData& JsonData::operator[](size_t index) { return const_cast<JsonData&>(At(index)); }

JsonData& JsonData::Add(JsonData element) {
    if (IsNone()) *this = Array();
    if (!IsArray()) ThrowWrongKind("an array", m_kind);
    // Skip the vector's first steps of growth, from one element to two and four.
    if (m_value.elements->empty()) m_value.elements->reserve(4);
    return m_value.elements->emplace_back(std::move(element));
}

bool JsonData::Remove(std::string_view key) {
    const Table* table = ObjectOrNone();
    const size_t position = table ? table->Find(key) : Table::Absent;
    if (position == Table::Absent) return false;
    m_value.members->Remove(position);
    return true;
}

bool JsonData::operator==(const JsonData& other) const {
    if (m_kind != other.m_kind) return false;
    switch (m_kind) {
        case Kind::None:
            return true;
        case Kind::Object:
            return Members() == other.Members();
        case Kind::Array:
            return Elements() == other.Elements();
        case Kind::String:
            return *m_value.text == *other.m_value.text;
        case Kind::Double:
            return m_value.number == other.m_value.number;
        case Kind::Boolean:
            return m_value.boolean == other.m_value.boolean;
        default:  // Int and Long
            return m_value.integer == other.m_value.integer && m_exceedsInt64 == other.m_exceedsInt64;
    }
}

// --- Strict readers

bool JsonData::AsBool() const {
    if (m_kind != Kind::Boolean) ThrowWrongKind("a boolean", m_kind);
    return m_value.boolean;
}

int32_t JsonData::AsInt() const {
    const int64_t value = AsLong();
    if (value != static_cast<int32_t>(value)) throw JsonError("the number is out of range");
    return static_cast<int32_t>(value);
}

int64_t JsonData::AsLong() const {
    if (m_kind != Kind::Int && m_kind != Kind::Long) ThrowWrongKind("a whole number", m_kind);
    if (m_exceedsInt64) throw JsonError("the number is out of range");
    return m_value.integer;
}

uint64_t JsonData::AsUnsigned() const {
    if (m_exceedsInt64) return static_cast<uint64_t>(m_value.integer);  // holds the bits of a uint64_t
    const int64_t value = AsLong();
    if (value < 0) throw JsonError("the number is negative");
    return static_cast<uint64_t>(value);
}

double JsonData::AsDouble() const {
    if (!IsNumber()) ThrowWrongKind("a number", m_kind);
    if (m_kind == Kind::Double) return m_value.number;
    return m_exceedsInt64 ? static_cast<double>(AsUnsigned()) : static_cast<double>(m_value.integer);
}

const std::string& JsonData::AsText() const {
    if (!IsString()) ThrowWrongKind("a string", m_kind);
    return *m_value.text;
}

const JsonData& JsonData::At(std::string_view key) const {
    if (!IsObject()) ThrowWrongKind("an object", m_kind);
    const size_t position = m_value.members->Find(key);
    if (position == Table::Absent) throw JsonError(Format("\"{0}\" is missing", key));
    return m_value.members->members[position].second;
}

const JsonData& JsonData::At(size_t index) const {
    if (!IsArray()) ThrowWrongKind("an array", m_kind);
    if (index >= Count()) throw JsonError(Format("the array has no element {0}", index));
    return (*m_value.elements)[index];
}

// --- Lenient readers

/// Returns an object's members for the lenient readers, or null for a None node. Throws a JsonError for other
/// kinds.
const JsonData::Table* JsonData::ObjectOrNone() const {
    if (!IsObject() && !IsNone()) ThrowWrongKind("an object", m_kind);
    return IsObject() ? m_value.members : nullptr;
}

bool JsonData::Has(std::string_view key) const {
    const Table* table = ObjectOrNone();
    return table && table->Find(key) != Table::Absent;
}

const JsonData* JsonData::GetValue(std::string_view key) const {
    const JsonData* result;
    TryGetValue(key, result);
    return result;
}

bool JsonData::TryGetValue(std::string_view key, const JsonData*& result) const {
    const Table* table = ObjectOrNone();
    const size_t position = table ? table->Find(key) : Table::Absent;
    if (position == Table::Absent) {
        result = nullptr;
        return false;
    }
    const JsonData& value = table->members[position].second;
    result = value.IsNone() ? nullptr : &value;
    return true;
}

int32_t JsonData::GetValue(std::string_view key, int32_t fallback) const {
    const JsonData* child = GetValue(key);
    return child ? child->ToInt() : fallback;
}
int64_t JsonData::GetValue(std::string_view key, int64_t fallback) const {
    const JsonData* child = GetValue(key);
    return child ? child->ToLong() : fallback;
}
bool JsonData::GetValue(std::string_view key, bool fallback) const {
    const JsonData* child = GetValue(key);
    return child ? child->ToBool() : fallback;
}
float JsonData::GetValue(std::string_view key, float fallback) const {
    const JsonData* child = GetValue(key);
    return child ? child->ToFloat() : fallback;
}
std::string JsonData::GetValue(std::string_view key, const std::string& fallback) const {
    const JsonData* child = GetValue(key);
    return child ? child->ToString() : fallback;
}
std::string JsonData::GetValue(std::string_view key, const char* fallback) const {
    return GetValue(key, std::string(fallback));
}

int32_t JsonData::ToInt() const {
    if (m_kind == Kind::Int) return static_cast<int32_t>(m_value.integer);
    if (m_kind == Kind::Double) return Truncated<int32_t>(m_value.number).value_or(0);
    // A string may hold a number. All other values become 0.
    return ParseInteger<int32_t>(ToString()).value_or(0);
}

int64_t JsonData::ToLong() const {
    if (m_kind == Kind::Int || (m_kind == Kind::Long && !m_exceedsInt64)) return m_value.integer;
    if (m_kind == Kind::Double) return Truncated<int64_t>(m_value.number).value_or(0);
    // A string may hold a number. All other values become 0.
    return ParseInteger<int64_t>(ToString()).value_or(0);
}

float JsonData::ToFloat() const {
    return IsNumber() ? static_cast<float>(AsDouble()) : ParseFloat(ToString()).value_or(0.0f);
}

bool JsonData::ToBool() const {
    if (m_kind == Kind::Boolean) return m_value.boolean;
    return m_kind == Kind::Int && m_value.integer == 1;
}

std::string JsonData::ToString() const {
    switch (m_kind) {
        case Kind::Object:
            return "(object)";
        case Kind::Array:
            return "(list)";
        case Kind::String:
            return *m_value.text;
        case Kind::Int:
        case Kind::Long:
            return m_exceedsInt64 ? ToText(AsUnsigned()) : ToText(m_value.integer);
        case Kind::Double:
            return m_isFloat ? ToText(static_cast<float>(m_value.number)) : ToText(m_value.number);
        case Kind::Boolean:
            return ToText(m_value.boolean);
        default:
            return "(none)";
    }
}

}  // namespace engine
