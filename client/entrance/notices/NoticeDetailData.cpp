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

/// Reads the children of this node into `datas`.
void NoticeDetailData::CheckChild(const JsonData& node) {
    const JsonData* child = node.GetValue("child");
    if (!child) return;
    if (child->IsArray()) {
        for (const JsonData& element : child->Elements()) Parse(element);
    } else {
        Parse(*child);
    }
}

/// Reads a node and its children into `datas`. If the node can't be read, logs that and leaves it out.
void NoticeDetailData::Parse(const JsonData& node) {
    try {
        const std::string tag = node.GetValue("tag", "");
        const bool isText = tag.empty();
        if (!isText) {
            ParseTag(tag, node);
            return;
        }

        // If this text is in a list entry, the next paragraph is no longer the entry's first one.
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
        // Start a new element, to which the paragraph's text is then added.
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
    // The entry's first paragraph belongs to this element, so AddText() mustn't start another one for it.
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

/// Appends text to the previous element. Starts a new element if the previous one isn't a text, if `text` is
/// a line break, or if `startsElement` is true.
void NoticeDetailData::AddText(const std::string& text, bool startsElement) {
    const bool isAfterText = !datas.empty() && datas.back().type == Type::Content;
    if (isAfterText && !startsElement && text != "\n") {
        datas.back().detail += text;
        return;
    }

    // ParseTag() starts each paragraph with an empty text. The first paragraph in a list entry needs no new
    // element, because the entry has just started one.
    const bool isParagraphStart = startsElement && text.empty();
    if (isParagraphStart && m_isAtEntryStart) return;

    datas.push_back({Type::Content, text});
}

void NoticeDetailData::AddImage(const JsonData& node) {
    const std::string address = Attribute(node, "src");
    if (!address.empty()) datas.push_back({Type::Image, address});
}

/// Adds a title. Titles of the same type that follow each other become one.
void NoticeDetailData::AddTitle(Type type, const std::string& text) {
    if (!datas.empty() && datas.back().type == type)
        datas.back().detail += text;
    else
        datas.push_back({type, text});
}

// --- Inline elements

/// Returns the text of a node, or of all nodes in an array, with markup. If there are pictures between the
/// texts, adds them to `datas`, so they appear before the text.
std::string NoticeDetailData::ParseRichText(const JsonData* value) {
    if (!value) return "";
    if (!value->IsArray()) return ParseInline(*value);
    std::string text;
    for (const JsonData& node : value->Elements()) text += ParseInline(node);
    return text;
}

/// Returns the text of a node with markup. Pictures can't stand in a text, so they become elements before it.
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

/// Returns `text` in the colour that the style of `node` sets.
std::string NoticeDetailData::ParseSpan(const JsonData& node, const std::string& text) {
    const JsonData* attributes = node.GetValue("attr");
    const JsonData* style = attributes ? attributes->GetValue("style") : nullptr;
    if (!style) return text;

    // The announcement's HTML was converted to JSON, which has split the style into words: "color:",
    // "rgb(255,", "102,", "0);"
    const std::vector<JsonData>& words = style->Elements();
    const auto isColour = [](const JsonData& word) { return word.ToString().starts_with("color:"); };
    const auto property = std::ranges::find_if(words, isColour);
    if (property == words.end()) return text;

    // The three words behind "color:" are the value. If there are fewer, ToHexColour() logs an error.
    std::string colour;
    const bool hasValue = words.end() - property > 3;
    if (hasValue) colour = property[1].ToString() + property[2].ToString() + property[3].ToString();
    colour = engine::ReplaceAll(colour, "rgb(", "");
    colour = engine::ReplaceAll(colour, ");", "");
    const std::optional<std::string> hex = ToHexColour(colour);
    return hex ? "<color=#" + *hex + ">" + text + "</color>" : text;
}

}  // namespace Telvo::Zuzi::QEL::Notice
