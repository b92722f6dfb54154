#include "engine/ui/widgets/Toggle.h"

#include "engine/render/Texture.h"

namespace engine::ui {

void Toggle::Set(bool on, bool notify) {
    if (isOn == on) return;
    // If the group doesn't allow all toggles to be off, SetIsOn(false) has no effect: this toggle turns off
    // when another one turns on.
    if (!on && notify && group && !group->allowSwitchOff && ActiveAndEnabled()) return;
    isOn = on;
    UpdateMark();
    if (on && group) {
        for (const Ref<Toggle>& other : std::vector(group->m_toggles)) {
            if (!other || other == this || !other->isOn) continue;
            other->isOn = false;
            other->UpdateMark();
            if (notify) other->onValueChanged.Raise(false);
        }
    }
    if (notify) onValueChanged.Raise(on);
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
