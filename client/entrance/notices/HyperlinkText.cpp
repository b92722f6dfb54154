#include "client/entrance/notices/HyperlinkText.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/device/Device.h"
#include "engine/net/Url.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/text/Markup.h"

namespace Telvo::Zuzi::QEL::Notice {

namespace {

/// A character that marks both ends of each link, so that Links() can find them. It never occurs in displayed
/// texts.
constexpr char32_t LinkMark = U'\uFDD0';
constexpr const char* LinkMarkText = "\uFDD0";

/// Returns the part of an address from the "#" on; an empty text if there is no "#". engine::Url drops this
/// part, but the browser needs it.
std::string Fragment(const std::string& address) {
    const size_t mark = address.find('#');
    return mark == address.npos ? "" : address.substr(mark);
}

/// A link as it's written in a label's text.
struct WrittenLink {
    /// The positions in the text at which the link begins and ends, with its tags.
    size_t begin = 0, end = 0;
    std::string address, text;
};

/// Returns the links in `text`. Leaves out those that aren't complete or have no valid address.
std::vector<WrittenLink> FindLinks(const std::string& text) {
    constexpr std::string_view BeginTag = "<a href=", EndTag = "</a>";
    std::vector<WrittenLink> links;
    size_t begin = text.find(BeginTag), addressEnd = 0;
    while (begin != text.npos) {
        const size_t addressBegin = begin + BeginTag.size();
        // Find the end of the address. If the last result is behind this position, use it again. Otherwise, a
        // text with many incomplete links would take very long.
        if (addressEnd < addressBegin) addressEnd = text.find_first_of("> \t\n", addressBegin);
        if (addressEnd == text.npos) break;
        const bool isAddressValid = text[addressEnd] == '>' && addressEnd != addressBegin;
        if (!isAddressValid) {
            begin = text.find(BeginTag, addressBegin);
            continue;
        }

        const size_t textBegin = addressEnd + 1;
        const size_t textEnd = text.find(EndTag, textBegin);
        if (textEnd == text.npos) break;
        const size_t end = textEnd + EndTag.size();
        links.push_back({.begin = begin,
                         .end = end,
                         .address = text.substr(addressBegin, addressEnd - addressBegin),
                         .text = text.substr(textBegin, textEnd - textBegin)});
        begin = text.find(BeginTag, end);
    }
    return links;
}

/// Returns `text` with each of its links as coloured text, and puts `mark` at both ends of each link. `mark`
/// is empty if the result is displayed, or LinkMarkText if the caller searches it for the links.
std::string ColourLinks(const std::string& text, const std::vector<WrittenLink>& links,
                        const std::string& mark) {
    std::string markup;
    size_t copied = 0;
    for (const WrittenLink& link : links) {
        markup += text.substr(copied, link.begin - copied);
        markup += mark + "<color=#326CFD>" + link.text + "</color>" + mark;
        copied = link.end;
    }
    return markup + text.substr(copied);
}

}  // namespace

std::string HyperlinkText::ShownText() const {
    const std::string text = engine::ReplaceAll(Text(), LinkMarkText, "");
    return ColourLinks(text, FindLinks(text), /*mark=*/"");
}

std::vector<HyperlinkText::HyperlinkInfo> HyperlinkText::Links() const {
    // If the text already contains marks, remove them, because they would be taken for the ends of links.
    const std::string text = engine::ReplaceAll(Text(), LinkMarkText, "");
    const std::vector<WrittenLink> written = FindLinks(text);
    // The displayed text has no tags, so the links have other positions there. To find them, put marks around
    // the links.
    const std::u32string marked = engine::ui::ReadMarkup(ColourLinks(text, written, LinkMarkText)).text;

    // Count the displayed characters up to each mark.
    std::vector<int> marks;
    int index = 0;
    for (const char32_t character : marked) {
        if (character == LinkMark)
            marks.push_back(index);
        else
            ++index;
    }

    // Each link has two marks, at its start and at its end. Make sure that the loop below finds all of them.
    marks.resize(2 * written.size());
    std::vector<HyperlinkInfo> links;
    for (size_t i = 0; i < written.size(); ++i) {
        links.push_back(
            {.startIndex = marks[2 * i], .endIndex = marks[2 * i + 1], .name = written[i].address});
    }
    return links;
}

/// Opens the link that the user has tapped, if any.
void HyperlinkText::OnPointerClick(engine::ui::PointerData& data) {
    const auto position = engine::ui::ScreenToLocal(Rectangle(), data.position, data.PressCamera());
    if (!position) return;
    for (const HyperlinkInfo& link : Links()) {
        // If the link is broken across lines, it has an area on each line.
        const int length = link.endIndex - link.startIndex;
        const auto areas = ShownLayout().RangeRectangles(link.startIndex, length);
        const bool isClicked = std::ranges::any_of(
            areas, [&position](const engine::Rectangle& area) { return area.Contains(*position); });
        if (!isClicked) continue;

        engine::LogInfo("超链接信息：{0}", link.name);
        onHrefClick.Raise(link.name);
        OpenInBrowser(link.name);
        return;
    }
}

void HyperlinkText::OpenInBrowser(const std::string& address) {
    const auto url = engine::Url::Parse(address);
    const bool isWebAddress = url && (url->scheme == "http" || url->scheme == "https");
    if (isWebAddress) engine::Device::Get().openUrl(url->Text() + Fragment(address));
}

}  // namespace Telvo::Zuzi::QEL::Notice
