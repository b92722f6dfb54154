#pragma once

#include "client/ui/keyboard/editing/AbstractInputField.h"

namespace Telvo::VR::IME {

/// The editing logic of a field with a single line. Shows as much of the line as fits into the field.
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
    void FitBeforeCaret(float width);
    void FitFromStart(float width, int length);
    engine::Rectangle CalculateCaretDrawRect(engine::Vector2 offset) const;
    int IndexUnder(engine::Vector2 pointer) const;
};

}  // namespace Telvo::VR::IME
