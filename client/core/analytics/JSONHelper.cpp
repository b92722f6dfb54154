#include "client/core/analytics/JSONHelper.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::JsonData;

namespace {

/// Appends the text to `out` as a JSON string of ASCII characters.
void AppendQuoted(std::string_view text, std::string& out) {
    constexpr char HexDigits[] = "0123456789abcdef";
    out += '"';
    for (const char16_t unit : engine::ToUtf16(text)) {
        switch (unit) {
            case '"':
                out += "\\\"";
                break;
            case '\\':
                out += "\\\\";
                break;
            case '\b':
                out += "\\b";
                break;
            case '\t':
                out += "\\t";
                break;
            case '\n':
                out += "\\n";
                break;
            case '\f':
                out += "\\f";
                break;
            case '\r':
                out += "\\r";
                break;
            default:
                const bool isPrintableAscii = unit >= 32 && unit <= 126;
                if (isPrintableAscii) {
                    out += static_cast<char>(unit);
                } else {
                    // Write the character's number with four hexadecimal digits, such as \u4e2d.
                    out += "\\u";
                    for (int shift = 12; shift >= 0; shift -= 4) out += HexDigits[(unit >> shift) & 15];
                }
        }
    }
    out += '"';
}

/// Appends the value to `out` as JSON in the format of the analytics server: only ASCII characters, and a
/// space after each comma.
void AppendEncoded(const JsonData& value, std::string& out) {
    // Empty before the first member or element.
    const char* separator = "";
    switch (value.GetKind()) {
        case JsonData::Kind::Object:
            out += '{';
            for (const auto& [name, member] : value.Members()) {
                out += separator;
                separator = ", ";
                AppendQuoted(name, out);
                out += ':';
                AppendEncoded(member, out);
            }
            out += '}';
            break;
        case JsonData::Kind::Array:
            out += '[';
            for (const JsonData& element : value.Elements()) {
                out += separator;
                separator = ", ";
                AppendEncoded(element, out);
            }
            out += ']';
            break;
        case JsonData::Kind::String:
            AppendQuoted(value.AsText(), out);
            break;
        default:
            value.WriteTo(out);
    }
}

}  // namespace

std::string JSONHelper::JsonEncode(const JsonData& value) {
    std::string text;
    AppendEncoded(value, text);
    return text;
}

std::optional<JsonData> JSONHelper::JsonDecode(std::string_view text) {
    try {
        return JsonData::Parse(text);
    } catch (const engine::JsonError&) {
        return std::nullopt;
    }
}

std::string JSONHelper::Quote(std::string_view text) {
    std::string quoted;
    AppendQuoted(text, quoted);
    return quoted;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
