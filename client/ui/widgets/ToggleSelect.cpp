#include "client/ui/widgets/ToggleSelect.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

void ToggleSelect::OnCreated() {
    toggle->onValueChanged += {this, [this](bool) { OnToggleChange(); }};
}

bool ToggleSelect::OnUIEventListener(const std::string& event, engine::SceneObject&) {
    const bool enter = event == "PointEnter";
    if (!enter && event != "PointExit") return true;
    if (!toggle->IsOn()) {
        if (hover) hover->SetActive(enter);
        normal->SetActive(!enter);
    }
    return false;
}

void ToggleSelect::OnToggleChange() {
    const bool on = toggle->IsOn();
    selected->SetActive(on);
    normal->SetActive(!on);
    if (!on && hover) hover->SetActive(false);
    BubbleEvent(on ? selectEventType : unSelectedEventType, Owner());
}

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
