#include "client/config/avatar/BinaryMap.h"

#include <cstring>
#include <stdexcept>
#include <vector>

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

namespace {

[[noreturn]] void ThrowFormatError(const char* why) {
    throw std::runtime_error(std::string("the bone index: ") + why);
}

/// What the first byte of a record says about its content. The values are those of the binary format (see
/// BinaryMap.h).
enum Record : uint8_t {
    Header = 0,
    /// An object whose class has been described by an earlier object, which it names by id.
    ClassWithId = 1,
    SystemClass = 4,
    Class = 5,
    Text = 6,
    Array = 7,
    Reference = 9,
    Null = 10,
    End = 11,
    Library = 12,
    FewNulls = 13,
    ManyNulls = 14
};

/// The types of an object's members. The values are those of the binary format (see BinaryMap.h).
enum class MemberKind : uint8_t { Primitive = 0, Text = 1, Object = 2, SystemClass = 3, Class = 4 };

struct Member {
    std::string name;
    MemberKind kind;
    /// Type code of the value if the member is a primitive.
    uint8_t primitive = 0;
};

/// The value of a member or an array element. `number`: the value itself, or the id of an object.
struct Value {
    enum { Nothing, Number, ObjectId } kind = Nothing;
    int32_t number = 0;
};

/// A text, an object with members, or an array. Only the matching field is filled.
struct Object {
    std::string text;
    std::vector<std::pair<std::string, Value>> members;
    std::vector<Value> elements;
};

/// Reads all objects of a stream. Every length is checked against the bytes that are left.
///
/// Classes and libraries are described where they first appear. Their names and the libraries' ids are
/// skipped.
class ObjectReader {
public:
    explicit ObjectReader(std::string_view bytes) : m_rest(bytes) {
        if (ReadByte() != Header) ThrowFormatError("it has no header");
        m_root = ReadInt();
        // Skip the header's id and the two numbers of the format's version, four bytes each.
        Skip(12);

        while (true) {
            const uint8_t record = ReadByte();
            if (record == End) break;
            // This stores the value's objects in `m_objects`. The value itself isn't needed here.
            ReadValue(record, TopLevel);
        }
    }

    /// Returns the object that a value refers to, or null for a stored null.
    const Object* Find(const Value& value) const {
        if (value.kind == Value::Nothing) return nullptr;
        // A number refers to no object.
        const auto found = value.kind == Value::ObjectId ? m_objects.find(value.number) : m_objects.end();
        if (found == m_objects.end()) ThrowFormatError("a reference leads to no object");
        return &found->second;
    }
    const Object* Root() const { return m_objects.contains(m_root) ? &m_objects.at(m_root) : nullptr; }

private:
    /// Nesting depth of records that aren't part of another one.
    static constexpr int TopLevel = 0;
    /// Size of a library's id, in bytes.
    static constexpr size_t LibraryIdSize = 4;

    void CheckRemaining(size_t count) const {
        if (count > m_rest.size()) ThrowFormatError("it is truncated");
    }
    void Skip(size_t count) {
        CheckRemaining(count);
        m_rest.remove_prefix(count);
    }
    uint8_t ReadByte() {
        CheckRemaining(1);
        const auto byte = static_cast<uint8_t>(m_rest[0]);
        m_rest.remove_prefix(1);
        return byte;
    }
    int32_t ReadInt() {
        CheckRemaining(4);
        int32_t number;
        std::memcpy(&number, m_rest.data(), 4);
        m_rest.remove_prefix(4);
        return number;
    }
    /// Reads the number of elements that follow. There can't be more of them than bytes left, since each
    /// element takes at least one byte.
    size_t ReadCount() {
        const int32_t count = ReadInt();
        if (count < 0 || static_cast<size_t>(count) > m_rest.size()) ThrowFormatError("a count is wrong");
        return static_cast<size_t>(count);
    }
    /// Reads a text. Its length precedes it, as a variable-length integer with seven bits per byte.
    std::string ReadText() {
        size_t length = 0;
        for (int shift = 0;; shift += 7) {
            const uint8_t byte = ReadByte();
            // A length has at most five bytes.
            if (shift > 28) ThrowFormatError("a text is too long");
            length |= static_cast<size_t>(byte & 0x7F) << shift;
            if (byte < 0x80) break;
        }
        CheckRemaining(length);
        std::string text(m_rest.substr(0, length));
        m_rest.remove_prefix(length);
        return text;
    }

    /// Reads a value. `record` is its first byte, which the caller has already read. Skips a Library record,
    /// which contains only the id and name of a library.
    Value ReadValue(uint8_t record, int depth) {
        if (depth > 16) ThrowFormatError("it nests too deeply");
        switch (record) {
            case Library:
                Skip(LibraryIdSize);
                ReadText();
                // Inside an object, the value itself follows. At the top level, there is none.
                if (depth == TopLevel) return {};
                return ReadValue(ReadByte(), depth + 1);
            case Reference:
                return {Value::ObjectId, ReadInt()};
            case Null:
                return {};
            case Text: {
                const int32_t id = ReadInt();
                AddObject(id).text = ReadText();
                return {Value::ObjectId, id};
            }
            case SystemClass:
            case Class: {
                const int32_t id = ReadInt();
                const bool isFromLibrary = record == Class;
                // Later objects of this class refer to it by the id of this object.
                m_classes[id] = ReadClass(isFromLibrary);
                return ReadMembers(id, id, depth);
            }
            case ClassWithId: {
                const int32_t id = ReadInt();
                const int32_t classId = ReadInt();
                return ReadMembers(id, classId, depth);
            }
            case Array:
                return ReadArray(depth);
            default:
                ThrowFormatError("it contains an unsupported kind of data");
        }
    }

    /// Reads the description of a class: its name, then the names, kinds and types of its members.
    std::vector<Member> ReadClass(bool isFromLibrary) {
        // Skip the name of the class.
        ReadText();
        std::vector<Member> members(ReadCount());
        for (Member& member : members) member.name = ReadText();
        for (Member& member : members) member.kind = static_cast<MemberKind>(ReadByte());
        for (Member& member : members) ReadTypeInfo(member.kind, member.primitive);
        if (isFromLibrary) Skip(LibraryIdSize);
        return members;
    }
    /// Reads what follows the kind of a member: a type code, which is stored in `primitive`, or the name of a
    /// class, which is skipped.
    void ReadTypeInfo(MemberKind kind, uint8_t& primitive) {
        if (kind == MemberKind::Primitive) {
            primitive = ReadByte();
        } else if (kind == MemberKind::SystemClass) {
            ReadText();
        } else if (kind == MemberKind::Class) {
            ReadText();
            Skip(LibraryIdSize);
        } else if (kind != MemberKind::Text && kind != MemberKind::Object) {
            ThrowFormatError("it contains an unsupported kind of data");
        }
    }

    /// Reads the values of an object's members, and stores the object under `id`. `depth`: how deeply the
    /// object is nested, which ReadValue() limits.
    Value ReadMembers(int32_t id, int32_t classId, int depth) {
        const auto known = m_classes.find(classId);
        if (known == m_classes.end()) ThrowFormatError("an object has an unknown class");
        // Copy the members: reading their values may change `m_classes`.
        const std::vector<Member> members = known->second;
        std::vector<std::pair<std::string, Value>> values;
        for (const Member& member : members) {
            constexpr uint8_t Int32 = 8;
            if (member.kind != MemberKind::Primitive) {
                const uint8_t record = ReadByte();
                values.emplace_back(member.name, ReadValue(record, depth + 1));
            } else if (member.primitive == Int32) {
                values.emplace_back(member.name, Value{Value::Number, ReadInt()});
            } else {
                ThrowFormatError("a number isn't a 32-bit integer");
            }
        }
        AddObject(id).members = std::move(values);
        return {Value::ObjectId, id};
    }

    /// Reads an array of texts or objects, and stores it under its id.
    Value ReadArray(int depth) {
        constexpr const char* DimensionError = "an array has more than one dimension";
        constexpr uint8_t SingleDimension = 0;
        const int32_t id = ReadInt();
        const uint8_t arrayType = ReadByte();
        if (arrayType != SingleDimension) ThrowFormatError(DimensionError);
        const int32_t dimensions = ReadInt();
        if (dimensions != 1) ThrowFormatError(DimensionError);
        const size_t count = ReadCount();

        uint8_t primitive = 0;
        const auto kind = static_cast<MemberKind>(ReadByte());
        ReadTypeInfo(kind, primitive);
        if (kind == MemberKind::Primitive) ThrowFormatError("it contains an unsupported kind of data");

        std::vector<Value> elements;
        while (elements.size() < count) {
            const uint8_t record = ReadByte();
            // Several nulls in a row are stored as their number: in one byte, or in four.
            if (record == FewNulls || record == ManyNulls) {
                const size_t nulls = record == FewNulls ? ReadByte() : static_cast<size_t>(ReadInt());
                if (nulls > count - elements.size()) ThrowFormatError("a count is wrong");
                elements.resize(elements.size() + nulls);
            } else {
                elements.push_back(ReadValue(record, depth + 1));
            }
        }
        AddObject(id).elements = std::move(elements);
        return {Value::ObjectId, id};
    }

    Object& AddObject(int32_t id) {
        const auto [entry, isNew] = m_objects.try_emplace(id);
        if (!isNew) ThrowFormatError("two objects have the same id");
        return entry->second;
    }

    /// The bytes that haven't been read yet.
    std::string_view m_rest;
    /// Id of the object that contains all others.
    int32_t m_root = 0;
    std::map<int32_t, Object> m_objects;
    std::map<int32_t, std::vector<Member>> m_classes;
};

const Value& MemberOf(const Object& object, std::string_view name) {
    for (const auto& [key, value] : object.members) {
        if (key == name) return value;
    }
    ThrowFormatError("a member is missing");
}

/// Calls `take(key, value)` for each pair of a stored map.
template <typename Take>
void ForEachPair(const ObjectReader& reader, const Object& map, Take&& take) {
    const Value& hashSize = MemberOf(map, "HashSize");
    if (hashSize.kind != Value::Number) ThrowFormatError("an object isn't a map");
    // An empty map has no member "KeyValuePairs".
    if (hashSize.number == 0) return;
    const Object* pairs = reader.Find(MemberOf(map, "KeyValuePairs"));
    if (!pairs) ThrowFormatError("the pairs are missing");
    for (const Value& element : pairs->elements) {
        const Object* pair = reader.Find(element);
        if (!pair) ThrowFormatError("a pair is missing");
        take(MemberOf(*pair, "key"), MemberOf(*pair, "value"));
    }
}

int32_t NumberIn(const Value& value) {
    if (value.kind != Value::Number) ThrowFormatError("a number is missing");
    return value.number;
}

/// Reads the index of each bone, by the bone's name.
void ReadBones(const ObjectReader& reader, const Value& value, std::map<std::string, int32_t>& bones) {
    const Object* map = reader.Find(value);
    if (!map) ThrowFormatError("a map is missing");
    ForEachPair(reader, *map, [&](const Value& key, const Value& boneIndex) {
        const Object* name = reader.Find(key);
        // A text has neither members nor elements.
        const bool isText = name && name->members.empty() && name->elements.empty();
        if (!isText) ThrowFormatError("a name is missing");
        bones[name->text] = NumberIn(boneIndex);
    });
}

}  // namespace

std::optional<IndexMap> ReadBinaryMap(std::string_view bytes) {
    const ObjectReader reader(bytes);
    const Object* root = reader.Root();
    // There is no root if the file contains null instead of a map.
    if (!root) return std::nullopt;
    IndexMap index;
    ForEachPair(reader, *root, [&](const Value& modelId, const Value& bones) {
        ReadBones(reader, bones, index[NumberIn(modelId)]);
    });
    return index;
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
