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

constexpr size_t MaxOpenContainers = 256;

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
    bool binary(const std::vector<uint8_t>&) { return false; }  // never occurs in text

    bool start_object(size_t) { return Open(JsonData::Object()); }
    bool start_array(size_t) { return Open(JsonData::Array()); }
    bool key(const std::string& key) {
        JsonData& object = *m_open.back();
        m_next = &object[std::string_view(key)];
        return true;
    }
    bool end_object() { return Close(); }
    bool end_array() { return Close(); }

    template <typename Error>
    bool parse_error(size_t readLength, const std::string&, const Error&) {
        Fail("this isn't valid JSON", readLength);
    }

private:
    /// Puts `value` at its place in the tree, and returns the node there.
    JsonData& AddNode(JsonData value) {
        const bool isInArray = !m_next;
        if (isInArray) return m_open.back()->Add(std::move(value));

        // The place is the root, or the member whose key was just read.
        JsonData& node = *m_next;
        m_next = nullptr;
        node = std::move(value);
        return node;
    }
    bool AddLeaf(JsonData value) {
        AddNode(std::move(value));
        return true;
    }
    /// Adds an object or array and makes it the innermost open one. Its address in `m_open` stays valid until
    /// Close(), because its parent gets no other children before that.
    bool Open(JsonData container) {
        if (m_open.size() == MaxOpenContainers) throw JsonError("the JSON text nests too deeply");
        m_open.push_back(&AddNode(std::move(container)));
        return true;
    }
    bool Close() {
        m_open.pop_back();
        return true;
    }
    /// Throws a JsonError that names line and column, counted from 1. Doesn't quote the JSON text, because it
    /// may contain a secret. `readLength` is the length of the text including the wrong character.
    [[noreturn]] void Fail(const char* reason, size_t readLength) const {
        const std::string_view readText = m_text.substr(0, readLength);
        const size_t line = std::count(readText.begin(), readText.end(), '\n') + 1;
        // In the first line, rfind() returns npos, and npos + 1 is 0.
        const size_t lineStart = readText.rfind('\n') + 1;
        const size_t column = readText.size() - lineStart;
        throw JsonError(Format("line {0}, column {1}: {2}", line, column, reason));
    }

    std::string_view m_text;
    /// The objects and arrays that aren't closed yet, the innermost last.
    std::vector<JsonData*> m_open;
    /// The node that gets the next value: the root, or the member whose key was just read. Null in an array.
    JsonData* m_next;
};

constexpr bool NeedsEscape(unsigned char c) { return c < 0x20 || c == '"' || c == '\\'; }

/// Returns the number whose eight bytes all have this value.
constexpr uint64_t EightBytesOf(uint64_t value) { return value * 0x0101010101010101; }

/// Returns 0 if none of the eight bytes is below `limit`, which is at most 0x80.
constexpr uint64_t AnyByteBelow(uint64_t eightBytes, uint64_t limit) {
    // Subtracting the limit sets the top bit of each byte below it. Bytes whose top bit was already set don't
    // count.
    return (eightBytes - EightBytesOf(limit)) & ~eightBytes & EightBytesOf(0x80);
}

/// Returns the index of the next character that needs an escape, or the text's length. Checks eight
/// characters at a time.
size_t NextEscape(std::string_view text, size_t at) {
    for (; at + 8 <= text.size(); at += 8) {
        uint64_t eightBytes;
        std::memcpy(&eightBytes, text.data() + at, 8);

        // To find a character, XOR all bytes with it: equal bytes become 0, the only number below 1.
        const uint64_t control = AnyByteBelow(eightBytes, 0x20);
        const uint64_t quote = AnyByteBelow(eightBytes ^ EightBytesOf('"'), 1);
        const uint64_t backslash = AnyByteBelow(eightBytes ^ EightBytesOf('\\'), 1);
        if (control | quote | backslash) break;
    }
    // Find the character among these eight, or in the shorter rest of the text.
    while (at < text.size() && !NeedsEscape(text[at])) ++at;
    return at;
}

void WriteEscape(std::string& out, char c) {
    // These characters have short escapes: a backslash and the sign at the same position in `ShortEscapes`.
    static constexpr std::string_view Characters = "\"\\\b\f\n\r\t", ShortEscapes = "\"\\bfnrt";
    const size_t position = Characters.find(c);
    out += '\\';
    if (position != Characters.npos) {
        out += ShortEscapes[position];
    } else {
        // The others are control characters below 0x20. Write their four hexadecimal digits.
        out += "u00";
        out += c < 0x10 ? '0' : '1';
        out += "0123456789abcdef"[c & 15];
    }
}

void WriteQuoted(std::string& out, std::string_view text) {
    // JSON text must be valid UTF-8.
    if (!IsValidUtf8(text)) {
        WriteQuoted(out, RepairUtf8(text));
        return;
    }

    out += '"';
    // Copy the characters between two escapes at once. `written` is the index after the last escape.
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
    // JSON has no NaN and no infinity.
    if (!std::isfinite(value)) {
        out += "null";
        return;
    }
    char buffer[NumberSize];
    const char* end = WriteNumber(buffer, value);
    const std::string_view text(buffer, end - buffer);
    out += text;
    // Without a decimal point or an exponent, readers would take the number for an integer.
    const bool looksLikeInteger = text.find_first_of(".E") == text.npos;
    if (looksLikeInteger) out += ".0";
}

/// Estimates the length of a tree's JSON text, so that Write() can reserve memory for it. Otherwise the
/// growing text would be copied again and again, which takes as long as writing it.
size_t EstimateLength(const JsonData& data) {
    constexpr size_t Brackets = 2, Comma = 1;
    constexpr size_t QuotesAndSeparators = 4;  // two quotes, and for a key also a colon and a comma
    constexpr size_t LongestInt = 11, UsualNumber = 20;
    constexpr size_t LongestWord = 5;  // "false"

    size_t length = Brackets;
    switch (data.GetKind()) {
        case JsonData::Kind::String:
            return data.AsText().size() + QuotesAndSeparators;
        case JsonData::Kind::Object:
            for (const auto& [key, child] : data.Members())
                length += key.size() + QuotesAndSeparators + EstimateLength(child);
            return length;
        case JsonData::Kind::Array:
            for (const JsonData& element : data.Elements()) length += Comma + EstimateLength(element);
            return length;
        case JsonData::Kind::Int:
            return LongestInt;
        case JsonData::Kind::Long:
        case JsonData::Kind::Double:
            return UsualNumber;
        default:
            return LongestWord;
    }
}

void WriteArray(std::string& out, const std::vector<JsonData>& elements) {
    out += '[';
    for (const JsonData& element : elements) {
        const bool isFirst = &element == elements.data();
        if (!isFirst) out += ',';
        element.WriteTo(out);
    }
    out += ']';
}

void WriteObject(std::string& out, const std::vector<JsonData::Member>& members) {
    out += '{';
    for (const JsonData::Member& member : members) {
        const bool isFirst = &member == members.data();
        if (!isFirst) out += ',';
        WriteQuoted(out, member.first);
        out += ':';
        member.second.WriteTo(out);
    }
    out += '}';
}

constexpr size_t UnitEscapeLength = 6;  // "\uD83D"

/// Returns the UTF-16 unit of an escape such as "\uD83D" at the index `at`, or 0 if there is none.
unsigned EscapedUnit(std::string_view text, size_t at) {
    unsigned unit = 0;
    if (at + UnitEscapeLength <= text.size() && text.substr(at, 2) == "\\u")
        std::from_chars(text.data() + at + 2, text.data() + at + UnitEscapeLength, unit, 16);
    return unit;
}

// UTF-16 encodes characters beyond U+FFFF as a pair of surrogates, a high one and then a low one.
constexpr bool IsHighSurrogate(unsigned unit) { return unit >= 0xD800 && unit < 0xDC00; }
constexpr bool IsLowSurrogate(unsigned unit) { return unit >= 0xDC00 && unit < 0xE000; }

/// Replaces escaped surrogates that aren't part of a pair by U+FFFD. Some senders produce them by cutting
/// UTF-16 text inside a character. The text keeps its length, so the positions in error messages stay right.
std::string ReplaceLoneSurrogates(std::string text) {
    for (size_t at = text.find('\\'); at != text.npos; at = text.find('\\', at)) {
        const unsigned unit = EscapedUnit(text, at);
        const bool isPair = IsHighSurrogate(unit) && IsLowSurrogate(EscapedUnit(text, at + UnitEscapeLength));
        if (isPair) {
            at += 2 * UnitEscapeLength;
            continue;
        }

        const bool isLoneSurrogate = IsHighSurrogate(unit) || IsLowSurrogate(unit);
        if (isLoneSurrogate) text.replace(at + 2, 4, "FFFD");
        // Skip the backslash and the character after it, which may be a backslash, too.
        at += 2;
    }
    return text;
}

JsonData ReadTree(std::string_view text) {
    JsonData root;
    TreeBuilder builder(text, root);
    // Ignore the result: if the text isn't valid, `builder` throws.
    nlohmann::json::sax_parse(text.data(), text.data() + text.size(), &builder);
    return root;
}

}  // namespace

JsonData JsonData::Parse(std::string_view text) {
    try {
        return ReadTree(text);
    } catch (const JsonError&) {
        // Maybe the text is only invalid because it has an escape for one half of a surrogate pair. Replace
        // such escapes and try again.
        const std::string repaired = ReplaceLoneSurrogates(std::string(text));
        const bool hadLoneSurrogates = repaired != text;
        if (!hadLoneSurrogates) throw;
        return ReadTree(repaired);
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
            if (m_exceedsInt64)
                WriteInteger(out, AsUnsigned());
            else
                WriteInteger(out, m_value.integer);
            break;
        case Kind::Double:
            if (m_isFloat)
                WriteDouble(out, static_cast<float>(m_value.number));
            else
                WriteDouble(out, m_value.number);
            break;
        case Kind::Array:
            WriteArray(out, Elements());
            break;
        case Kind::Object:
            WriteObject(out, Members());
            break;
    }
}

}  // namespace engine
