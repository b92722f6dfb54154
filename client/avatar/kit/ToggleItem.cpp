#include "client/avatar/kit/ItemObjectManager.h"

namespace LOM::Ivra {

ToggleItem::ToggleItem(engine::ui::Toggle* toggle, int32_t index, Action action)
    : m_toggle(toggle), m_index(index), m_action(std::move(action)) {
    if (!toggle) return;
    m_listener = {toggle, [this](bool value) { OnValueChanged(value); }};
    toggle->onValueChanged += m_listener;
}

ToggleItem::~ToggleItem() {
    if (m_toggle) m_toggle->onValueChanged -= m_listener;
}

void ToggleItem::SetIsOnWithoutNotify(bool value) {
    // The group turns off the toggle that is on now, but OnValueChanged() isn't called for it. So make that
    // toggle interactable here.
    const engine::ui::ToggleGroup* group = m_toggle->Group();
    if (value && group) {
        for (engine::ui::Toggle* other : group->Owner().GetComponentsBelow<engine::ui::Toggle>()) {
            const bool willBeTurnedOff = other->Group() == group && other->IsOn();
            if (willBeTurnedOff) other->SetInteractable(true);
        }
    }

    m_toggle->SetIsOnWithoutNotify(value);
    m_toggle->SetInteractable(!value);
}

void ToggleItem::OnValueChanged(bool value) {
    // The callback may destroy this item, so copy the reference first. It may also change the toggle again,
    // so read the toggle's state afterwards.
    const engine::Ref<engine::ui::Toggle> toggle = m_toggle;
    engine::CallHook(m_action, value);
    if (toggle) toggle->SetInteractable(!toggle->IsOn());
}

}  // namespace LOM::Ivra
