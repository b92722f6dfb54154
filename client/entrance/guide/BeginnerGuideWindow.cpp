#include "client/entrance/guide/BeginnerGuideWindow.h"

#include "client/core/Lang.h"
#include "client/core/Utils.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

void BeginnerGuideWindow::OnCreated() {
    // Index of the button in ExtralDatas, a list of objects from the guide's template file.
    constexpr int NextButton = 0;
    const auto next = MetaCore::Utils::Get(NextButton, this);
    next->GetComponent<engine::ui::Button>()->onClick += {this, &BeginnerGuideWindow::NextButtonClick};

    const auto label = next->GetComponentBelow<engine::ui::TextGraphic>(/*withInactive=*/true);
    label->SetText(MetaCore::Lang::Instance().FormatString("next_btn"));
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
