#include "client/ui/keyboard/editing/MultiLineInputFieldImpl.h"

#include <algorithm>

#include "engine/base/Text.h"

namespace Telvo::VR::IME {

using engine::Rectangle;
using engine::Vector2;

namespace {

/// Added to the height of the field, so that rounding errors don't hide a line that just fits.
constexpr float Tolerance = 0.01f;

}  // namespace

// --- The visible part. It consists of whole lines, from the top line to the bottom line, and contains the
// characters from `_drawStart` up to `_drawEnd`. Heights are y coordinates, which decrease from line to line.

float MultiLineInputFieldImpl::BottomOf(int line) const {
    return EditableText().LineTop(line) - EditableText().LineHeight(line);
}

float MultiLineInputFieldImpl::AvailableHeight() const {
    return EditableText().DisplayRect().height + Tolerance;
}

/// Makes the visible part of the text end with this line.
void MultiLineInputFieldImpl::SetBottomLine(int line, const std::u32string& text) {
    m_bottomLine = line;
    _drawEnd = EditableText().LineEndIndex(line);
    // This is the line's last character, but `_drawEnd` has to be the index after the visible text. So show
    // this character, too, unless it's a line feed.
    if (_drawEnd < static_cast<int>(text.size()) && text[static_cast<size_t>(_drawEnd)] != U'\n') ++_drawEnd;
}

/// Returns whether the caret is below the visible part of the text.
bool MultiLineInputFieldImpl::IsCaretBelow(const std::u32string& text) const {
    const int caret = Caret().GetIndex();
    if (caret > _drawEnd) return true;

    const bool isAtVisibleEnd = caret == _drawEnd && caret > _drawStart;
    if (!isAtVisibleEnd) return false;

    // If the line was wrapped at the caret, without a line feed, the caret belongs to the next line, which
    // isn't visible.
    const bool isAfterLineFeed = text[static_cast<size_t>(caret) - 1] == U'\n';
    if (isAfterLineFeed) return false;
    const int caretLine = EditableText().GetLineByCharIndex(caret);
    return EditableText().LineStartIndex(caretLine) == caret;
}

/// Returns the first line that fits into the field if the visible part contains `line` and ends at the height
/// `bottom`.
int MultiLineInputFieldImpl::TopLineThatFits(int line, float bottom) const {
    const float height = AvailableHeight();
    while (line > 0 && EditableText().LineTop(line - 1) - bottom <= height) --line;
    return line;
}

/// Returns the last line that fits into the field if `topLine` is the first.
int MultiLineInputFieldImpl::BottomLineThatFits(int topLine) const {
    const float top = EditableText().LineTop(topLine);
    const float height = AvailableHeight();
    int line = topLine;
    while (line + 1 < EditableText().LineCount()) {
        const bool isFull = top - BottomOf(line + 1) > height;
        if (isFull) break;
        ++line;
    }
    return line;
}

/// Scrolls so that `line` is the last visible one.
void MultiLineInputFieldImpl::ShowDownTo(int line, const std::u32string& text) {
    SetBottomLine(line, text);
    _drawStart = EditableText().LineStartIndex(TopLineThatFits(line, BottomOf(line)));
}

/// Lets the visible text begin with the same line as before. If the caret is above that line, or if there is
/// room for more lines, begins with an earlier line.
void MultiLineInputFieldImpl::KeepTopLine(const std::u32string& text) {
    // If the caret is above the visible lines, begin with its line.
    const int firstIndex = std::min(Caret().GetIndex(), _drawStart);
    int topLine = EditableText().GetLineByCharIndex(firstIndex);

    // Show as many of the following lines as fit.
    const int bottomLine = BottomLineThatFits(topLine);
    SetBottomLine(bottomLine, text);

    // If the text ends there, there may be room for earlier lines.
    const bool showsEndOfText = bottomLine + 1 >= EditableText().LineCount();
    if (showsEndOfText) topLine = TopLineThatFits(topLine, BottomOf(bottomLine));
    _drawStart = EditableText().LineStartIndex(topLine);
}

/// Returns the visible part of the text. Scrolls only as far as necessary to show the caret.
std::string MultiLineInputFieldImpl::ProcessText() {
    const std::u32string text = engine::ToCodePoints(TextValue());
    const int caretLine = EditableText().GetLineByCharIndex(Caret().GetIndex());
    // The next two steps set the visible part: from `_drawStart` up to `_drawEnd`.
    if (!IsCaretBelow(text)) KeepTopLine(text);
    // Check again: if the user has typed a line break in the last visible line, the caret is below it now.
    if (IsCaretBelow(text)) ShowDownTo(caretLine, text);
    return engine::ToUtf8(
        text.substr(static_cast<size_t>(_drawStart), static_cast<size_t>(_drawEnd - _drawStart)));
}

// --- Caret and selection. Line numbers come from the layout of the whole text, positions on the screen from
// the layout of its visible part. Both layouts break the lines at the same characters.

/// Returns the line that contains the character at `localIndex`. The index counts from the beginning of the
/// visible text, the line from the beginning of the whole text.
int MultiLineInputFieldImpl::LineOf(int localIndex) const {
    // The end of the visible text can already belong to the next line, which isn't visible.
    return std::min(EditableText().GetLineByCharIndex(localIndex + _drawStart), m_bottomLine);
}

void MultiLineInputFieldImpl::DrawCaret(Vector2 offset, engine::Colour colour) {
    constexpr float CaretWidth = 1;
    const Vector2 topLeft = EditableText().CursorPositionAt(LocalCaret());
    const float height = EditableText().LineHeight(LineOf(LocalCaret()));
    const float bottom = offset.y + topLeft.y - height;
    // There are no other shapes to draw together with this one.
    engine::ui::VertexBuilder shapes;
    Caret().Draw({offset.x + topLeft.x, bottom, CaretWidth, height}, colour, shapes);
}

/// Returns the area of a line from the character at `localStart` to the x position `right`, moved by
/// `offset`. `localStart` counts from the beginning of the visible text.
Rectangle MultiLineInputFieldImpl::SelectedPartOf(int line, int localStart, float right,
                                                  Vector2 offset) const {
    const Vector2 topLeft = EditableText().CursorPositionAt(localStart);
    const float height = EditableText().LineHeight(line);
    const float bottom = offset.y + topLeft.y - height;
    return {offset.x + topLeft.x, bottom, right - topLeft.x, height};
}

/// Returns a rectangle for each visible line that contains selected text.
std::vector<Rectangle> MultiLineInputFieldImpl::CalculateSelectionRects(Vector2 offset) const {
    // Local indexes count from the beginning of the visible text. LocalAnchor() is always within that text.
    const int localCaret = std::clamp(LocalCaret(), 0, EditableText().DisplayedTextLength());
    const int localAnchor = LocalAnchor();
    int localStart = std::min(localCaret, localAnchor);
    const int localEnd = std::max(localCaret, localAnchor);

    // All lines but the last one are selected up to the right edge of their last character.
    std::vector<Rectangle> rects;
    const int lastLine = LineOf(localEnd);
    for (int line = LineOf(localStart); line < lastLine; ++line) {
        const int lastCharacter = EditableText().LineEndIndex(line);
        const float right = EditableText().CursorPositionAt(lastCharacter - _drawStart).x +
                            EditableText().CharWidth(lastCharacter);
        rects.push_back(SelectedPartOf(line, localStart, right, offset));
        localStart = EditableText().LineStartIndex(line + 1) - _drawStart;
    }

    const float right = EditableText().CursorPositionAt(localEnd).x;
    rects.push_back(SelectedPartOf(lastLine, localStart, right, offset));
    return rects;
}

void MultiLineInputFieldImpl::DrawSelection(Vector2 offset, engine::Colour colour) {
    // Use one builder for all rectangles, because each call replaces what the caret has drawn before.
    engine::ui::VertexBuilder shapes;
    for (const Rectangle& rect : CalculateSelectionRects(offset)) Caret().Draw(rect, colour, shapes);
}

// --- Pointers

void MultiLineInputFieldImpl::OnPointerDown(engine::ui::PointerData& eventData) {
    if (const auto pointer = EditableText().MousePositionInTextRect(eventData))
        MoveCaret(EditableText().RelativeIndexFromPosition(*pointer) + _drawStart, /*withSelection=*/false);
    eventData.used = true;
}

/// Extends the selection to the pointer.
void MultiLineInputFieldImpl::OnDrag(engine::ui::PointerData& eventData) {
    // No other code should act on this drag.
    eventData.used = true;
    const auto pointer = EditableText().MousePositionInTextRect(eventData);
    if (!pointer) return;

    const Rectangle rect = EditableText().DisplayRect();
    const bool isBelow = pointer->y < rect.y;
    const bool isAbove = pointer->y > rect.Top();
    if (isBelow || isAbove) {
        // While the pointer is above or below the field, each drag event selects one more line, and scrolls
        // there.
        const int caret = Caret().GetIndex();
        const int target = isBelow ? EditableText().LineDownIndex(/*goToLastChar=*/true, caret)
                                   : EditableText().LineUpIndex(/*goToFirstChar=*/true, caret);
        MoveCaret(target, /*withSelection=*/true);
        UpdateText();
    } else {
        MoveCaret(EditableText().RelativeIndexFromPosition(*pointer) + _drawStart, /*withSelection=*/true);
        // The visible part of the text stays the same, so only draw the selection again.
        InputFieldController().MarkGeometryAsDirty();
    }
}

}  // namespace Telvo::VR::IME
