#include "engine/ui/widgets/Toggle.h"

#include "engine/render/Texture.h"

namespace engine::ui {

void Toggle::Set(bool on, bool notify) {
    if (isOn == on) return;
    // Of a group that wants one on, only another one's turning on takes this one's place.
    if (!on && notify && group && !group->allowSwitchOff && ActiveAndEnabled()) return;
    isOn = on;
    ShowMark();
    if (on && group) {
        for (const Ref<Toggle>& other : std::vector(group->m_toggles)) {
            if (!other || other == this || !other->isOn) continue;
            other->isOn = false;
            other->ShowMark();
            if (notify) other->onValueChanged.Raise(false);
        }
    }
    if (notify) onValueChanged.Raise(on);
}

void Toggle::Flip() {
    if (ActiveAndEnabled() && IsInteractable()) SetIsOn(!isOn);
}

void Toggle::ShowMark() {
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
    ShowMark();
    if (group) group->m_toggles.push_back(this);
}

void Toggle::OnLeave() {
    if (group) std::erase(group->m_toggles, Ref<Toggle>(this));
    Selectable::OnLeave();
}

}  // namespace engine::ui
