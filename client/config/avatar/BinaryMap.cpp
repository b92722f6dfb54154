#include "client/config/avatar/BinaryMap.h"

#include <cstring>
#include <stdexcept>
#include <vector>

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

namespace {

[[noreturn]] void Refuse(const char* why) { throw std::runtime_error(std::string("the bone index: ") + why); }

enum Record : uint8_t {
    Header = 0,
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

/// How a member stands in the stream.
enum class MemberKind : uint8_t { Primitive = 0, Text = 1, Object = 2, SystemClass = 3, Class = 4 };

struct Member {
    std::string name;
    MemberKind kind;
    /// Of a primitive one.
    uint8_t primitive = 0;
};

struct Value {
    enum { Nothing, Number, ObjectId } kind = Nothing;
    int32_t number = 0;
};

struct Object {
    std::string text;
    std::vector<std::pair<std::string, Value>> members;
    std::vector<Value> elements;
};

/// Reads all objects of a stream. Every length is checked against the bytes that are left.
class Stream {
public:
    explicit Stream(std::string_view bytes) : m_rest(bytes) {
        if (Byte() != Header) Refuse("it has no header");
        m_root = Int();
        Skip(12);
        while (true) {
            const uint8_t record = Byte();
            if (record == End) break;
            ReadValue(record, 0);
        }
    }

    /// None for a null.
    const Object* Find(const Value& value) const {
        if (value.kind == Value::Nothing) return nullptr;
        const auto found = value.kind == Value::ObjectId ? m_objects.find(value.number) : m_objects.end();
        if (found == m_objects.end()) Refuse("something is missing");
        return &found->second;
    }
    const Object* Root() const { return m_objects.contains(m_root) ? &m_objects.at(m_root) : nullptr; }

private:
    void Need(size_t count) const {
        if (count > m_rest.size()) Refuse("it ends too early");
    }
    void Skip(size_t count) {
        Need(count);
        m_rest.remove_prefix(count);
    }
    uint8_t Byte() {
        Need(1);
        const auto byte = static_cast<uint8_t>(m_rest[0]);
        m_rest.remove_prefix(1);
        return byte;
    }
    int32_t Int() {
        Need(4);
        int32_t number;
        std::memcpy(&number, m_rest.data(), 4);
        m_rest.remove_prefix(4);
        return number;
    }
    /// Each element takes a byte at least.
    size_t Count() {
        const int32_t count = Int();
        if (count < 0 || static_cast<size_t>(count) > m_rest.size()) Refuse("a count is wrong");
        return static_cast<size_t>(count);
    }
    /// The length stands before it, seven bits a byte.
    std::string ReadText() {
        size_t length = 0;
        for (int shift = 0;; shift += 7) {
            const uint8_t byte = Byte();
            if (shift > 28) Refuse("a text is too long");
            length |= static_cast<size_t>(byte & 0x7F) << shift;
            if (byte < 0x80) break;
        }
        Need(length);
        std::string text(m_rest.substr(0, length));
        m_rest.remove_prefix(length);
        return text;
    }

    /// What an object or an array holds there. Libraries may be named before it.
    Value ReadValue(uint8_t record, int depth) {
        if (depth > 16) Refuse("it nests too deeply");
        switch (record) {
            case Library:
                Skip(4);
                ReadText();
                return depth == 0 ? Value{} : ReadValue(Byte(), depth + 1);
            case Reference:
                return {Value::ObjectId, Int()};
            case Null:
                return {};
            case Text: {
                const int32_t id = Int();
                New(id).text = ReadText();
                return {Value::ObjectId, id};
            }
            case SystemClass:
            case Class: {
                const int32_t id = Int();
                m_classes[id] = ReadClass(record == Class);
                return ReadMembers(id, id, depth);
            }
            case ClassWithId: {
                const int32_t id = Int();
                return ReadMembers(id, Int(), depth);
            }
            case Array:
                return ReadArray(depth);
            default:
                Refuse("it holds something else than a map");
        }
    }

    std::vector<Member> ReadClass(bool fromLibrary) {
        ReadText();
        std::vector<Member> members(Count());
        for (Member& member : members) member.name = ReadText();
        for (Member& member : members) member.kind = static_cast<MemberKind>(Byte());
        for (Member& member : members) ReadKind(member.kind, member.primitive);
        if (fromLibrary) Skip(4);
        return members;
    }
    void ReadKind(MemberKind kind, uint8_t& primitive) {
        if (kind == MemberKind::Primitive) {
            primitive = Byte();
        } else if (kind == MemberKind::SystemClass) {
            ReadText();
        } else if (kind == MemberKind::Class) {
            ReadText();
            Skip(4);
        } else if (kind != MemberKind::Text && kind != MemberKind::Object) {
            Refuse("it holds something else than a map");
        }
    }

    Value ReadMembers(int32_t id, int32_t classId, int depth) {
        const auto known = m_classes.find(classId);
        if (known == m_classes.end()) Refuse("a class is unknown");
        // Other classes may come between the members.
        const std::vector<Member> members = known->second;
        std::vector<std::pair<std::string, Value>> values;
        for (const Member& member : members) {
            constexpr uint8_t Int32 = 8;
            if (member.kind != MemberKind::Primitive)
                values.emplace_back(member.name, ReadValue(Byte(), depth + 1));
            else if (member.primitive == Int32)
                values.emplace_back(member.name, Value{Value::Number, Int()});
            else
                Refuse("it holds other numbers");
        }
        New(id).members = std::move(values);
        return {Value::ObjectId, id};
    }

    Value ReadArray(int depth) {
        const int32_t id = Int();
        constexpr uint8_t Single = 0;
        if (Byte() != Single || Int() != 1) Refuse("an array has more than one dimension");
        const size_t count = Count();
        uint8_t primitive = 0;
        const auto kind = static_cast<MemberKind>(Byte());
        ReadKind(kind, primitive);
        if (kind == MemberKind::Primitive) Refuse("it holds something else than a map");
        std::vector<Value> elements;
        while (elements.size() < count) {
            const uint8_t record = Byte();
            if (record == FewNulls || record == ManyNulls) {
                const size_t nulls = record == FewNulls ? Byte() : static_cast<size_t>(Int());
                if (nulls > count - elements.size()) Refuse("a count is wrong");
                elements.resize(elements.size() + nulls);
            } else {
                elements.push_back(ReadValue(record, depth + 1));
            }
        }
        New(id).elements = std::move(elements);
        return {Value::ObjectId, id};
    }

    Object& New(int32_t id) {
        const auto [place, isNew] = m_objects.try_emplace(id);
        if (!isNew) Refuse("two things have one number");
        return place->second;
    }

    std::string_view m_rest;
    int32_t m_root = 0;
    std::map<int32_t, Object> m_objects;
    std::map<int32_t, std::vector<Member>> m_classes;
};

const Value& MemberOf(const Object& object, std::string_view name) {
    for (const auto& [key, value] : object.members) {
        if (key == name) return value;
    }
    Refuse("a member is missing");
}

/// Calls `take(key, value)` for each pair of a stored map.
template <typename Take>
void ForEachPair(const Stream& stream, const Object& map, Take&& take) {
    const Value& size = MemberOf(map, "HashSize");
    if (size.kind != Value::Number) Refuse("it is no map");
    // An empty one has no pairs at all.
    if (size.number == 0) return;
    const Object* pairs = stream.Find(MemberOf(map, "KeyValuePairs"));
    if (!pairs) Refuse("the pairs are missing");
    for (const Value& element : pairs->elements) {
        const Object* pair = stream.Find(element);
        if (!pair) Refuse("a pair is missing");
        take(MemberOf(*pair, "key"), MemberOf(*pair, "value"));
    }
}

int32_t NumberIn(const Value& value) {
    if (value.kind != Value::Number) Refuse("a number is missing");
    return value.number;
}

}  // namespace

std::optional<IndexMap> ReadBinaryMap(std::string_view bytes) {
    const Stream stream(bytes);
    const Object* root = stream.Root();
    if (!root) return std::nullopt;
    IndexMap index;
    ForEachPair(stream, *root, [&](const Value& number, const Value& value) {
        auto& bones = index[NumberIn(number)];
        const Object* map = stream.Find(value);
        if (!map) Refuse("a map is missing");
        ForEachPair(stream, *map, [&](const Value& name, const Value& bone) {
            const Object* text = stream.Find(name);
            if (!text || !text->members.empty() || !text->elements.empty()) Refuse("a name is missing");
            bones[text->text] = NumberIn(bone);
        });
    });
    return index;
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
