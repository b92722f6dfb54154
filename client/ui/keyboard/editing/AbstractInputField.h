#pragma once

#include "client/ui/keyboard/editing/BaseTextProcessor.h"
#include "client/ui/keyboard/editing/IInputFieldController.h"
#include "client/ui/keyboard/editing/IKeyboard.h"

namespace Telvo::VR::IME {

/// The editing logic of a VrInputField. Its two subclasses, for one line and for several lines, decide which
/// part of a long text is visible, and where the caret and the selection are drawn.
class AbstractInputField : public IVrInputField {
public:
    /// The headset's keyboard; null until it has been created.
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
    /// Returns the colour of the caret.
    engine::Colour DefaultColor() const { return _defaultColor; }
    void SetDefaultColor(engine::Colour colour) { _defaultColor = colour; }
    std::string TextValue() const override { return _inputEventProcessor->TextValue(); }
    void SetTextValue(const std::string& value) override;
    ICaret& Caret() const { return *_caret; }
    /// Replaces the caret, and removes the old one from the screen.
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
    /// Returns the visible part of the text. Scrolls only as far as necessary to show the caret.
    virtual std::string ProcessText() = 0;

    /// Moves the caret. Limits `index` to the length of the text.
    void MoveCaret(int index, bool withSelection);
    /// The next two functions return the indexes of the caret and of the anchor, which is the fixed end of
    /// the selection. Both count from the beginning of the visible text.
    int LocalCaret() const { return _caret->GetIndex() - _drawStart; }
    int LocalAnchor() const;

    /// The visible part of the text: from `_drawStart` up to, but not including, `_drawEnd`. Both are indexes
    /// in the whole text.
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
