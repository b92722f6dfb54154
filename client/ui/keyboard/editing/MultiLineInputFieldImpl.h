#pragma once

#include <vector>

#include "client/ui/keyboard/editing/AbstractInputField.h"

namespace Telvo::VR::IME {

/// The editing logic of a field with several lines. Shows as many whole lines as fit into the field.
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
    /// Scrolls so that `line` is the last visible one.
    void ShowDownTo(int line, const std::u32string& text);
    /// Lets the visible text begin with the same line as before. If the caret is above that line, or if there
    /// is room for more lines, begins with an earlier line.
    void KeepFirstLine(const std::u32string& text);
    /// Makes the visible part of the text end with this line.
    void SetLastLine(int line, const std::u32string& text);
    bool IsCaretBelow(const std::u32string& text) const;
    /// Returns the line that contains the character at `localIndex`. The index counts from the beginning of
    /// the visible text, the line from the beginning of the whole text.
    int LineOf(int localIndex) const;
    std::vector<engine::Rectangle> CalculateSelectionRects(engine::Vector2 offset) const;

    int m_lastLine = 0;
};

}  // namespace Telvo::VR::IME
