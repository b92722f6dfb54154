#pragma once

#include <optional>

#include "engine/ui/events/PointerData.h"
#include "engine/ui/text/TextLayout.h"

namespace Telvo::VR::IME {

/// Where the characters of a field stand.
///
/// There are two layouts: the full one of the whole text, and the displayed one of the part that the field
/// shows. An index or a line belongs to one of them, as each function says.
class ITextComponentWrapper {
public:
    virtual ~ITextComponentWrapper() = default;
    /// None when the pointer looks past the text's plane.
    virtual std::optional<engine::Vector2> MousePositionInTextRect(
        const engine::ui::PointerData& eventData) const = 0;
    virtual engine::Rectangle DisplayRect() const = 0;
    virtual int DisplayedTextLength() const = 0;

    // --- Of the full layout

    virtual int LineCount() const = 0;
    virtual float LineHeight(int line) const = 0;
    virtual float LineTop(int line) const = 0;
    /// The line's last character, or the text's end.
    virtual int LineEndIndex(int line) const = 0;
    virtual int LineStartIndex(int line) const = 0;
    virtual void Populate(const std::string& text) = 0;
    virtual float CharWidth(int index) const = 0;

    // --- Of the displayed layout

    virtual engine::Vector2 CursorPositionAt(int relativeIndex) const = 0;
    /// By how much the drawn letters lie off their layout, so that they stand on whole pixels.
    virtual engine::Vector2 CaretOffset() const = 0;
    virtual void UpdateDisplayText(const std::string& text) = 0;

    /// Of the full layout.
    virtual int GetLineByCharIndex(int caretIndex) const = 0;
    /// Of the displayed layout.
    virtual int RelativeIndexFromPosition(engine::Vector2 position) const = 0;
    /// One line down or up at the same distance from the edge. On the last or first line the index stays, or
    /// goes to the text's end or beginning. Of the full layout.
    virtual int LineDownIndex(bool goToLastChar, int index) const = 0;
    virtual int LineUpIndex(bool goToFirstChar, int index) const = 0;
};

}  // namespace Telvo::VR::IME
