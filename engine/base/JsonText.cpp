#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <nlohmann/json.hpp>

#include "engine/base/JsonData.h"
#include "engine/base/Text.h"

// Parses and writes JSON text.

namespace engine {

namespace {

constexpr size_t DeepestLevel = 256;

/// Builds the tree of nodes while the JSON library parses the text. The library calls the public functions,
/// and so determines their names.
class TreeBuilder {
public:
    TreeBuilder(std::string_view text, JsonData& root) : m_text(text), m_next(&root) {}

    bool null() { return AddLeaf(nullptr); }
    bool boolean(bool value) { return AddLeaf(value); }
    bool number_integer(int64_t value) { return AddLeaf(value); }
    bool number_unsigned(uint64_t value) { return AddLeaf(value); }
    bool number_float(double value, const std::string&) { return AddLeaf(value); }
    bool string(const std::string& value) { return AddLeaf(value); }
    bool binary(const std::vector<uint8_t>&) { return false; }

    bool start_object(size_t) { return Open(JsonData::Object()); }
    bool start_array(size_t) { return Open(JsonData::Array()); }
    bool key(const std::string& key) {
        m_next = &(*m_open.back())[std::string_view(key)];
        return true;
    }
    bool end_object() { return Close(); }
    bool end_array() { return Close(); }

    template <typename Error>
    bool parse_error(size_t position, const std::string&, const Error&) {
        Fail("this isn't valid JSON", position);
    }

private:
    JsonData& AddNode(JsonData value) {
        // If `m_next` is null, the innermost open container is an array. Append to it.
        if (!m_next) return m_open.back()->Add(std::move(value));
        return *std::exchange(m_next, nullptr) = std::move(value);
    }
    bool AddLeaf(JsonData value) {
        AddNode(std::move(value));
        return true;
    }
    /// Adds an object or array and makes it the innermost open one. Its address in `m_open` stays valid until
    /// Close(), because its parent gets no other children before that.
    bool Open(JsonData container) {
        if (m_open.size() == DeepestLevel) throw JsonError("the JSON text nests too deeply");
        m_open.push_back(&AddNode(std::move(container)));
        return true;
    }
    bool Close() {
        m_open.pop_back();
        return true;
    }
    /// Throws a JsonError that names line and column. Doesn't quote the JSON text, because it may contain a
    /// secret.
    [[noreturn]] void Fail(const char* reason, size_t position) const {
        const std::string_view before = m_text.substr(0, position);
        const size_t line = std::count(before.begin(), before.end(), '\n') + 1;
        const size_t column = before.size() - (before.rfind('\n') + 1);
        throw JsonError(Format("line {0}, column {1}: {2}", line, column, reason));
    }

    std::string_view m_text;
    std::vector<JsonData*> m_open;
    JsonData* m_next;
};

constexpr bool NeedsEscape(unsigned char c) { return c < 0x20 || c == '"' || c == '\\'; }

/// Returns the index of the next character that needs an escape, or the text's length. Checks eight
/// characters at a time.
size_t NextEscape(std::string_view text, size_t at) {
    constexpr uint64_t Ones = 0x0101010101010101, Tops = Ones * 0x80;
    const auto anyBelow = [](uint64_t eight, uint64_t limit) {
        return (eight - Ones * limit) & ~eight & Tops;
    };
    for (; at + 8 <= text.size(); at += 8) {
        uint64_t eight;
        std::memcpy(&eight, text.data() + at, 8);
        if (anyBelow(eight, 0x20) | anyBelow(eight ^ Ones * '"', 1) | anyBelow(eight ^ Ones * '\\', 1)) break;
    }
    while (at < text.size() && !NeedsEscape(text[at])) ++at;
    return at;
}

void WriteEscape(std::string& out, char c) {
    static constexpr std::string_view Named = "\"\\\b\f\n\r\t", Letters = "\"\\bfnrt";
    const size_t name = Named.find(c);
    out += '\\';
    if (name != Named.npos) {
        out += Letters[name];
    } else {
        out += "u00";
        out += c < 0x10 ? '0' : '1';
        out += "0123456789abcdef"[c & 15];
    }
}

void WriteQuoted(std::string& out, std::string_view text) {
    if (!IsValidUtf8(text)) return WriteQuoted(out, RepairUtf8(text));
    out += '"';
    size_t written = 0;
    for (size_t i = NextEscape(text, 0); i < text.size(); i = NextEscape(text, written)) {
        out.append(text, written, i - written);
        WriteEscape(out, text[i]);
        written = i + 1;
    }
    out.append(text, written);
    out += '"';
}

template <typename T>
void WriteInteger(std::string& out, T value) {
    char buffer[24];
    out.append(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
}

template <typename T>
void WriteDouble(std::string& out, T value) {
    if (!std::isfinite(value)) {
        out += "null";
        return;
    }
    char buffer[NumberSize];
    const std::string_view text(buffer, WriteNumber(buffer, value) - buffer);
    out += text;
    if (text.find_first_of(".E") == text.npos) out += ".0";
}

/// Estimates the length of a tree's JSON text, so that Write() can reserve memory for it. Without that,
/// growing a long string would take as long as writing it.
size_t EstimateLength(const JsonData& data) {
    constexpr size_t Word = 5, Whole = 11, Number = 20, Around = 4;
    size_t room = 2;
    switch (data.GetKind()) {
        case JsonData::Kind::String:
            return data.AsText().size() + Around;
        case JsonData::Kind::Object:
            for (const auto& [key, child] : data.Members())
                room += key.size() + Around + EstimateLength(child);
            return room;
        case JsonData::Kind::Array:
            for (const JsonData& element : data.Elements()) room += 1 + EstimateLength(element);
            return room;
        case JsonData::Kind::Int:
            return Whole;
        case JsonData::Kind::Long:
        case JsonData::Kind::Double:
            return Number;
        default:
            return Word;
    }
}

/// Returns the UTF-16 unit of an escape such as "\uD83D" at the index `at`, or 0 if there is none.
unsigned EscapedUnit(std::string_view text, size_t at) {
    unsigned unit = 0;
    if (at + 6 <= text.size() && text.substr(at, 2) == "\\u")
        std::from_chars(text.data() + at + 2, text.data() + at + 6, unit, 16);
    return unit;
}

/// Replaces escaped surrogates that aren't part of a pair by U+FFFD. Some senders produce them by cutting
/// UTF-16 text inside a character. The text keeps its length, so the positions in error messages stay right.
std::string ReplaceLoneSurrogates(std::string text) {
    const auto isFirst = [](unsigned unit) { return unit >> 10 == 0xD800 >> 10; };
    const auto isSecond = [](unsigned unit) { return unit >> 10 == 0xDC00 >> 10; };
    for (size_t at = text.find('\\'); at != text.npos; at = text.find('\\', at)) {
        const unsigned unit = EscapedUnit(text, at);
        const bool whole = isFirst(unit) && isSecond(EscapedUnit(text, at + 6));
        if (!whole && (isFirst(unit) || isSecond(unit))) text.replace(at + 2, 4, "FFFD");
        at += whole ? 12 : 2;
    }
    return text;
}

JsonData ReadTree(std::string_view text) {
    JsonData root;
    TreeBuilder builder(text, root);
    nlohmann::json::sax_parse(text.data(), text.data() + text.size(), &builder);
    return root;
}

}  // namespace

JsonData JsonData::Parse(std::string_view text) {
    try {
        return ReadTree(text);
    } catch (const JsonError&) {
        const std::string whole = ReplaceLoneSurrogates(std::string(text));
        if (whole == text) throw;
        return ReadTree(whole);
    }
}

std::string JsonData::Write() const {
    std::string out;
    out.reserve(EstimateLength(*this));
    WriteTo(out);
    return out;
}

void JsonData::WriteTo(std::string& out) const {
    switch (m_kind) {
        case Kind::None:
            out += "null";
            break;
        case Kind::Boolean:
            out += m_value.boolean ? "true" : "false";
            break;
        case Kind::String:
            WriteQuoted(out, *m_value.text);
            break;
        case Kind::Int:
        case Kind::Long:
            if (m_unsigned)
                WriteInteger(out, AsUnsigned());
            else
                WriteInteger(out, m_value.integer);
            break;
        case Kind::Double:
            if (m_single)
                WriteDouble(out, static_cast<float>(m_value.number));
            else
                WriteDouble(out, m_value.number);
            break;
        case Kind::Array: {
            char before = '[';
            for (const JsonData& element : Elements()) {
                out += std::exchange(before, ',');
                element.WriteTo(out);
            }
            out += before == '[' ? "[]" : "]";
            break;
        }
        case Kind::Object: {
            char before = '{';
            for (const auto& [key, child] : Members()) {
                out += std::exchange(before, ',');
                WriteQuoted(out, key);
                out += ':';
                child.WriteTo(out);
            }
            out += before == '{' ? "{}" : "}";
            break;
        }
    }
}

}  // namespace engine
