#pragma once

#include "engine/ui/events/KeyEvent.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace engine::ui {

/// The keyboard that a touch device shows on the screen.
class SystemKeyboard {
public:
    virtual ~SystemKeyboard() = default;
    virtual void Hide() = 0;
};

/// One line of text that the user can edit.
///
/// It takes keys while it is active: from a press or ActivateInputField() to a press elsewhere, Escape or
/// DeactivateInputField(). Text that is wider than the field scrolls along with the caret.
class InputField : public Selectable,
                   public ClickHandler,
                   public PotentialDragHandler,
                   public DragHandler,
                   public UpdateSelectedHandler {
public:
    /// After every change, typed or not.
    Event<std::string> onValueChanged;
    /// Return was pressed.
    Event<std::string> onSubmit;

    const std::string& Text() const { return text; }
    void SetText(const std::string& value);

    /// Blinks a second; 0 keeps the caret on.
    float caretBlinkRate = 0.85f;

    void ActivateInputField();
    void DeactivateInputField();
    bool Active() const { return m_active; }
    /// Behind the last character, at the end of this frame; with `extend` the selection grows along.
    void MoveToEnd(bool extend = false);
    /// In code points. Without a selection both are equal.
    int CaretIndex() const { return m_caret; }
    int SelectionAnchor() const { return m_anchor; }
    /// Places the caret; `extend` leaves the anchor where it is.
    void MoveCaret(int index, bool extend = false);
    /// False when the key means nothing to the field.
    bool ProcessKey(const KeyEvent& key);

    /// The one that is open for this field; none on a desktop.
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
    void Replace(int begin, int end, const std::u32string& with);
    void ReplaceSelection(const std::u32string& with);
    bool ProcessShortcut(const KeyEvent& key);
    int IndexAt(const PointerData& data) const;
    void ShowText();
    void Scroll(float shift);
    void ShowCaret();
    void MakeCaret();
    void StepCaret();

    std::string text;
    /// Shows the text; lies in an object with a Clip.
    Ref<TextGraphic> label;
    /// Shown while the text is empty.
    Ref<SceneObject> placeholder;
    Paint caretColour, selectionColour;

    Ref<Caret> m_drawn;
    int m_caret = 0, m_anchor = 0;
    float m_shift = 0;  // of the label, which scrolls
    bool m_active = false, m_toEnd = false, m_extendToEnd = false, m_blinkOn = true;
    double m_lastEdit = 0;
};

}  // namespace engine::ui
