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
    using engine::ui::Toggle;
    // Its group turns off the one that was on, which hears nothing of it either.
    std::vector<Toggle*> former;
    if (const engine::ui::ToggleGroup* group = m_toggle->Group(); value && group) {
        former = group->Owner().GetComponentsBelow<Toggle>(true);
        std::erase_if(former, [=](Toggle* other) { return other->Group() != group || !other->IsOn(); });
    }
    m_toggle->SetIsOnWithoutNotify(value);
    for (Toggle* other : former) other->SetInteractable(true);
    m_toggle->SetInteractable(!value);
}

void ToggleItem::OnValueChanged(bool value) {
    engine::Tell(m_action, value);
    if (m_toggle) m_toggle->SetInteractable(!m_toggle->IsOn());
}

}  // namespace LOM::Ivra
