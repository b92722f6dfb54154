#include "engine/ui/widgets/InputField.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Text.h"
#include "engine/render/Texture.h"
#include "engine/scene/Application.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Clipboard.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"

namespace engine::ui {

/// Draws the caret, or the selection behind the text. It also calls BlinkCaret() in each frame. So InputField
/// itself needs no frame callbacks, and its subclasses are free to override them.
class InputField::Caret : public Graphic {
public:
    Ref<InputField> field;
    engine::Rectangle box;

    void OnAfterFrame() override {
        if (field) field->BlinkCaret();
    }

protected:
    void BuildMesh(VertexBuilder& builder) override {
        if (box.width > 0) builder.AddQuad(box, PackColour(Colour()), {2, 2, 0, 0});
    }
    bool UsesAtlas() const override { return true; }
};

std::u32string InputField::Characters() const { return ToCodePoints(text); }

void InputField::SetText(const std::string& value) {
    if (text == value) return;
    text = RepairUtf8(value);
    const int length = static_cast<int>(Characters().size());
    m_caret = std::min(m_caret, length);
    m_anchor = std::min(m_anchor, length);
    ShowText();
    onValueChanged.Raise(text);
}

// --- Focus

void InputField::ActivateInputField() {
    if (m_active || !ActiveAndEnabled() || !IsInteractable()) return;
    m_active = true;
    m_lastEdit = Application::Get().clock.UnscaledTime();
    Select();
    ShowText();
}

void InputField::DeactivateInputField() {
    if (!m_active) return;
    m_active = false;
    m_toEnd = false;
    EventSystem* system = EventSystem::Current();
    if (system && system->Selected() == &Owner()) system->SetSelected(nullptr);
    UpdateCaret();
}

void InputField::OnSelect(EventData& data) {
    Selectable::OnSelect(data);
    ActivateInputField();
}

void InputField::OnDeselect(EventData& data) {
    Selectable::OnDeselect(data);
    DeactivateInputField();
}

void InputField::OnJoin() {
    Selectable::OnJoin();
    ShowText();
}

void InputField::OnLeave() {
    DeactivateInputField();
    Selectable::OnLeave();
}

// --- Pointers

int InputField::IndexAt(const PointerData& data) const {
    if (!label) return 0;
    const std::optional<Vector2> point = ScreenToLocal(label->Rectangle(), data.position, data.PressCamera());
    if (!point) return m_caret;
    const TextLayout& layout = label->ShownLayout();
    const auto distance = [&](int index) { return std::abs(layout.CaretX(index) - point->x); };
    int nearest = 0;
    for (int index = 1; index <= layout.CharacterCount(); ++index)
        if (distance(index) <= distance(nearest)) nearest = index;
    return nearest;
}

void InputField::OnPointerDown(PointerData& data) {
    const bool takes = data.button == 0 && IsInteractable();
    // Move the caret first. Once the field is active, the text scrolls to the caret, and another character
    // may be under the pointer.
    if (takes) MoveCaret(IndexAt(data));
    Selectable::OnPointerDown(data);
    if (!takes) return;
    ActivateInputField();
    data.used = true;
}

void InputField::OnPointerClick(PointerData& data) {
    if (data.button == 0) ActivateInputField();
}

void InputField::OnDrag(PointerData& data) {
    if (data.button != 0 || !m_active) return;
    MoveCaret(IndexAt(data), true);
    data.used = true;
}

// --- Editing

void InputField::MoveCaret(int index, bool extend) {
    m_caret = std::clamp(index, 0, static_cast<int>(Characters().size()));
    if (!extend) m_anchor = m_caret;
    m_lastEdit = Application::Get().clock.UnscaledTime();
    UpdateCaret();
}

void InputField::MoveToEnd(bool extend) {
    m_toEnd = true;
    m_extendToEnd = extend;
}

void InputField::Replace(int begin, int end, const std::u32string& with) {
    std::u32string characters = Characters();
    characters.replace(static_cast<size_t>(begin), static_cast<size_t>(end - begin), with);
    m_caret = m_anchor = begin + static_cast<int>(with.size());
    m_lastEdit = Application::Get().clock.UnscaledTime();
    const std::string changed = ToUtf8(characters);
    if (changed == text)
        UpdateCaret();
    else
        SetText(changed);
}

void InputField::ReplaceSelection(const std::u32string& with) {
    Replace(std::min(m_caret, m_anchor), std::max(m_caret, m_anchor), with);
}

bool InputField::ProcessShortcut(const KeyEvent& key) {
    const auto begin = static_cast<size_t>(std::min(m_caret, m_anchor));
    const auto count = static_cast<size_t>(std::abs(m_caret - m_anchor));
    switch (key.code) {
        case KeyCode::A:
            m_anchor = 0;
            MoveCaret(static_cast<int>(Characters().size()), true);
            return true;
        case KeyCode::C:
        case KeyCode::X:
            if (count > 0) Clipboard::Set(ToUtf8(Characters().substr(begin, count)));
            if (count > 0 && key.code == KeyCode::X) ReplaceSelection({});
            return true;
        case KeyCode::V: {
            std::u32string pasted = ToCodePoints(Clipboard::Get());
            // Replace line breaks by spaces, so that words in different lines don't run together.
            std::ranges::replace_if(
                pasted, [](char32_t c) { return c == U'\n' || c == U'\t'; }, U' ');
            std::erase_if(pasted, [](char32_t c) { return c < 0x20; });
            ReplaceSelection(pasted);
            return true;
        }
        default:
            return false;
    }
}

bool InputField::ProcessKey(const KeyEvent& key) {
    const bool extend = key.modifiers & ShiftKey, selection = m_caret != m_anchor;
    const std::u32string characters = Characters();
    const int length = static_cast<int>(characters.size());
    if ((key.modifiers & ShortcutKey) && !(key.modifiers & (AltKey | ShiftKey))) return ProcessShortcut(key);
    switch (key.code) {
        case KeyCode::Backspace: {
            // Delete invisible characters together with the visible one before them.
            int from = m_caret - 1;
            while (from > 0 && IsInvisible(characters[static_cast<size_t>(from)])) --from;
            if (selection)
                ReplaceSelection({});
            else if (m_caret > 0)
                Replace(from, m_caret, {});
            return true;
        }
        case KeyCode::Delete: {
            int to = m_caret + 1;
            while (to < length && IsInvisible(characters[static_cast<size_t>(to)])) ++to;
            if (selection)
                ReplaceSelection({});
            else if (m_caret < length)
                Replace(m_caret, to, {});
            return true;
        }
        case KeyCode::LeftArrow:
            MoveCaret(selection && !extend ? std::min(m_caret, m_anchor) : m_caret - 1, extend);
            return true;
        case KeyCode::RightArrow:
            MoveCaret(selection && !extend ? std::max(m_caret, m_anchor) : m_caret + 1, extend);
            return true;
        case KeyCode::Home:
            MoveCaret(0, extend);
            return true;
        case KeyCode::End:
            MoveCaret(length, extend);
            return true;
        case KeyCode::Escape:
            DeactivateInputField();
            return true;
        case KeyCode::Return:
        case KeyCode::KeypadEnter:
            onSubmit.Raise(text);
            return true;
        default:
            break;
    }
    if (key.character < 0x20 || key.character == 0x7F) return false;
    ReplaceSelection(std::u32string(1, key.character));
    return true;
}

void InputField::OnUpdateSelected(EventData& data) {
    for (const KeyEvent& key : InputSource::Current().Keys()) {
        if (m_active && ProcessKey(key)) data.used = true;
    }
}

// --- Showing

void InputField::ShowText() {
    if (placeholder) placeholder->SetActive(text.empty());
    if (label) {
        label->SetMarkup(false);
        label->SetWrap(false);
        label->SetText(text);
        // If the field isn't active, scroll back to the start: the new text may be too short for the old
        // scroll position.
        if (!m_active) ScrollTo(0);
    }
    UpdateCaret();
}

void InputField::ScrollTo(float shift) {
    RectangleTransform& place = label->Rectangle();
    place.SetAnchoredPosition(place.AnchoredPosition() + Vector2{shift - m_shift, 0});
    m_shift = shift;
}

void InputField::MakeCaret() {
    SceneObject* holder = label->Owner().Parent();
    if (m_caretGraphic || !holder) return;
    SceneObject* object = SceneObject::Create("Caret", holder, true);
    object->SetLayer(Owner().Layer());
    object->SetSiblingIndex(0);
    m_caretGraphic = object->AddComponent<Caret>();
    m_caretGraphic->field = this;
    m_caretGraphic->raycastTarget = false;
}

void InputField::UpdateCaret() {
    if (!label || !ActiveAndEnabled()) return;
    if (!m_active) {
        if (m_caretGraphic) m_caretGraphic->Owner().SetActive(false);
        return;
    }
    MakeCaret();
    if (!m_caretGraphic) return;
    const TextLayout& layout = label->ShownLayout();
    const float caret = layout.CaretX(m_caret), anchor = layout.CaretX(m_anchor);

    // Scroll the text so that the caret is visible. But if the text is long enough to fill the field, don't
    // leave free space at its end.
    RectangleTransform& place = label->Rectangle();
    const engine::Rectangle rect = place.Rect();
    const float width = 3;
    const float lowest = std::min(0.0f, rect.Right() - width - layout.Characters().back().x);
    const float seen = std::clamp(m_shift, rect.x - caret, rect.Right() - width - caret);
    ScrollTo(std::clamp(seen, lowest, 0.0f));

    RectangleTransform& drawn = m_caretGraphic->Rectangle();
    drawn.SetPivot(place.Pivot());
    drawn.SetAnchors(place.AnchorMin(), place.AnchorMax());
    drawn.SetSizeDelta(place.SizeDelta());
    drawn.SetAnchoredPosition(place.AnchoredPosition());
    const TextLayout::Line& line = layout.Lines().front();
    const bool selection = m_caret != m_anchor;
    m_caretGraphic->box = {std::min(caret, anchor), line.top - line.height,
                           selection ? std::abs(caret - anchor) : width, line.height};
    m_caretGraphic->SetColour(selection ? selectionColour : caretColour);
    m_caretGraphic->InvalidateMesh();
    m_caretGraphic->SetTint(Colour::White());
    m_blinkOn = true;
    m_caretGraphic->Owner().SetActive(true);
}

void InputField::BlinkCaret() {
    if (m_toEnd) {
        m_toEnd = false;
        MoveCaret(static_cast<int>(Characters().size()), m_extendToEnd);
    }
    const double since = Application::Get().clock.UnscaledTime() - m_lastEdit;
    const bool on =
        caretBlinkRate <= 0 || m_caret != m_anchor || std::fmod(since * caretBlinkRate, 1.0) < 0.5;
    if (on != m_blinkOn) m_caretGraphic->SetTint(on ? Colour::White() : Colour::Clear());
    m_blinkOn = on;
}

}  // namespace engine::ui
