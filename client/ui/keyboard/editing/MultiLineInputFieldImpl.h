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
    void ShowDownTo(int line, const std::u32string& text);
    void KeepTopLine(const std::u32string& text);
    void SetBottomLine(int line, const std::u32string& text);
    int TopLineThatFits(int line, float bottom) const;
    int BottomLineThatFits(int topLine) const;
    bool IsCaretBelow(const std::u32string& text) const;
    /// Returns the height at which this line ends.
    float BottomOf(int line) const;
    /// Returns the maximum height of the visible lines.
    float AvailableHeight() const;
    int LineOf(int localIndex) const;
    std::vector<engine::Rectangle> CalculateSelectionRects(engine::Vector2 offset) const;
    engine::Rectangle SelectedPartOf(int line, int localStart, float right, engine::Vector2 offset) const;

    /// The last visible line. Counts from the beginning of the whole text.
    int m_bottomLine = 0;
};

}  // namespace Telvo::VR::IME
