#include "client/entrance/notices/NoticeDetailData.h"

#include <cstdio>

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

}  // namespace

NoticeDetailData::NoticeDetailData(const std::string& json) {
    const JsonData root = JsonData::Parse(json);
    if (root.IsObject()) CheckChild(root);
}

// --- Blocks

void NoticeDetailData::CheckChild(const JsonData& node) {
    const JsonData* child = node.GetValue("child");
    if (!child) return;
    if (!child->IsArray()) return Parse(*child);
    for (const JsonData& element : child->Elements()) Parse(element);
}

void NoticeDetailData::Parse(const JsonData& node) {
    try {
        const std::string tag = node.GetValue("tag", "");
        if (!tag.empty()) return ParseTag(tag, node);
        if (leafTextCnt >= 0) ++leafTextCnt;
        AddText(node.GetValue("text", ""), false);
    } catch (const std::exception& error) {
        engine::LogError("Notice parse error: {0}", error.what());
    }
}

void NoticeDetailData::ParseTag(const std::string& tag, const JsonData& node) {
    if (tag == "span" || tag == "strong" || tag == "em") {
        AddText(ParseInline(node), false);
    } else if (tag == "h1" || tag == "h2") {
        AddTitle(tag == "h1" ? Type::FirstTitle : Type::SecondTitle, ParseRichText(node.GetValue("child")));
    } else if (tag == "p") {
        AddText("", true);
        CheckChild(node);
    } else if (tag == "br") {
        AddText("\n", false);
        CheckChild(node);
    } else if (tag == "li") {
        datas.push_back({Type::Content, "", true});
        curParseTag = tag;
        leafTextCnt = 0;
        CheckChild(node);
        curParseTag.clear();
        leafTextCnt = -1;
    } else if (tag == "hr") {
        datas.push_back({Type::Line});
        curParseTag = tag;
        CheckChild(node);
        curParseTag.clear();
    } else if (tag == "img") {
        AddImage(node);
    } else if (tag == "a") {
        const std::string address = Attribute(node, "href"), text = ParseRichText(node.GetValue("child"));
        // Show the link as plain text if its address contains spaces or ">", because the label's markup
        // doesn't support that.
        const bool leads = !address.empty() && address.find_first_of(" \t\n>") == std::string::npos;
        AddText(leads ? "<a href=" + address + ">" + text + "</a>" : text, true);
    } else {
        CheckChild(node);
    }
}

void NoticeDetailData::AddText(const std::string& text, bool isNew) {
    if (!datas.empty() && datas.back().type == Type::Content && !isNew && text != "\n") {
        datas.back().detail += text;
        return;
    }
    // The first paragraph in a list entry belongs to the entry, so don't start a new element for it.
    if (isNew && curParseTag == "li" && text.empty() && leafTextCnt <= 0) return;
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
    for (size_t i = 0; i < words.size(); ++i) {
        if (!words[i].ToString().starts_with("color:")) continue;
        std::string colour;
        for (size_t part = i + 1; part <= i + 3 && i + 3 < words.size(); ++part)
            colour += words[part].ToString();
        colour = engine::ReplaceAll(engine::ReplaceAll(colour, "rgb(", ""), ");", "");
        const std::vector<std::string> channels = engine::Split(colour, ",");
        if (channels.size() != 3) {
            engine::LogWarning("Invalid RGB format: {0}", colour);
            return text;
        }
        unsigned rgb[3];
        for (size_t channel = 0; channel < 3; ++channel) {
            const auto number = engine::ParseInteger<uint16_t>(engine::Trim(channels[channel]));
            if (!number || *number > 255) {
                engine::LogError("Error parsing color: {0}", channels[channel]);
                return text;
            }
            rgb[channel] = *number;
        }
        char hex[8];
        std::snprintf(hex, sizeof hex, "%02X%02X%02X", rgb[0], rgb[1], rgb[2]);
        return "<color=#" + std::string(hex) + ">" + text + "</color>";
    }
    return text;
}

}  // namespace Telvo::Zuzi::QEL::Notice
