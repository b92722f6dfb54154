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
    void KeepTopLine(const std::u32string& text);
    /// Makes the visible part of the text end with this line.
    void SetBottomLine(int line, const std::u32string& text);
    /// Returns the first line that fits into the field if the visible part contains `line` and ends at the
    /// height `bottom`.
    int TopLineThatFits(int line, float bottom) const;
    /// Returns the last line that fits into the field if `topLine` is the first.
    int BottomLineThatFits(int topLine) const;
    /// Returns whether the caret is below the visible part of the text.
    bool IsCaretBelow(const std::u32string& text) const;
    /// Returns the height at which this line ends.
    float BottomOf(int line) const;
    /// Returns the maximum height of the visible lines.
    float AvailableHeight() const;
    /// Returns the line that contains the character at `localIndex`. The index counts from the beginning of
    /// the visible text, the line from the beginning of the whole text.
    int LineOf(int localIndex) const;
    std::vector<engine::Rectangle> CalculateSelectionRects(engine::Vector2 offset) const;
    /// Returns the area of a line from the character at `localStart` to the x position `right`, moved by
    /// `offset`. `localStart` counts from the beginning of the visible text.
    engine::Rectangle SelectedPartOf(int line, int localStart, float right, engine::Vector2 offset) const;

    /// The last visible line. Counts from the beginning of the whole text.
    int m_bottomLine = 0;
};

}  // namespace Telvo::VR::IME
