#pragma once

#include "engine/ui/events/KeyEvent.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace engine::ui {

/// The on-screen keyboard of a touch device.
class SystemKeyboard {
public:
    virtual ~SystemKeyboard() = default;
    virtual void Hide() = 0;
};

/// A text field with a single line.
///
/// The field receives keys while it's active. A press on the field or ActivateInputField() activates it. A
/// press elsewhere, Escape or DeactivateInputField() deactivates it. If the text is wider than the field, it
/// scrolls with the caret.
class InputField : public Selectable,
                   public ClickHandler,
                   public PotentialDragHandler,
                   public DragHandler,
                   public UpdateSelectedHandler {
public:
    /// Raised after every change of the text, by the user or by code.
    Event<std::string> onValueChanged;
    /// Raised when the user presses Return.
    Event<std::string> onSubmit;

    const std::string& Text() const { return text; }
    /// Replaces the text, and raises onValueChanged if that changes anything.
    void SetText(const std::string& value);

    /// How often the caret blinks per second. With 0, it's always visible.
    float caretBlinkRate = 0.85f;

    void ActivateInputField();
    void DeactivateInputField();
    bool Active() const { return m_active; }
    /// Moves the caret to the end of the text when this frame ends. With `extend`, also extends the selection
    /// up to there.
    void MoveToEnd(bool extend = false);
    /// CaretIndex() returns the position of the caret, SelectionAnchor() the other end of the selection, both
    /// in code points. They're equal if nothing is selected.
    int CaretIndex() const { return m_caret; }
    int SelectionAnchor() const { return m_selectionAnchor; }
    /// Moves the caret to `index`. With `extend`, SelectionAnchor() stays where it is, so the text between
    /// the two is selected. Otherwise, nothing is selected afterwards.
    void MoveCaret(int index, bool extend = false);
    /// Handles a key. Returns false if the field doesn't use it.
    bool ProcessKey(const KeyEvent& key);

    /// Returns the on-screen keyboard that is open for this field; null on a desktop.
    virtual SystemKeyboard* Keyboard() const { return nullptr; }

    void OnPointerDown(PointerData& data) override;
    void OnPointerClick(PointerData& data) override;
    void OnPotentialDrag(PointerData& data) override { data.useDragThreshold = false; }
    void OnDrag(PointerData& data) override;
    void OnSelect(EventData& data) override;
    void OnDeselect(EventData& data) override;
    void OnUpdateSelected(EventData& data) override;

    BOOST_DESCRIBE_CLASS(InputField, (Selectable), (onValueChanged, onSubmit, caretBlinkRate), (),
                         (text, label, placeholder, caretColour, selectionColour))

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    class Caret;

    std::u32string Characters() const;
    void Replace(int begin, int end, const std::u32string& replacement);
    void ReplaceSelection(const std::u32string& replacement);
    bool ProcessShortcut(const KeyEvent& key);
    int IndexAt(const PointerData& data) const;
    void ShowText();
    void ScrollTo(float offset);
    void ScrollToCaret(const TextLayout& layout);
    void UpdateCaret();
    void PlaceCaret(const TextLayout& layout);
    void MakeCaret();
    void UpdateInFrame();
    void RestartBlinking();
    void BlinkCaret();

    std::string text;
    /// The label that shows the text. One of its parents should have a Clip.
    Ref<TextGraphic> label;
    /// The object to show while the text is empty.
    Ref<SceneObject> placeholder;
    ThemeColour caretColour, selectionColour;

    Ref<Caret> m_caretGraphic;
    int m_caret = 0, m_selectionAnchor = 0;
    /// How far the label has moved from its place, in units. Negative if the start of the text is hidden.
    float m_scrollOffset = 0;
    bool m_active = false;
    /// `m_movesToEnd`: whether MoveToEnd() was called in this frame. `m_extendToEnd`: its argument `extend`.
    bool m_movesToEnd = false, m_extendToEnd = false;
    /// Whether the blinking caret is visible at the moment.
    bool m_caretShown = true;
    /// Time at which the caret last started to blink. It starts anew whenever the text or the caret changes.
    double m_blinkStart = 0;
};

}  // namespace engine::ui
