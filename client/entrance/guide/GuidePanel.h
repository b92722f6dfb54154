#pragma once

#include <vector>

#include "client/core/BaseXRBehaviour.h"
#include "engine/ui/RectangleTransform.h"
#include "engine/ui/widgets/Toggle.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// An introduction in pages that lie side by side on a strip. It goes round: after the last page comes the
/// first.
class GuidePanel : public MetaCore::BaseXRBehaviour {
public:
    void LeftClick() { Turn(-1); }
    void RightClick() { Turn(1); }
    void EnterClick();

    void OnCreated() override;
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(GuidePanel, (MetaCore::BaseXRBehaviour), (LeftClick, RightClick, EnterClick), (), ())

private:
    /// Places in ExtralDatas; before them stands a toggle for each page.
    enum Part { LeftButton = 5, RightButton, EnterButton, Strip };

    void Turn(int pages);

    std::vector<engine::Ref<engine::ui::Toggle>> toggles;
    int activeIndex = 0, lastIndex = 0;
    engine::Ref<engine::RectangleTransform> root;
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
