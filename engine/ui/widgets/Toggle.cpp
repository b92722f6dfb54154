#include "engine/ui/widgets/Toggle.h"

#include "engine/render/Texture.h"

namespace engine::ui {

void Toggle::Set(bool on, bool notify) {
    if (isOn == on) return;

    // If the group doesn't allow all toggles to be off, SetIsOn(false) has no effect: this toggle turns off
    // when another one turns on. SetIsOnWithoutNotify(false) turns it off in any case.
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
        other->isOn = false;
        other->UpdateMark();
        if (notify) other->onValueChanged.Raise(false);
    }
}

void Toggle::Flip() {
    if (ActiveAndEnabled() && IsInteractable()) SetIsOn(!isOn);
}

void Toggle::UpdateMark() {
    if (mark) mark->SetActive(isOn);
}

void Toggle::SetGroup(ToggleGroup* value) {
    if (group) std::erase(group->m_toggles, Ref<Toggle>(this));
    group = value;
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
