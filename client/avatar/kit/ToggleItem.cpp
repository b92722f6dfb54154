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
    // A toggle that is on isn't interactable. The group turns off the one that is on now, but without a call
    // of OnValueChanged(). So make it interactable here.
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
    // A toggle that is on can't be clicked, so that the same choice isn't reported twice.
    if (toggle) toggle->SetInteractable(!toggle->IsOn());
}

}  // namespace LOM::Ivra
