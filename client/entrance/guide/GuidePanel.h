#pragma once

#include <array>

#include "client/core/BaseXRBehaviour.h"
#include "engine/ui/RectangleTransform.h"
#include "engine/ui/widgets/Toggle.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// An introduction with several pages, which lie side by side on a strip. The last page is followed by the
/// first one.
class GuidePanel : public MetaCore::BaseXRBehaviour {
public:
    void LeftClick() { TurnPages(-1); }
    void RightClick() { TurnPages(1); }
    void EnterClick();

    void OnCreated() override;
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(GuidePanel, (MetaCore::BaseXRBehaviour), (LeftClick, RightClick, EnterClick), (), ())

private:
    /// Indices in ExtralDatas, a list of objects from the panel's template file. The objects before
    /// LeftButton are toggles, one for each page.
    enum Part { LeftButton = 5, RightButton, EnterButton, Strip };

    void TurnPages(int pages);

    /// The toggles of the pages. Null if the template lacks them.
    std::array<engine::Ref<engine::ui::Toggle>, LeftButton> m_toggles;
    /// `m_page`: the page to which the user has turned. `m_shownPage`: the page that is shown. OnFrame()
    /// shows the new page.
    int m_page = 0, m_shownPage = 0;
    engine::Ref<engine::RectangleTransform> m_strip;
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
