#include "client/entrance/guide/BeginnerGuideWindow.h"

#include "client/core/Lang.h"
#include "client/core/Utils.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

void BeginnerGuideWindow::OnCreated() {
    const auto next = MetaCore::Utils::Get(0, this);
    next->GetComponent<engine::ui::Button>()->onClick += {this, &BeginnerGuideWindow::NextButtonClick};
    next->GetComponentBelow<engine::ui::TextGraphic>(true)->SetText(
        MetaCore::Lang::Instance().FormatString("next_btn"));
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
