#include "engine/ui/widgets/Selectable.h"

#include <algorithm>

#include "engine/render/Texture.h"
#include "engine/scene/Application.h"
#include "engine/ui/events/EventSystem.h"

namespace engine::ui {

void Selectable::SetInteractable(bool value) {
    if (interactable == value) return;
    interactable = value;
    // Otherwise, the control could still look pressed when it's interactable again.
    if (!value) m_pressingPointers = 0;
    RefreshState();
}

bool Selectable::IsInteractable() const {
    if (!interactable) return false;
    for (const SceneObject* object = &Owner(); object; object = object->Parent()) {
        const auto group = object->GetComponent<CanvasGroup>();
        if (group && group->Enabled() && !group->Interactable()) return false;
    }
    return true;
}

Graphic* Selectable::Target() const { return target.WasSet() ? target.Get() : GetComponent<Graphic>().Get(); }

SelectionState Selectable::ComputeState() const {
    if (!IsInteractable()) return SelectionState::Disabled;
    if (m_pressingPointers > 0) return SelectionState::Pressed;
    if (m_selected) return SelectionState::Selected;
    return m_hoveringPointers > 0 ? SelectionState::Highlighted : SelectionState::Normal;
}

void Selectable::RefreshState(bool instant) {
    if (!ActiveAndEnabled()) return;
    const SelectionState state = ComputeState();
    if (state == m_state && !instant) return;
    m_state = state;
    OnStateChanged(state, instant);
}

void Selectable::OnStateChanged(SelectionState state, bool instant) {
    Graphic* graphic = Target();
    if (!graphic) return;

    // Both lists are in the order of SelectionState. The normal state has no sprite of its own.
    const auto index = static_cast<size_t>(state);
    const Colour tints[] = {colours.normal, colours.highlighted, colours.pressed, colours.selected,
                            colours.disabled};
    const Asset<Sprite>* stateSprites[] = {nullptr, &sprites.highlighted, &sprites.pressed, &sprites.selected,
                                           &sprites.disabled};
    if (auto* image = dynamic_cast<Image*>(graphic)) {
        const Asset<Sprite>* stateSprite = stateSprites[index];
        image->SetStateSprite(stateSprite ? *stateSprite : nullptr);
    }

    m_fade.Stop();
    const Colour from = graphic->Tint(), to = tints[index];
    const bool changesAtOnce = instant || colours.fade <= 0 || from == to;
    if (changesAtOnce) {
        graphic->SetTint(to);
        return;
    }
    const auto showStep = [graphic, from, to](float progress) { graphic->SetTint(Lerp(from, to, progress)); };
    m_fade = Tweens::Get().Start(Sequence(graphic).Append(Tween::Animate(colours.fade, showStep)));
}

void Selectable::Select() {
    if (EventSystem* system = EventSystem::Current()) system->SetSelected(&Owner());
}

void Selectable::OnPointerEnter(PointerData&) {
    ++m_hoveringPointers;
    RefreshState();
}

void Selectable::OnPointerExit(PointerData&) {
    m_hoveringPointers = std::max(m_hoveringPointers - 1, 0);
    RefreshState();
}

void Selectable::OnPointerDown(PointerData& data) {
    if (data.button != 0) return;
    if (IsInteractable()) {
        ++m_pressingPointers;
        Select();
    }
    RefreshState();
}

void Selectable::OnPointerUp(PointerData& data) {
    if (data.button != 0) return;
    m_pressingPointers = std::max(m_pressingPointers - 1, 0);
    RefreshState();
}

void Selectable::OnSelect(EventData&) {
    m_selected = true;
    RefreshState();
}

void Selectable::OnDeselect(EventData&) {
    m_selected = false;
    RefreshState();
}

void Selectable::OnJoin() {
    m_hoveringPointers = m_pressingPointers = 0;
    RefreshState(/*instant=*/true);
}

void Selectable::OnLeave() {
    m_fade.Stop();
    EventSystem* system = EventSystem::Current();
    if (system && system->Selected() == &Owner()) system->SetSelected(nullptr);
    // A disabled control receives no events, so reset what OnPointerExit(), OnPointerUp() and OnDeselect()
    // would reset.
    m_hoveringPointers = m_pressingPointers = 0;
    m_selected = false;
}

// --- Button

void Button::Press() {
    if (ActiveAndEnabled() && IsInteractable()) onClick.Raise();
}

void Button::OnPointerClick(PointerData& data) {
    if (data.button == 0) Press();
}

}  // namespace engine::ui
