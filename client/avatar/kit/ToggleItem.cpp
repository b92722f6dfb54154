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
    m_toggle->SetIsOnWithoutNotify(value);
    m_toggle->SetInteractable(!value);
}

void ToggleItem::OnValueChanged(bool value) {
    if (m_action) m_action(value);
    if (m_toggle) m_toggle->SetInteractable(!value);
}

}  // namespace LOM::Ivra
