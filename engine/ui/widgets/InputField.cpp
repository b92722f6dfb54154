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

namespace {

constexpr float CaretWidth = 3;  // in units of the canvas

/// Returns where the character before the caret begins. Invisible characters belong to the visible one before
/// them.
int FindPreviousCharacter(const std::u32string& characters, int caret) {
    int index = caret - 1;
    while (index > 0 && IsInvisible(characters[static_cast<size_t>(index)])) --index;
    return index;
}

/// Returns where the character after the caret ends, including the invisible ones that belong to it.
int FindNextCharacter(const std::u32string& characters, int caret) {
    const int length = static_cast<int>(characters.size());
    int index = caret + 1;
    while (index < length && IsInvisible(characters[static_cast<size_t>(index)])) ++index;
    return index;
}

/// Returns the text in the clipboard as a single line.
std::u32string ReadClipboardLine() {
    std::u32string line = ToCodePoints(Clipboard::Get());
    // Replace line breaks and tabs by spaces, so that the words before and after them don't run together.
    std::ranges::replace_if(
        line, [](char32_t c) { return c == U'\n' || c == U'\t'; }, U' ');
    std::erase_if(line, [](char32_t c) { return c < 0x20; });
    return line;
}

}  // namespace

/// Draws the caret, or the selection behind the text. It also calls UpdateInFrame() in each frame. So
/// InputField itself needs no frame callbacks, and its subclasses are free to override them.
class InputField::Caret : public Graphic {
public:
    Ref<InputField> field;
    engine::Rectangle box;

    void OnAfterFrame() override {
        if (field) field->UpdateInFrame();
    }

protected:
    void BuildMesh(VertexBuilder& builder) override {
        // Texel (2, 2) is in the middle of the atlas's white area, so the quad shows just its colour.
        if (box.width > 0) builder.AddQuad(box, PackColour(Colour()), {2, 2, 0, 0});
    }
    bool UsesAtlas() const override { return true; }
};

std::u32string InputField::Characters() const { return ToCodePoints(text); }

void InputField::SetText(const std::string& value) {
    if (text == value) return;
    text = RepairUtf8(value);
    // The caret and the selection must not extend beyond a shorter text.
    const int length = static_cast<int>(Characters().size());
    m_caret = std::min(m_caret, length);
    m_selectionAnchor = std::min(m_selectionAnchor, length);
    ShowText();
    onValueChanged.Raise(text);
}

// --- Focus

void InputField::ActivateInputField() {
    if (m_active || !ActiveAndEnabled() || !IsInteractable()) return;
    m_active = true;
    RestartBlinking();
    Select();    // so that the field receives keys
    ShowText();  // also shows the caret
}

void InputField::DeactivateInputField() {
    if (!m_active) return;
    m_active = false;
    m_movesToEnd = false;  // forget a call of MoveToEnd() from this frame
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

/// Returns the caret position that is nearest to the pointer, as an index in the text.
int InputField::IndexAt(const PointerData& data) const {
    if (!label) return 0;
    const std::optional<Vector2> point = ScreenToLocal(label->Rectangle(), data.position, data.PressCamera());
    if (!point) return m_caret;

    const TextLayout& layout = label->ShownLayout();
    const auto distance = [&](int index) { return std::abs(layout.CaretX(index) - point->x); };
    // Of positions that are equally near, take the last one: this puts the caret behind invisible characters,
    // which belong to the visible one before them.
    int nearest = 0;
    for (int index = 1; index <= layout.CharacterCount(); ++index) {
        if (distance(index) <= distance(nearest)) nearest = index;
    }
    return nearest;
}

/// Activates the field, and moves the caret to the pointer.
void InputField::OnPointerDown(PointerData& data) {
    const bool acceptsPress = data.button == 0 && IsInteractable();
    // Move the caret first. Once the field is active, the text scrolls to the caret, and another character
    // may be under the pointer.
    if (acceptsPress) MoveCaret(IndexAt(data));
    Selectable::OnPointerDown(data);
    if (!acceptsPress) return;

    ActivateInputField();
    data.used = true;
}

void InputField::OnPointerClick(PointerData& data) {
    if (data.button == 0) ActivateInputField();
}

void InputField::OnDrag(PointerData& data) {
    if (data.button != 0 || !m_active) return;
    MoveCaret(IndexAt(data), /*extend=*/true);
    data.used = true;
}

// --- Editing

void InputField::MoveCaret(int index, bool extend) {
    m_caret = std::clamp(index, 0, static_cast<int>(Characters().size()));
    if (!extend) m_selectionAnchor = m_caret;
    RestartBlinking();
    UpdateCaret();
}

void InputField::MoveToEnd(bool extend) {
    m_movesToEnd = true;
    m_extendToEnd = extend;
}

/// Replaces the characters from `begin` to `end`, and moves the caret behind the new ones.
void InputField::Replace(int begin, int end, const std::u32string& replacement) {
    std::u32string characters = Characters();
    characters.replace(static_cast<size_t>(begin), static_cast<size_t>(end - begin), replacement);
    m_caret = m_selectionAnchor = begin + static_cast<int>(replacement.size());
    RestartBlinking();

    // If the text is still the same, SetText() would do nothing. But the caret may have moved.
    const std::string changed = ToUtf8(characters);
    if (changed == text)
        UpdateCaret();
    else
        SetText(changed);
}

void InputField::ReplaceSelection(const std::u32string& replacement) {
    Replace(std::min(m_caret, m_selectionAnchor), std::max(m_caret, m_selectionAnchor), replacement);
}

/// Handles a key that was pressed with Ctrl: A, C, X and V select all, copy, cut and paste. Returns false for
/// any other key.
bool InputField::ProcessShortcut(const KeyEvent& key) {
    const auto begin = static_cast<size_t>(std::min(m_caret, m_selectionAnchor));
    const auto count = static_cast<size_t>(std::abs(m_caret - m_selectionAnchor));
    const bool hasSelection = count > 0;
    switch (key.code) {
        case KeyCode::A:
            m_selectionAnchor = 0;
            MoveCaret(static_cast<int>(Characters().size()), /*extend=*/true);
            return true;
        case KeyCode::C:
            if (hasSelection) Clipboard::Set(ToUtf8(Characters().substr(begin, count)));
            return true;
        case KeyCode::X:
            if (hasSelection) {
                Clipboard::Set(ToUtf8(Characters().substr(begin, count)));
                ReplaceSelection({});
            }
            return true;
        case KeyCode::V:
            ReplaceSelection(ReadClipboardLine());
            return true;
        default:
            return false;
    }
}

bool InputField::ProcessKey(const KeyEvent& key) {
    const bool isShortcut = (key.modifiers & ShortcutKey) && !(key.modifiers & (AltKey | ShiftKey));
    if (isShortcut) return ProcessShortcut(key);

    const std::u32string characters = Characters();
    const int length = static_cast<int>(characters.size());
    const bool hasSelection = m_caret != m_selectionAnchor;
    const bool extend = key.modifiers & ShiftKey;
    // An arrow key without Shift ends the selection, and moves the caret only to the selection's edge.
    const bool endsSelection = hasSelection && !extend;
    switch (key.code) {
        case KeyCode::Backspace:
            if (hasSelection)
                ReplaceSelection({});
            else if (m_caret > 0)
                Replace(FindPreviousCharacter(characters, m_caret), m_caret, {});
            return true;
        case KeyCode::Delete:
            if (hasSelection)
                ReplaceSelection({});
            else if (m_caret < length)
                Replace(m_caret, FindNextCharacter(characters, m_caret), {});
            return true;
        case KeyCode::LeftArrow:
            MoveCaret(endsSelection ? std::min(m_caret, m_selectionAnchor) : m_caret - 1, extend);
            return true;
        case KeyCode::RightArrow:
            MoveCaret(endsSelection ? std::max(m_caret, m_selectionAnchor) : m_caret + 1, extend);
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

    // 0 means that the key types no character; the others are control characters.
    const bool typesNothing = key.character < 0x20 || key.character == 0x7F;
    if (typesNothing) return false;
    ReplaceSelection(std::u32string(1, key.character));
    return true;
}

/// Called in every frame while the field is selected. Handles the keys that were pressed in this frame.
void InputField::OnUpdateSelected(EventData& data) {
    for (const KeyEvent& key : InputSource::Current().Keys()) {
        // The previous key may have deactivated the field.
        if (!m_active) return;
        const bool isUsed = ProcessKey(key);
        if (isUsed) data.used = true;
    }
}

// --- Showing

/// Shows the text in the label, or the placeholder if the text is empty.
void InputField::ShowText() {
    if (placeholder) placeholder->SetActive(text.empty());
    if (label) {
        // Show what the user has typed as it is, in a single line.
        label->SetMarkup(false);
        label->SetWrap(false);
        label->SetText(text);
        // An active field scrolls with its caret. Otherwise, go back to the start: the new text may be too
        // short for the old scroll position.
        if (!m_active) ScrollTo(0);
    }
    UpdateCaret();
}

/// Moves the label to `offset` units from its place.
void InputField::ScrollTo(float offset) {
    RectangleTransform& rectangle = label->Rectangle();
    rectangle.SetAnchoredPosition(rectangle.AnchoredPosition() + Vector2{offset - m_scrollOffset, 0});
    m_scrollOffset = offset;
}

/// Creates the object that draws the caret and the selection, unless it exists already.
void InputField::MakeCaret() {
    SceneObject* parent = label->Owner().Parent();
    if (m_caretGraphic || !parent) return;

    SceneObject* object = SceneObject::Create("Caret", parent, /*rectangle=*/true);
    object->SetLayer(Owner().Layer());
    // The first child is drawn behind all others, so the selection is behind the text.
    object->SetSiblingIndex(0);
    m_caretGraphic = object->AddComponent<Caret>();
    m_caretGraphic->field = this;
    m_caretGraphic->raycastTarget = false;
}

/// Scrolls the text so that the caret is visible. But if the text is long enough to fill the field, leaves no
/// free space at its end.
void InputField::ScrollToCaret(const TextLayout& layout) {
    const engine::Rectangle rect = label->Rectangle().Rect();
    const float caretX = layout.CaretX(m_caret), textEnd = layout.Characters().back().x;
    // The caret is visible between the offsets that put it at the left and at the right edge of the field.
    const float atLeftEdge = rect.x - caretX, atRightEdge = rect.Right() - CaretWidth - caretX;
    const float offset = std::clamp(m_scrollOffset, atLeftEdge, atRightEdge);
    // With this offset, the text ends at the right edge. It's 0 if the whole text fits.
    const float offsetAtEnd = std::min(0.0f, rect.Right() - CaretWidth - textEnd);
    ScrollTo(std::clamp(offset, offsetAtEnd, 0.0f));
}

/// Shows the caret or the selection where it is now. Hides it if the field isn't active.
void InputField::UpdateCaret() {
    if (!label || !ActiveAndEnabled()) return;
    if (!m_active) {
        if (m_caretGraphic) m_caretGraphic->Owner().SetActive(false);
        return;
    }

    MakeCaret();
    if (!m_caretGraphic) return;
    const TextLayout& layout = label->ShownLayout();
    ScrollToCaret(layout);
    PlaceCaret(layout);
}

/// Shows the caret or the selection at its place in the text.
void InputField::PlaceCaret(const TextLayout& layout) {
    // Give the caret the same rectangle as the label, so that positions in the text apply to it, too.
    const RectangleTransform& textPlace = label->Rectangle();
    RectangleTransform& caretPlace = m_caretGraphic->Rectangle();
    caretPlace.SetPivot(textPlace.Pivot());
    caretPlace.SetAnchors(textPlace.AnchorMin(), textPlace.AnchorMax());
    caretPlace.SetSizeDelta(textPlace.SizeDelta());
    caretPlace.SetAnchoredPosition(textPlace.AnchoredPosition());

    const float caretX = layout.CaretX(m_caret), anchorX = layout.CaretX(m_selectionAnchor);
    const TextLayout::Line& line = layout.Lines().front();
    const bool hasSelection = m_caret != m_selectionAnchor;
    const float width = hasSelection ? std::abs(caretX - anchorX) : CaretWidth;
    m_caretGraphic->box = {std::min(caretX, anchorX), line.top - line.height, width, line.height};
    m_caretGraphic->SetColour(hasSelection ? selectionColour : caretColour);
    m_caretGraphic->InvalidateMesh();

    // The caret may have been invisible because it blinks.
    m_caretGraphic->SetTint(Colour::White());
    m_caretShown = true;
    m_caretGraphic->Owner().SetActive(true);
}

/// Carries out a call of MoveToEnd() from this frame, then lets the caret blink.
void InputField::UpdateInFrame() {
    if (m_movesToEnd) {
        m_movesToEnd = false;
        MoveCaret(static_cast<int>(Characters().size()), m_extendToEnd);
    }
    BlinkCaret();
}

/// Makes the caret blink anew, so that it's visible first.
void InputField::RestartBlinking() { m_blinkStart = Application::Get().clock.UnscaledTime(); }

/// Shows the caret in the first half of each blink, and hides it in the second. While text is selected, it
/// stays visible.
void InputField::BlinkCaret() {
    const double blinkTime = Application::Get().clock.UnscaledTime() - m_blinkStart;
    const bool hasSelection = m_caret != m_selectionAnchor;
    const bool isSteady = caretBlinkRate <= 0 || hasSelection;
    const bool isShown = isSteady || std::fmod(blinkTime * caretBlinkRate, 1.0) < 0.5;
    if (isShown != m_caretShown) m_caretGraphic->SetTint(isShown ? Colour::White() : Colour::Clear());
    m_caretShown = isShown;
}

}  // namespace engine::ui
