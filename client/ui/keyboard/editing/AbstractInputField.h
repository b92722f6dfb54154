#pragma once

#include "client/ui/keyboard/editing/BaseTextProcessor.h"
#include "client/ui/keyboard/editing/IInputFieldController.h"
#include "client/ui/keyboard/editing/IKeyboard.h"

namespace Telvo::VR::IME {

/// The editing logic behind a VrInputField. Its two forms decide which part of a long text is shown, and how
/// caret and selection lie over it.
class AbstractInputField : public IVrInputField {
public:
    /// The headset's keyboard, from when it is created.
    static engine::Ref<IKeyboard> Keyboard;

    AbstractInputField(engine::Ref<ICaret> caret, std::unique_ptr<IInputEventProcessor> processor,
                       IInputFieldController& controller, ITextComponentWrapper& editableText)
        : _caret(caret),
          _inputEventProcessor(std::move(processor)),
          _editableText(editableText),
          _controller(controller) {}

    std::string text() const override { return TextValue(); }
    void SetText(const std::string& value) override { SetTextValue(value); }
    ITextComponentWrapper& EditableText() const { return _editableText; }
    IInputFieldController& InputFieldController() const { return _controller; }
    engine::Colour SelectionColor() const { return _selectionColor; }
    void SetSelectionColor(engine::Colour colour) { _selectionColor = colour; }
    /// The caret's.
    engine::Colour DefaultColor() const { return _defaultColor; }
    void SetDefaultColor(engine::Colour colour) { _defaultColor = colour; }
    std::string TextValue() const override { return _inputEventProcessor->TextValue(); }
    void SetTextValue(const std::string& value) override;
    ICaret& Caret() const { return *_caret; }
    /// Ends the one before.
    void SetCaret(engine::Ref<ICaret> caret);

    void DrawCaretOrSelection();
    void ProcessEvent(const engine::ui::KeyEvent& event) override;
    void ActivateInputField() override;
    void DeactivateInputField() override;
    void FinishInput() override { _controller.OnEndInput(TextValue()); }
    void UpdateText() override;
    bool IsInteractive() const override { return _interactive; }
    virtual void OnPointerDown(engine::ui::PointerData& eventData) = 0;
    virtual void OnDrag(engine::ui::PointerData& eventData) = 0;

protected:
    virtual void DrawSelection(engine::Vector2 offset, engine::Colour colour) = 0;
    virtual void DrawCaret(engine::Vector2 offset, engine::Colour colour) = 0;
    /// Moves the window no farther than the caret needs it, and gives what is seen through it.
    virtual std::string ProcessText() = 0;

    /// Holds the index within the text.
    void MoveCaret(int index, bool withSelection);
    /// Where the caret, or the selection's other end, lies in the shown text.
    int LocalCaret() const { return _caret->GetIndex() - _drawStart; }
    int LocalAnchor() const;

    /// The window of the text that is shown; the end isn't part of it.
    int _drawStart = 0, _drawEnd = 0;

private:
    engine::Ref<ICaret> _caret;
    std::unique_ptr<IInputEventProcessor> _inputEventProcessor;
    ITextComponentWrapper& _editableText;
    IInputFieldController& _controller;
    engine::Colour _selectionColor{168 / 255.0f, 206 / 255.0f, 1, 192 / 255.0f};
    engine::Colour _defaultColor = engine::Colour::Black();
    bool _interactive = false;
};

}  // namespace Telvo::VR::IME
