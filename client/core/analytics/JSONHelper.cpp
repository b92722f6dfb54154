#include "client/core/analytics/JSONHelper.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::JsonData;

namespace {

void Quote(std::string_view text, std::string& out) {
    constexpr char digits[] = "0123456789abcdef";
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
                if (unit >= 32 && unit <= 126) {
                    out += static_cast<char>(unit);
                } else {
                    out += "\\u";
                    for (int shift = 12; shift >= 0; shift -= 4) out += digits[unit >> shift & 15];
                }
        }
    }
    out += '"';
}

void Encode(const JsonData& value, std::string& out) {
    const char* separator = "";
    switch (value.GetKind()) {
        case JsonData::Kind::Object:
            out += '{';
            for (const auto& [name, member] : value.Members()) {
                out += std::exchange(separator, ", ");
                Quote(name, out);
                out += ':';
                Encode(member, out);
            }
            out += '}';
            break;
        case JsonData::Kind::Array:
            out += '[';
            for (const JsonData& element : value.Elements()) {
                out += std::exchange(separator, ", ");
                Encode(element, out);
            }
            out += ']';
            break;
        case JsonData::Kind::String:
            Quote(value.AsText(), out);
            break;
        default:
            value.WriteTo(out);
    }
}

}  // namespace

std::string JSONHelper::JsonEncode(const JsonData& value) {
    std::string text;
    Encode(value, text);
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
    MetaCore::Quote(text, quoted);
    return quoted;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
