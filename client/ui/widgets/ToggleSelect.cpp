#include "client/ui/widgets/ToggleSelect.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

void ToggleSelect::OnCreated() {
    toggle->onValueChanged += {this, [this](bool) { OnToggleChange(); }};
}

bool ToggleSelect::OnUIEventListener(const std::string& event, engine::SceneObject&) {
    const bool hasEntered = event == "PointEnter";
    const bool hasLeft = event == "PointExit";
    // Leave all other events to the objects above this one.
    if (!hasEntered && !hasLeft) return true;

    if (!toggle->IsOn()) {
        if (hover) hover->SetActive(hasEntered);
        normal->SetActive(!hasEntered);
    }
    return false;
}

void ToggleSelect::OnToggleChange() {
    const bool isOn = toggle->IsOn();
    selected->SetActive(isOn);
    normal->SetActive(!isOn);
    if (!isOn && hover) hover->SetActive(false);
    BubbleEvent(isOn ? selectEventType : unSelectedEventType, Owner());
}

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
