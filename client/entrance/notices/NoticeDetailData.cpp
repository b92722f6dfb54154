#include "client/entrance/notices/NoticeDetailData.h"

#include <algorithm>
#include <cstdio>
#include <optional>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::Notice {

using engine::JsonData;
using Type = NoticeDetailItemType;

namespace {

std::string Attribute(const JsonData& node, const char* name) {
    const JsonData* attributes = node.GetValue("attr");
    return attributes && attributes->IsObject() ? attributes->GetValue(name, "") : "";
}

/// Converts a colour to six hexadecimal digits, as the label's markup needs it. `colour` consists of three
/// numbers with commas between them. Logs an error and returns null if it's invalid.
std::optional<std::string> ToHexColour(const std::string& colour) {
    const std::vector<std::string> channels = engine::Split(colour, ",");
    if (channels.size() != 3) {
        engine::LogWarning("Invalid RGB format: {0}", colour);
        return std::nullopt;
    }

    unsigned rgb[3];
    for (size_t channel = 0; channel < 3; ++channel) {
        const auto number = engine::ParseInteger<uint16_t>(engine::Trim(channels[channel]));
        if (!number || *number > 255) {
            engine::LogError("Error parsing color: {0}", channels[channel]);
            return std::nullopt;
        }
        rgb[channel] = *number;
    }
    char hex[8];
    std::snprintf(hex, sizeof hex, "%02X%02X%02X", rgb[0], rgb[1], rgb[2]);
    return hex;
}

}  // namespace

NoticeDetailData::NoticeDetailData(const std::string& json) {
    const JsonData root = JsonData::Parse(json);
    if (root.IsObject()) CheckChild(root);
}

// --- Blocks

void NoticeDetailData::CheckChild(const JsonData& node) {
    const JsonData* child = node.GetValue("child");
    if (!child) return;
    if (child->IsArray()) {
        for (const JsonData& element : child->Elements()) Parse(element);
    } else {
        Parse(*child);
    }
}

void NoticeDetailData::Parse(const JsonData& node) {
    try {
        const std::string tag = node.GetValue("tag", "");
        const bool isText = tag.empty();
        if (!isText) {
            ParseTag(tag, node);
            return;
        }

        m_isAtEntryStart = false;
        AddText(node.GetValue("text", ""), /*startsElement=*/false);
    } catch (const std::exception& error) {
        engine::LogError("Notice parse error: {0}", error.what());
    }
}

void NoticeDetailData::ParseTag(const std::string& tag, const JsonData& node) {
    if (tag == "span" || tag == "strong" || tag == "em") {
        AddText(ParseInline(node), /*startsElement=*/false);
    } else if (tag == "h1" || tag == "h2") {
        AddTitle(tag == "h1" ? Type::FirstTitle : Type::SecondTitle, ParseRichText(node.GetValue("child")));
    } else if (tag == "p") {
        AddText("", /*startsElement=*/true);
        CheckChild(node);
    } else if (tag == "br") {
        AddText("\n", /*startsElement=*/false);
        CheckChild(node);
    } else if (tag == "li") {
        ParseListEntry(node);
    } else if (tag == "hr") {
        ParseLine(node);
    } else if (tag == "img") {
        AddImage(node);
    } else if (tag == "a") {
        ParseLink(node);
    } else {
        CheckChild(node);
    }
}

void NoticeDetailData::ParseListEntry(const JsonData& node) {
    datas.push_back({.type = Type::Content, .haveLi = true});
    m_isAtEntryStart = true;
    CheckChild(node);
    m_isAtEntryStart = false;
}

void NoticeDetailData::ParseLine(const JsonData& node) {
    datas.push_back({.type = Type::Line});
    m_isAtEntryStart = false;
    CheckChild(node);
}

void NoticeDetailData::ParseLink(const JsonData& node) {
    const std::string address = Attribute(node, "href");
    const std::string text = ParseRichText(node.GetValue("child"));
    // Show the link as plain text if its address contains spaces or ">", because the label's markup doesn't
    // support that.
    const bool isSupported = !address.empty() && address.find_first_of(" \t\n>") == std::string::npos;
    AddText(isSupported ? "<a href=" + address + ">" + text + "</a>" : text, /*startsElement=*/true);
}

void NoticeDetailData::AddText(const std::string& text, bool startsElement) {
    // Continue the previous text, unless the caller wants a new one or this is a line break.
    const bool isAfterText = !datas.empty() && datas.back().type == Type::Content;
    if (isAfterText && !startsElement && text != "\n") {
        datas.back().detail += text;
        return;
    }

    // The first paragraph in a list entry belongs to the entry, so don't start a new element for it.
    const bool isNewParagraph = startsElement && text.empty();
    if (isNewParagraph && m_isAtEntryStart) return;

    datas.push_back({Type::Content, text});
}

void NoticeDetailData::AddImage(const JsonData& node) {
    const std::string address = Attribute(node, "src");
    if (!address.empty()) datas.push_back({Type::Image, address});
}

void NoticeDetailData::AddTitle(Type type, const std::string& text) {
    if (!datas.empty() && datas.back().type == type)
        datas.back().detail += text;
    else
        datas.push_back({type, text});
}

// --- Inline elements

std::string NoticeDetailData::ParseRichText(const JsonData* value) {
    if (!value) return "";
    if (!value->IsArray()) return ParseInline(*value);
    std::string text;
    for (const JsonData& node : value->Elements()) text += ParseInline(node);
    return text;
}

std::string NoticeDetailData::ParseInline(const JsonData& node) {
    if (node.GetValue("node", "") == "text") return node.GetValue("text", "");
    const std::string tag = node.GetValue("tag", "");
    if (tag == "img") {
        AddImage(node);
        return "";
    }
    const std::string text = ParseRichText(node.GetValue("child"));
    if (tag == "strong") return "<b>" + text + "</b>";
    if (tag == "em") return "<i>" + text + "</i>";
    return tag == "span" ? ParseSpan(node, text) : text;
}

std::string NoticeDetailData::ParseSpan(const JsonData& node, const std::string& text) {
    const JsonData* attributes = node.GetValue("attr");
    const JsonData* style = attributes ? attributes->GetValue("style") : nullptr;
    if (!style) return text;

    // The style comes as an array of words: "color:", "rgb(255,", "102,", "0);"
    const std::vector<JsonData>& words = style->Elements();
    const auto isColour = [](const JsonData& word) { return word.ToString().starts_with("color:"); };
    const auto property = std::ranges::find_if(words, isColour);
    if (property == words.end()) return text;

    std::string colour;
    const bool hasValue = words.end() - property > 3;
    if (hasValue) colour = property[1].ToString() + property[2].ToString() + property[3].ToString();
    colour = engine::ReplaceAll(colour, "rgb(", "");
    colour = engine::ReplaceAll(colour, ");", "");
    const std::optional<std::string> hex = ToHexColour(colour);
    return hex ? "<color=#" + *hex + ">" + text + "</color>" : text;
}

}  // namespace Telvo::Zuzi::QEL::Notice
