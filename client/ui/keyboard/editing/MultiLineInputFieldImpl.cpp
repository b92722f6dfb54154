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

// --- The visible part

void MultiLineInputFieldImpl::SetLastLine(int line, const std::u32string& text) {
    m_lastLine = line;
    _drawEnd = EditableText().LineEndIndex(line);
    // The line's last character is part of the visible text, unless it's a line feed.
    if (_drawEnd < static_cast<int>(text.size()) && text[static_cast<size_t>(_drawEnd)] != U'\n') ++_drawEnd;
}

bool MultiLineInputFieldImpl::IsCaretBelow(const std::u32string& text) const {
    const int caret = Caret().GetIndex();
    if (caret != _drawEnd || caret <= _drawStart) return caret > _drawEnd;
    // The caret is exactly at the end of the visible text. If the line was wrapped there, without a line
    // feed, the caret belongs to the next line, which isn't visible.
    return text[static_cast<size_t>(caret) - 1] != U'\n' &&
           EditableText().LineStartIndex(EditableText().GetLineByCharIndex(caret)) == caret;
}

void MultiLineInputFieldImpl::ShowDownTo(int line, const std::u32string& text) {
    SetLastLine(line, text);
    const float height = EditableText().DisplayRect().height + Tolerance;
    const float bottom = EditableText().LineTop(line) - EditableText().LineHeight(line);
    while (line > 0 && EditableText().LineTop(line - 1) - bottom <= height) --line;
    _drawStart = EditableText().LineStartIndex(line);
}

void MultiLineInputFieldImpl::KeepFirstLine(const std::u32string& text) {
    const int caret = Caret().GetIndex();
    int first = EditableText().GetLineByCharIndex(std::min(caret, _drawStart)), last = first;
    const float height = EditableText().DisplayRect().height + Tolerance, top = EditableText().LineTop(first);
    float bottom = top - EditableText().LineHeight(first);
    for (; last + 1 < EditableText().LineCount(); ++last) {
        bottom = EditableText().LineTop(last + 1) - EditableText().LineHeight(last + 1);
        if (top - bottom > height) break;
    }
    SetLastLine(last, text);
    while (first > 0 && EditableText().LineTop(first - 1) - bottom <= height) --first;
    _drawStart = EditableText().LineStartIndex(first);
}

std::string MultiLineInputFieldImpl::ProcessText() {
    const std::u32string text = engine::ToCodePoints(TextValue());
    const int caretLine = EditableText().GetLineByCharIndex(Caret().GetIndex());
    if (!IsCaretBelow(text)) KeepFirstLine(text);
    // Check again: if the user has typed a line break in the last visible line, the caret is below it now.
    if (IsCaretBelow(text)) ShowDownTo(caretLine, text);
    return engine::ToUtf8(
        text.substr(static_cast<size_t>(_drawStart), static_cast<size_t>(_drawEnd - _drawStart)));
}

// --- Caret and selection. Line numbers come from the layout of the whole text, positions on the screen from
// the layout of its visible part. Both layouts break the lines at the same characters.

int MultiLineInputFieldImpl::LineOf(int localIndex) const {
    return std::min(EditableText().GetLineByCharIndex(localIndex + _drawStart), m_lastLine);
}

void MultiLineInputFieldImpl::DrawCaret(Vector2 offset, engine::Colour colour) {
    const Vector2 place = EditableText().CursorPositionAt(LocalCaret());
    const float height = EditableText().LineHeight(LineOf(LocalCaret()));
    engine::ui::VertexBuilder shapes;
    Caret().Draw({offset.x + place.x, offset.y + place.y - height, 1, height}, colour, shapes);
}

std::vector<Rectangle> MultiLineInputFieldImpl::CalculateSelectionRects(Vector2 offset) const {
    const int caret = std::clamp(LocalCaret(), 0, EditableText().DisplayedTextLength()),
              anchor = LocalAnchor();
    int start = std::min(caret, anchor);
    const int end = std::max(caret, anchor), lastLine = LineOf(end);
    std::vector<Rectangle> rects;
    const auto add = [&](int line, float right) {
        const Vector2 from = EditableText().CursorPositionAt(start);
        const float height = EditableText().LineHeight(line);
        rects.push_back({offset.x + from.x, offset.y + from.y - height, right - from.x, height});
    };
    for (int line = LineOf(start); line < lastLine; ++line) {
        const int last = EditableText().LineEndIndex(line);
        add(line, EditableText().CursorPositionAt(last - _drawStart).x + EditableText().CharWidth(last));
        start = EditableText().LineStartIndex(line + 1) - _drawStart;
    }
    add(lastLine, EditableText().CursorPositionAt(end).x);
    return rects;
}

void MultiLineInputFieldImpl::DrawSelection(Vector2 offset, engine::Colour colour) {
    engine::ui::VertexBuilder shapes;
    for (const Rectangle& rect : CalculateSelectionRects(offset)) Caret().Draw(rect, colour, shapes);
}

// --- Pointers

void MultiLineInputFieldImpl::OnPointerDown(engine::ui::PointerData& eventData) {
    if (const auto pointer = EditableText().MousePositionInTextRect(eventData))
        MoveCaret(EditableText().RelativeIndexFromPosition(*pointer) + _drawStart, false);
    eventData.used = true;
}

void MultiLineInputFieldImpl::OnDrag(engine::ui::PointerData& eventData) {
    eventData.used = true;
    const auto pointer = EditableText().MousePositionInTextRect(eventData);
    if (!pointer) return;
    const Rectangle rect = EditableText().DisplayRect();
    const int caret = Caret().GetIndex();
    if (pointer->y < rect.y || pointer->y > rect.Top()) {
        MoveCaret(pointer->y < rect.y ? EditableText().LineDownIndex(true, caret)
                                      : EditableText().LineUpIndex(true, caret),
                  true);
        UpdateText();
    } else {
        MoveCaret(EditableText().RelativeIndexFromPosition(*pointer) + _drawStart, true);
        InputFieldController().MarkGeometryAsDirty();
    }
}

}  // namespace Telvo::VR::IME
