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
    return &layout.Characters()[static_cast<size_t>(std::clamp(index, 0, layout.CharacterCount()))];
}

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
int LineUnder(const TextLayout& layout, float y) {
    float previousBottom = 0;
    int number = 0;
    for (const TextLayout::Line& line : layout.Lines()) {
        if (y > line.top) return y > (previousBottom + line.top) / 2 ? number - 1 : number;
        previousBottom = line.top - line.height;
        if (y > previousBottom) return number;
        ++number;
    }
    return number;
}

}  // namespace

std::optional<Vector2> EditableText::MousePositionInTextRect(const engine::ui::PointerData& eventData) const {
    return engine::ui::ScreenToLocal(_textComponent->Rectangle(), eventData.position,
                                     eventData.PressCamera());
}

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

Vector2 EditableText::CaretOffset() const {
    const engine::Rectangle rect = DisplayRect();
    const Vector2 pivot = engine::ui::AlignmentPivot(_textComponent->Alignment());
    const Vector2 size{rect.width, rect.height};
    const Vector2 point = Vector2{rect.x, rect.y} + pivot * size;
    const Vector2 distance = _textComponent->SnapToPixel(point) - point + pivot * size;
    return {distance.x - std::floor(distance.x + 0.5f), distance.y - std::floor(distance.y + 0.5f)};
}

int EditableText::GetLineByCharIndex(int caretIndex) const { return _rawTextGenerator.LineOf(caretIndex); }

int EditableText::RelativeIndexFromPosition(Vector2 position) const {
    const TextLayout& layout = DisplayedLayout();
    const Vector2 point = position * _textComponent->PixelsPerUnit();
    const int line = LineUnder(layout, point.y);
    if (layout.Lines().empty() || line < 0) return 0;
    const TextLayout::Line* found = LineAt(layout, line);
    if (!found) return layout.CharacterCount();
    const int end = EndOf(layout, line);
    for (int i = found->start; i < end; ++i) {
        const TextLayout::Character& character = layout.Characters()[static_cast<size_t>(i)];
        if (point.x - character.x < character.x + character.width - point.x) return i;
    }
    return end;
}

int EditableText::LineDownIndex(bool goToLastChar, int index) const {
    const int line = GetLineByCharIndex(index);
    if (line + 1 >= LineCount()) return goToLastChar ? _rawTextGenerator.CharacterCount() : index;
    const int end = LineEndIndex(line + 1);
    for (int i = LineStartIndex(line + 1); i < end; ++i) {
        if (LeftEdgeOf(i) >= LeftEdgeOf(index)) return i;
    }
    return end;
}

int EditableText::LineUpIndex(bool goToFirstChar, int index) const {
    const int line = GetLineByCharIndex(index);
    if (line <= 0) return goToFirstChar ? 0 : index;
    const int start = LineStartIndex(line - 1);
    for (int i = LineEndIndex(line - 1); i > start; --i) {
        if (LeftEdgeOf(i) <= LeftEdgeOf(index)) return i;
    }
    return start;
}

}  // namespace Telvo::VR::IME
