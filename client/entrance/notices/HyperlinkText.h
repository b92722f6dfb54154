#pragma once

#include <vector>

#include "engine/ui/events/Handlers.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::Zuzi::QEL::Notice {

/// A label with links, which are written as <a href=ADDRESS>...</a>. Links are coloured. When the user taps a
/// link with a web address, it opens in the system's browser.
class HyperlinkText : public engine::ui::Label, public engine::ui::ClickHandler {
public:
    struct HyperlinkInfo {
        /// `startIndex`: index of the link's first character in the displayed text. `endIndex`: index of the
        /// first character behind the link.
        int startIndex = 0, endIndex = 0;
        /// The link's address.
        std::string name;
    };

    /// Returns the links in the current text, with their positions in the displayed text.
    std::vector<HyperlinkInfo> Links() const;
    /// Raised with the address when the user taps a link, before the address opens.
    engine::Event<const std::string&> onHrefClick;

    void OnPointerClick(engine::ui::PointerData& data) override;

    BOOST_DESCRIBE_CLASS(HyperlinkText, (engine::ui::Label), (), (), ())

protected:
    /// Returns the text, with each link as coloured text.
    std::string ShownText() const override;

private:
    static void OpenInBrowser(const std::string& address);
};

}  // namespace Telvo::Zuzi::QEL::Notice
