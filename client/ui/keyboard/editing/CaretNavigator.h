#pragma once

#include "client/ui/keyboard/editing/ICaret.h"
#include "client/ui/keyboard/editing/ITextComponentWrapper.h"
#include "client/ui/keyboard/editing/IVrInputField.h"
#include "engine/base/Object.h"

namespace Telvo::VR::IME {

class ICaretNavigator {
public:
    virtual ~ICaretNavigator() = default;
    virtual void MoveCaretTo(int index, bool withSelection) = 0;
    virtual void MoveLeft(bool withSelection) = 0;
    virtual void MoveRight(bool withSelection) = 0;
    /// The next two functions move the caret one line down or up. If there is no such line, the caret stays
    /// where it is or, if the first argument is true, moves to the end or the beginning of the text.
    virtual void MoveDown(bool goToLastChar, bool withSelection) = 0;
    virtual void MoveUp(bool goToFirstChar, bool withSelection) = 0;
};

/// Moves a caret, and keeps it within the text of its field.
class CaretNavigator : public ICaretNavigator {
public:
    CaretNavigator(engine::Ref<ICaret> caret, const ITextComponentWrapper& text, const IVrInputField& field)
        : _caret(caret), _textWrapper(text), _inputField(field) {}

    void MoveCaretTo(int index, bool withSelection) override;
    void MoveLeft(bool withSelection) override { MoveCaretTo(_caret->GetIndex() - 1, withSelection); }
    void MoveRight(bool withSelection) override { MoveCaretTo(_caret->GetIndex() + 1, withSelection); }
    void MoveDown(bool goToLastChar, bool withSelection) override {
        MoveCaretTo(_textWrapper.LineDownIndex(goToLastChar, _caret->GetIndex()), withSelection);
    }
    void MoveUp(bool goToFirstChar, bool withSelection) override {
        MoveCaretTo(_textWrapper.LineUpIndex(goToFirstChar, _caret->GetIndex()), withSelection);
    }

private:
    engine::Ref<ICaret> _caret;
    const ITextComponentWrapper& _textWrapper;
    const IVrInputField& _inputField;
};

}  // namespace Telvo::VR::IME
