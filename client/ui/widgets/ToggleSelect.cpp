#include "client/ui/widgets/ToggleSelect.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

void ToggleSelect::OnCreated() {
    toggle->onValueChanged += {this, [this](bool) { OnToggleChange(); }};
}

/// Shows whether a pointer is over the toggle. Returns whether the event goes on to the objects above this
/// one.
bool ToggleSelect::OnUIEventListener(const std::string& event, engine::SceneObject&) {
    const bool hasEntered = event == "PointEnter";
    const bool hasLeft = event == "PointExit";
    if (!hasEntered && !hasLeft) return true;

    // While the toggle is on, it looks the same with and without a pointer over it.
    if (!toggle->IsOn()) {
        if (hover) hover->SetActive(hasEntered);
        normal->SetActive(!hasEntered);
    }
    return false;
}

/// Shows the toggle's new state, and reports it to the objects above.
void ToggleSelect::OnToggleChange() {
    const bool isOn = toggle->IsOn();
    selected->SetActive(isOn);
    normal->SetActive(!isOn);
    // A pointer that left while the toggle was on hasn't hidden `hover`.
    if (!isOn && hover) hover->SetActive(false);
    BubbleEvent(isOn ? selectEventType : unSelectedEventType, Owner());
}

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
