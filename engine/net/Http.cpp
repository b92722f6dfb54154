#include "engine/net/Http.h"

#include <algorithm>
#include <cctype>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/net/Url.h"

namespace engine {

namespace {

/// Throws an InvalidArgumentError if the header is invalid or could inject other headers.
void CheckHeader(std::string_view name, std::string_view value) {
    const auto isForbiddenInName = [](unsigned char c) {
        const bool isControl = c < 0x20 || c == 0x7F;
        return isControl || c == ' ' || c == ':';
    };
    if (name.empty() || std::any_of(name.begin(), name.end(), isForbiddenInName)) {
        throw InvalidArgumentError("Invalid name of an HTTP header");
    }

    constexpr std::string_view ForbiddenInValue("\r\n\0", 3);
    if (value.find_first_of(ForbiddenInValue) != value.npos) {
        throw InvalidArgumentError("The value of an HTTP header can't contain line breaks");
    }
}

/// Encodes `text` for a URL-encoded form: letters, digits and "*-._" stay, a blank becomes "+", and all other
/// bytes are percent-encoded.
std::string EncodeFormText(std::string_view text) {
    // Blanks stay in the first step and become "+" in the second one. By then, each "+" of the text itself is
    // encoded.
    const auto stays = [](unsigned char c) {
        const bool isLetterOrDigit = c < 0x7F && std::isalnum(c);
        return isLetterOrDigit || c == '*' || c == '-' || c == '.' || c == '_' || c == ' ';
    };
    const std::string encoded = PercentEncode(text, stays);
    return ReplaceAll(encoded, " ", "+");
}

}  // namespace

HttpHeaders::HttpHeaders(std::initializer_list<Entry> entries) {
    for (const Entry& entry : entries) Set(entry.first, entry.second);
}

void HttpHeaders::Set(std::string_view name, std::string_view value) {
    CheckHeader(name, value);
    if (std::string* present = FindValue(name))
        *present = Trim(value);
    else
        m_entries.emplace_back(name, Trim(value));
}

void HttpHeaders::Add(std::string_view name, std::string_view value) {
    CheckHeader(name, value);
    if (std::string* present = FindValue(name))
        present->append(",").append(Trim(value));
    else
        m_entries.emplace_back(name, Trim(value));
}

void HttpHeaders::Remove(std::string_view name) {
    std::erase_if(m_entries, [&](const Entry& entry) { return EqualsIgnoringCase(entry.first, name); });
}

std::string* HttpHeaders::FindValue(std::string_view name) {
    for (Entry& entry : m_entries) {
        if (EqualsIgnoringCase(entry.first, name)) return &entry.second;
    }
    return nullptr;
}

const std::string* HttpHeaders::Find(std::string_view name) const {
    // FindValue() changes nothing. It isn't const only because its callers may change the value.
    return const_cast<HttpHeaders*>(this)->FindValue(name);
}

std::string HttpHeaders::operator[](std::string_view name) const {
    const std::string* value = Find(name);
    return value ? *value : "";
}

void HttpCall::SetForm(const OrderedMap<std::string, std::string>& fields) {
    body.clear();
    for (const auto& [name, value] : fields) {
        if (!body.empty()) body += '&';
        body += EncodeFormText(name) + "=" + EncodeFormText(value);
    }
    headers.Set("Content-Type", "application/x-www-form-urlencoded");
}

void HttpCall::SetRange(uint64_t from) { headers.Set("Range", "bytes=" + ToText(from) + "-"); }

}  // namespace engine
