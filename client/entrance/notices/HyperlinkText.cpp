#include "client/entrance/notices/HyperlinkText.h"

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

}  // namespace

std::string HyperlinkText::ToMarkup(std::vector<HyperlinkInfo>* links) const {
    constexpr std::string_view Begin = "<a href=", End = "</a>";
    const std::string text = engine::ReplaceAll(Text(), LinkMarkText, "");
    std::string shown;
    const char* edge = links ? LinkMarkText : "";
    size_t done = 0, bracket = 0;
    for (size_t at = text.find(Begin); at != text.npos; at = text.find(Begin, at + 1)) {
        const size_t address = at + Begin.size();
        if (bracket < address) bracket = text.find_first_of("> \t\n", address);
        if (bracket == text.npos) break;
        if (text[bracket] != '>' || bracket == address) continue;
        const size_t end = text.find(End, bracket);
        if (end == text.npos) break;
        const std::string name = text.substr(bracket + 1, end - bracket - 1);
        shown += text.substr(done, at - done);
        if (links) links->push_back({0, 0, text.substr(address, bracket - address)});
        shown += edge + ("<color=#326CFD>" + name) + "</color>" + edge;
        done = end + End.size();
        at = done - 1;
    }
    return shown + text.substr(done);
}

std::vector<HyperlinkText::HyperlinkInfo> HyperlinkText::Links() const {
    std::vector<HyperlinkInfo> links;
    const std::u32string marked = engine::ui::ReadMarkup(ToMarkup(&links)).text;
    int place = 0;
    size_t edges = 0;
    for (const char32_t character : marked) {
        if (character != LinkMark) {
            ++place;
        } else if (edges < 2 * links.size()) {
            HyperlinkInfo& link = links[edges / 2];
            (edges++ % 2 == 0 ? link.startIndex : link.endIndex) = place;
        }
    }
    return links;
}

void HyperlinkText::OnPointerClick(engine::ui::PointerData& data) {
    const auto place = engine::ui::ScreenToLocal(Rectangle(), data.position, data.PressCamera());
    if (!place) return;
    for (const HyperlinkInfo& link : Links()) {
        for (const engine::Rectangle& box :
             ShownLayout().RangeRectangles(link.startIndex, link.endIndex - link.startIndex)) {
            if (!box.Contains(*place)) continue;
            engine::LogInfo("超链接信息：{0}", link.name);
            onHrefClick.Raise(link.name);
            const auto address = engine::Url::Parse(link.name);
            if (address && (address->scheme == "http" || address->scheme == "https"))
                engine::Device::Get().openUrl(address->Text() + Fragment(link.name));
            return;
        }
    }
}

}  // namespace Telvo::Zuzi::QEL::Notice
