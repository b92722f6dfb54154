#include "client/entrance/notices/HyperlinkText.h"

#include "engine/base/Log.h"
#include "engine/device/Device.h"
#include "engine/net/Url.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/text/Markup.h"

namespace Telvo::Zuzi::QEL::Notice {

std::string HyperlinkText::Replace(std::vector<HyperlinkInfo>* links) const {
    constexpr std::string_view Begin = "<a href=", End = "</a>";
    const std::string& text = Text();
    std::string shown;
    size_t done = 0;
    const auto length = [](std::string_view marked) {
        return static_cast<int>(engine::ui::ReadMarkup(marked).text.size());
    };
    for (size_t at = text.find(Begin); at != text.npos; at = text.find(Begin, at + 1)) {
        const size_t address = at + Begin.size(), bracket = text.find_first_of("> \t\n", address);
        if (bracket == text.npos || text[bracket] != '>' || bracket == address) continue;
        const size_t end = text.find(End, bracket);
        if (end == text.npos) break;
        const std::string name = text.substr(bracket + 1, end - bracket - 1);
        shown += text.substr(done, at - done);
        if (links) {
            const int start = length(shown);
            links->push_back({start, start + length(name), text.substr(address, bracket - address)});
        }
        shown += "<color=#326CFD>" + name + "</color>";
        done = end + End.size();
        at = done - 1;
    }
    return shown + text.substr(done);
}

std::vector<HyperlinkText::HyperlinkInfo> HyperlinkText::Links() const {
    std::vector<HyperlinkInfo> links;
    Replace(&links);
    return links;
}

void HyperlinkText::OnPointerClick(engine::ui::PointerData& data) {
    const auto* canvas = GetCanvas();
    const auto place =
        engine::ui::ScreenToLocal(Rectangle(), data.position, canvas ? canvas->EventCamera() : nullptr);
    if (!place) return;
    for (const HyperlinkInfo& link : Links()) {
        for (const engine::Rectangle& box :
             ShownLayout().Boxes(link.startIndex, link.endIndex - link.startIndex)) {
            if (!box.Contains(*place)) continue;
            engine::LogInfo("超链接信息：{0}", link.name);
            onHrefClick.Raise(link.name);
            const auto address = engine::Url::Parse(link.name);
            if (address && (address->scheme == "http" || address->scheme == "https"))
                engine::Device::Get().openUrl(address->Text());
            return;
        }
    }
}

}  // namespace Telvo::Zuzi::QEL::Notice
