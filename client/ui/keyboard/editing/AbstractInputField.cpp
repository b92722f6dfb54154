#include "client/ui/keyboard/editing/AbstractInputField.h"

#include <algorithm>

#include "engine/base/Text.h"

namespace Telvo::VR::IME {

engine::Ref<IKeyboard> AbstractInputField::Keyboard;

void AbstractInputField::SetTextValue(const std::string& value) {
    _inputEventProcessor->SetTextValue(value);
    _inputEventProcessor->SelectAll();
    UpdateText();
}

void AbstractInputField::SetCaret(engine::Ref<ICaret> caret) {
    if (caret == _caret) return;
    if (_caret) _caret->DestroyCaret();
    _caret = caret;
}

void AbstractInputField::ProcessEvent(const engine::ui::KeyEvent& event) {
    // Only an active field handles keys.
    if (!_interactive) return;

    const bool inputGoesOn =
        _inputEventProcessor->ProcessEvent(event, _caret->GetIndex(), _caret->GetSelectionIndex());
    if (inputGoesOn)
        UpdateText();
    else
        DeactivateInputField();
}

void AbstractInputField::ActivateInputField() {
    UpdateText();
    _interactive = true;
    _caret->ActivateCaret();
}

void AbstractInputField::DeactivateInputField() {
    _interactive = false;
    if (_caret) _caret->DeactivateCaret();
}

void AbstractInputField::UpdateText() {
    _controller.PopulateText(TextValue());
    _controller.UpdateDisplayText(ProcessText());
}

void AbstractInputField::DrawCaretOrSelection() {
    const engine::Vector2 offset = _editableText.CaretOffset();
    if (_caret->GetIndex() == _caret->GetSelectionIndex())
        DrawCaret(offset, _defaultColor);
    else
        DrawSelection(offset, _selectionColor);
}

void AbstractInputField::MoveCaret(int index, bool withSelection) {
    const auto length = static_cast<int>(engine::ToCodePoints(TextValue()).size());
    _caret->MoveTo(std::clamp(index, 0, length), withSelection);
}

int AbstractInputField::LocalAnchor() const {
    // The selection can begin or end outside the visible text. Only its visible part is drawn.
    return std::clamp(_caret->GetSelectionIndex() - _drawStart, 0, _editableText.DisplayedTextLength());
}

}  // namespace Telvo::VR::IME
