#pragma once

#include <vector>

#include "engine/ui/events/Handlers.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::Zuzi::QEL::Notice {

/// A label that also knows <a href=ADDRESS>...</a>: shows it in the colour of links, and opens it in the
/// system's browser when it's tapped. Only web addresses open.
class HyperlinkText : public engine::ui::Label, public engine::ui::ClickHandler {
public:
    struct HyperlinkInfo {
        /// Characters of the shown text.
        int startIndex = 0, endIndex = 0;
        /// The address.
        std::string name;
    };

    /// Of the present text.
    std::vector<HyperlinkInfo> Links() const;
    /// What was tapped, before it opens.
    engine::Event<const std::string&> onHrefClick;

    void OnPointerClick(engine::ui::PointerData& data) override;

    BOOST_DESCRIBE_CLASS(HyperlinkText, (engine::ui::Label), (), (), ())

protected:
    std::string ShownText() const override { return Replace(nullptr); }

private:
    /// Also tells where the links are, when somebody wants to know.
    std::string Replace(std::vector<HyperlinkInfo>* links) const;
};

}  // namespace Telvo::Zuzi::QEL::Notice
