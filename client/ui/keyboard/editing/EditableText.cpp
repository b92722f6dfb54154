#include "client/ui/keyboard/editing/EditableText.h"

#include <algorithm>
#include <cmath>

#include "engine/ui/ScreenSpace.h"

namespace Telvo::VR::IME {

using engine::Vector2;
using engine::ui::TextLayout;

namespace {

/// Returns the layout data of the character at `index`. A negative index means the first character, an index
/// beyond the text means its end. Returns null if nothing has been laid out yet.
const TextLayout::Character* CharacterAt(const TextLayout& layout, int index) {
    if (layout.Characters().empty()) return nullptr;
    // After the last character, the layout has one more entry, for the end of the text.
    return &layout.Characters()[static_cast<size_t>(std::clamp(index, 0, layout.CharacterCount()))];
}

/// Returns a line of the layout, or null if there are fewer lines. A negative number means the first line.
const TextLayout::Line* LineAt(const TextLayout& layout, int line) {
    const int count = static_cast<int>(layout.Lines().size());
    return line < count ? &layout.Lines()[static_cast<size_t>(std::max(line, 0))] : nullptr;
}

/// Returns the index of the line's last character or, for the last line, the length of the text.
int EndOf(const TextLayout& layout, int line) {
    const TextLayout::Line* next = LineAt(layout, std::max(line, 0) + 1);
    return next ? next->start - 1 : std::max(layout.CharacterCount(), 0);
}

/// Returns the index of the line at height `y`. For a point above the first line, returns -1. For a point
/// below the last line, returns the number of lines.
int LineAtHeight(const TextLayout& layout, float y) {
    // `y` points upwards, and it's 0 at the label's pivot. There is no line above the first one, so let the
    // gap there begin at the pivot.
    float previousBottom = 0;
    int number = 0;
    for (const TextLayout::Line& line : layout.Lines()) {
        const bool isInGapAbove = y > line.top;
        if (isInGapAbove) {
            // Take the nearer one of the two lines beside the gap.
            const float middleOfGap = (previousBottom + line.top) / 2;
            return y > middleOfGap ? number - 1 : number;
        }

        const float bottom = line.top - line.height;
        if (y > bottom) return number;

        previousBottom = bottom;
        ++number;
    }
    return number;
}

/// Returns the signed distance of `value` from the nearest whole number.
float DistanceFromWhole(float value) { return value - std::floor(value + 0.5f); }

}  // namespace

std::optional<Vector2> EditableText::MousePositionInTextRect(const engine::ui::PointerData& eventData) const {
    return engine::ui::ScreenToLocal(_textComponent->Rectangle(), eventData.position,
                                     eventData.PressCamera());
}

/// Calculates the layout of the whole text, including the parts that the field doesn't show.
void EditableText::Populate(const std::string& text) {
    engine::ui::TextSettings settings = _textComponent->Settings(_textComponent->Rectangle().Size());
    settings.keepOverflow = true;
    _rawTextGenerator.Populate(text, settings);
}

float EditableText::LineHeight(int line) const {
    const TextLayout::Line* found = LineAt(_rawTextGenerator, line);
    return found ? found->height : 0;
}

float EditableText::LineTop(int line) const {
    const TextLayout::Line* found = LineAt(_rawTextGenerator, line);
    return found ? found->top : 0;
}

int EditableText::LineEndIndex(int line) const { return EndOf(_rawTextGenerator, line); }

int EditableText::LineStartIndex(int line) const {
    const TextLayout::Line* found = LineAt(_rawTextGenerator, std::min(line, LineCount() - 1));
    return found ? found->start : 0;
}

float EditableText::CharWidth(int index) const {
    const TextLayout::Character* character = CharacterAt(_rawTextGenerator, index);
    return character ? character->width : 0;
}

float EditableText::LeftEdgeOf(int index) const {
    const TextLayout::Character* character = CharacterAt(_rawTextGenerator, index);
    return character ? character->x : 0;
}

Vector2 EditableText::CursorPositionAt(int relativeIndex) const {
    const TextLayout::Character* character = CharacterAt(DisplayedLayout(), relativeIndex);
    return character ? Vector2{character->x, character->y} : Vector2();
}

/// Returns the offset with which the caret and the selection are drawn, at most half a unit in each
/// direction. It lines them up with the letters, which are drawn on whole pixels.
Vector2 EditableText::CaretOffset() const {
    // The text is aligned to this point of the rectangle, such as the upper left corner.
    const engine::Rectangle rect = DisplayRect();
    const Vector2 pivot = engine::ui::AlignmentPivot(_textComponent->Alignment());
    const Vector2 fromLowerLeft = pivot * Vector2{rect.width, rect.height};
    const Vector2 point = Vector2{rect.x, rect.y} + fromLowerLeft;

    // Move the point to the nearest whole pixel. The offset is the fraction of a unit that this leaves.
    const Vector2 snappedFromLowerLeft = _textComponent->SnapToPixel(point) - point + fromLowerLeft;
    return {DistanceFromWhole(snappedFromLowerLeft.x), DistanceFromWhole(snappedFromLowerLeft.y)};
}

int EditableText::GetLineByCharIndex(int caretIndex) const { return _rawTextGenerator.LineOf(caretIndex); }

/// Returns the index of the character at `position` in the visible text.
int EditableText::RelativeIndexFromPosition(Vector2 position) const {
    const TextLayout& layout = DisplayedLayout();
    // The position, in the units of the layout.
    const Vector2 point = position * _textComponent->PixelsPerUnit();

    const int line = LineAtHeight(layout, point.y);
    const bool isAboveText = line < 0;
    if (layout.Lines().empty() || isAboveText) return 0;
    const TextLayout::Line* found = LineAt(layout, line);
    const bool isBelowText = !found;
    if (isBelowText) return layout.CharacterCount();

    // Find the first character whose left edge is nearer to the point than its right edge.
    const int end = EndOf(layout, line);
    for (int i = found->start; i < end; ++i) {
        const TextLayout::Character& character = layout.Characters()[static_cast<size_t>(i)];
        const float fromLeftEdge = point.x - character.x;
        const float toRightEdge = character.x + character.width - point.x;
        if (fromLeftEdge < toRightEdge) return i;
    }
    return end;
}

/// Returns the index of the character below the one at `index`. In the last line, returns `index` or, if
/// `goToLastChar` is true, the end of the text.
int EditableText::LineDownIndex(bool goToLastChar, int index) const {
    const int nextLine = GetLineByCharIndex(index) + 1;
    const bool hasNextLine = nextLine < LineCount();
    if (!hasNextLine) return goToLastChar ? _rawTextGenerator.CharacterCount() : index;

    // Find the first character that isn't further to the left.
    const float leftEdge = LeftEdgeOf(index);
    const int end = LineEndIndex(nextLine);
    for (int i = LineStartIndex(nextLine); i < end; ++i) {
        if (LeftEdgeOf(i) >= leftEdge) return i;
    }
    return end;
}

/// Returns the index of the character above the one at `index`. In the first line, returns `index` or, if
/// `goToFirstChar` is true, the beginning of the text.
int EditableText::LineUpIndex(bool goToFirstChar, int index) const {
    const int previousLine = GetLineByCharIndex(index) - 1;
    const bool hasPreviousLine = previousLine >= 0;
    if (!hasPreviousLine) return goToFirstChar ? 0 : index;

    // Find the last character that isn't further to the right.
    const float leftEdge = LeftEdgeOf(index);
    const int start = LineStartIndex(previousLine);
    for (int i = LineEndIndex(previousLine); i > start; --i) {
        if (LeftEdgeOf(i) <= leftEdge) return i;
    }
    return start;
}

}  // namespace Telvo::VR::IME
