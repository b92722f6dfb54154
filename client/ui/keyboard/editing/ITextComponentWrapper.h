#pragma once

#include <optional>

#include "engine/ui/events/PointerData.h"
#include "engine/ui/text/TextLayout.h"

namespace Telvo::VR::IME {

/// Measures the text of a text field: where its characters and lines are.
///
/// There are two layouts. The full layout contains the whole text, the displayed layout only the part that
/// the field shows. Each index and each line refers to one of the two, as stated below.
class ITextComponentWrapper {
public:
    virtual ~ITextComponentWrapper() = default;
    /// Returns the pointer's position on the plane of the text. Empty if the pointer doesn't hit that plane.
    virtual std::optional<engine::Vector2> MousePositionInTextRect(
        const engine::ui::PointerData& eventData) const = 0;
    virtual engine::Rectangle DisplayRect() const = 0;
    virtual int DisplayedTextLength() const = 0;

    // --- Functions for the full layout

    virtual int LineCount() const = 0;
    virtual float LineHeight(int line) const = 0;
    virtual float LineTop(int line) const = 0;
    /// Returns the index of the line's last character or, for the last line, the length of the text.
    virtual int LineEndIndex(int line) const = 0;
    virtual int LineStartIndex(int line) const = 0;
    virtual void Populate(const std::string& text) = 0;
    virtual float CharWidth(int index) const = 0;

    // --- Functions for the displayed layout

    virtual engine::Vector2 CursorPositionAt(int relativeIndex) const = 0;
    /// Returns the offset with which the caret and the selection are drawn, at most half a unit in each
    /// direction. It lines them up with the letters, which are drawn on whole pixels.
    virtual engine::Vector2 CaretOffset() const = 0;
    virtual void UpdateDisplayText(const std::string& text) = 0;

    /// Returns the line that contains a character. Both the index and the line refer to the full layout.
    virtual int GetLineByCharIndex(int caretIndex) const = 0;
    /// Returns the index of the character at `position`. Both refer to the displayed layout.
    virtual int RelativeIndexFromPosition(engine::Vector2 position) const = 0;
    /// The next two functions return the index of the character below or above the one at `index`. If there
    /// is no line below or above, they return `index` or, if the first argument is true, the end or the
    /// beginning of the text. All indexes refer to the full layout.
    virtual int LineDownIndex(bool goToLastChar, int index) const = 0;
    virtual int LineUpIndex(bool goToFirstChar, int index) const = 0;
};

}  // namespace Telvo::VR::IME
