#pragma once

#include <vector>

#include "client/ui/keyboard/editing/AbstractInputField.h"

namespace Telvo::VR::IME {

/// Many lines, of which a window of whole lines is shown.
class MultiLineInputFieldImpl : public AbstractInputField {
public:
    using AbstractInputField::AbstractInputField;

    void OnPointerDown(engine::ui::PointerData& eventData) override;
    void OnDrag(engine::ui::PointerData& eventData) override;

protected:
    void DrawSelection(engine::Vector2 offset, engine::Colour colour) override;
    void DrawCaret(engine::Vector2 offset, engine::Colour colour) override;
    std::string ProcessText() override;

private:
    /// The caret's line becomes the last one in the window.
    void ShowDownTo(int line, const std::u32string& text);
    /// The window begins where it did, or at the caret's line when that is above.
    void ShowFromStart(const std::u32string& text);
    /// Ends the window behind this line.
    void EndWith(int line, const std::u32string& text);
    bool CaretIsBelow(const std::u32string& text) const;
    /// Of a place in the shown text.
    int LineOf(int localIndex) const;
    std::vector<engine::Rectangle> CalculateSelectionRects(engine::Vector2 offset) const;

    int m_lastLine = 0;
};

}  // namespace Telvo::VR::IME
