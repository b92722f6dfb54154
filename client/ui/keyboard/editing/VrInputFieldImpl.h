#pragma once

#include "client/ui/keyboard/editing/AbstractInputField.h"

namespace Telvo::VR::IME {

/// One line, of which a window as wide as the field is shown.
class VrInputFieldImpl : public AbstractInputField {
public:
    using AbstractInputField::AbstractInputField;

    void OnPointerDown(engine::ui::PointerData& eventData) override;
    void OnDrag(engine::ui::PointerData& eventData) override;

protected:
    void DrawSelection(engine::Vector2 offset, engine::Colour colour) override { DrawCaret(offset, colour); }
    void DrawCaret(engine::Vector2 offset, engine::Colour colour) override;
    std::string ProcessText() override;

private:
    /// The widest window that ends at the caret, and the one that begins at _drawStart.
    void FitBeforeCaret(float width);
    void FitFromStart(float width, int length);
    engine::Rectangle CalculateCaretDrawRect(engine::Vector2 offset) const;
    int IndexUnder(engine::Vector2 pointer) const;
};

}  // namespace Telvo::VR::IME
