#pragma once

#include "client/ui/keyboard/editing/AbstractInputField.h"
#include "engine/ui/Rebuild.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::VR::IME {

/// A text field for the headset's keyboard. It ignores hardware keys.
///
/// A press activates the field: the keyboard appears and sends its keys to the field, until another field is
/// activated or the input ends. The template has to set the label that shows the text. The label's object
/// must be the first child of its parent, because the caret copies position and size from that child.
class VrInputField : public engine::ui::Selectable,
                     public engine::ui::ClickHandler,
                     public engine::ui::DragHandler,
                     public engine::ui::UpdateSelectedHandler,
                     public engine::ui::CanvasElement,
                     public IVrInputField,
                     public IInputFieldController {
public:
    enum class LineType { SingleLine = 0, MultiLine = 1 };
    using OnValueChangedEvent = engine::Event<std::string>;

    /// Raised when the whole text is set or cleared, not when the user types.
    OnValueChangedEvent onValueChanged;
    engine::Event<std::string> onEndInput;

    std::string TextValue() const override;
    void SetTextValue(const std::string& value) override;
    std::string text() const override { return TextValue(); }
    void SetText(const std::string& value) override { SetTextValue(value); }
    void ProcessEvent(const engine::ui::KeyEvent& event) override { EditingLogic().ProcessEvent(event); }
    void ActivateInputField() override;
    void DeactivateInputField() override;
    void FinishInput() override { EditingLogic().FinishInput(); }
    void UpdateText() override { EditingLogic().UpdateText(); }
    bool IsInteractive() const override;

    void MarkGeometryAsDirty() override;
    void OnEndInput(const std::string& text) override { onEndInput.Raise(text); }
    void UpdateDisplayText(const std::string& text) override;
    void PopulateText(const std::string& text) override;

    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;
    void OnSelect(engine::ui::EventData& data) override;
    void OnPointerClick(engine::ui::PointerData& data) override;
    void OnPointerDown(engine::ui::PointerData& data) override;
    void OnDrag(engine::ui::PointerData& data) override;
    /// Does nothing, because keys reach the field only through ProcessEvent().
    void OnUpdateSelected(engine::ui::EventData&) override {}
    void Rebuild(engine::ui::RebuildStage stage) override;

    BOOST_DESCRIBE_CLASS(VrInputField, (engine::ui::Selectable), (onValueChanged, onEndInput), (),
                         (_textComponent, _placeHolder, _lineType))

protected:
    void OnStateChanged(engine::ui::SelectionState state, bool instant) override;

private:
    void initialize();
    /// Returns the editing logic. Creates it on the first call.
    AbstractInputField& EditingLogic();
    bool HandlesPointer(const engine::ui::PointerData& data) const;

    /// Shows the visible part of the text.
    engine::Ref<engine::ui::TextGraphic> _textComponent;
    /// Shown while the text is empty.
    engine::Ref<engine::SceneObject> _placeHolder;
    LineType _lineType = LineType::SingleLine;

    std::unique_ptr<ITextComponentWrapper> _editableText;
    std::unique_ptr<AbstractInputField> _impl;
    engine::Ref<engine::SceneObject> m_caretObject;
    /// Redraws the caret whenever the label has changed.
    engine::Subscription m_labelChanges;
    /// Size of `_textComponent` when the text was last laid out. If it changes, the text must be laid out
    /// again.
    engine::Vector2 m_laidOutSize;
};
BOOST_DESCRIBE_ENUM(VrInputField::LineType, SingleLine, MultiLine)

}  // namespace Telvo::VR::IME
