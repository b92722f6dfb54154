#include "engine/ui/widgets/Toggle.h"

#include "engine/render/Texture.h"

namespace engine::ui {

/// Turns the toggle on or off. Only with `notify`, raises onValueChanged.
void Toggle::Set(bool on, bool notify) {
    if (isOn == on) return;

    // If the group needs one toggle that is on, this one stays on until another one is turned on. Only
    // SetIsOnWithoutNotify(), which sets `notify` to false, turns it off in any case.
    const bool mustStayOn = group && !group->allowSwitchOff && ActiveAndEnabled();
    if (!on && notify && mustStayOn) return;

    isOn = on;
    UpdateMark();
    if (on && group) TurnOffOthers(notify);
    if (notify) onValueChanged.Raise(on);
}

/// Turns off the other toggles of the group.
void Toggle::TurnOffOthers(bool notify) {
    // Copy the list, because the handlers may change it.
    const std::vector<Ref<Toggle>> toggles = group->m_toggles;
    for (const Ref<Toggle>& other : toggles) {
        if (!other || other == this || !other->isOn) continue;
        // Set(false) could refuse this, to keep one toggle of the group on.
        other->isOn = false;
        other->UpdateMark();
        if (notify) other->onValueChanged.Raise(false);
    }
}

/// Switches the toggle to its other state, as a click does.
void Toggle::Flip() {
    if (ActiveAndEnabled() && IsInteractable()) SetIsOn(!isOn);
}

void Toggle::UpdateMark() {
    if (mark) mark->SetActive(isOn);
}

/// Moves the toggle to another group; null removes it from its group.
void Toggle::SetGroup(ToggleGroup* value) {
    if (group) std::erase(group->m_toggles, Ref<Toggle>(this));
    group = value;
    // A disabled toggle is added to the list when it's enabled; see OnJoin().
    if (value && ActiveAndEnabled()) value->m_toggles.push_back(this);
}

void Toggle::OnPointerClick(PointerData& data) {
    if (data.button == 0) Flip();
}

void Toggle::OnJoin() {
    Selectable::OnJoin();
    UpdateMark();
    if (group) group->m_toggles.push_back(this);
}

void Toggle::OnLeave() {
    if (group) std::erase(group->m_toggles, Ref<Toggle>(this));
    Selectable::OnLeave();
}

}  // namespace engine::ui
