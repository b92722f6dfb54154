#include "client/ui/keyboard/editing/VrInputFieldImpl.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Text.h"

namespace Telvo::VR::IME {

using engine::Rectangle;
using engine::Vector2;

/// Lets the visible text end at the caret, and begin as early as fits into `width`.
void VrInputFieldImpl::FitBeforeCaret(float width) {
    _drawStart = _drawEnd = Caret().GetIndex();
    for (float visibleWidth = 0; _drawStart > 0; --_drawStart) {
        visibleWidth += EditableText().CharWidth(_drawStart - 1);
        if (visibleWidth >= width) break;
    }
}

/// Lets the visible text begin at `_drawStart`, and end as late as fits into `width`. `length` is that of the
/// whole text.
void VrInputFieldImpl::FitFromStart(float width, int length) {
    _drawEnd = _drawStart;
    for (float visibleWidth = 0; _drawEnd < length; ++_drawEnd) {
        visibleWidth += EditableText().CharWidth(_drawEnd);
        if (visibleWidth >= width) break;
    }
}

/// Returns the visible part of the text. Scrolls only as far as necessary to show the caret.
std::string VrInputFieldImpl::ProcessText() {
    const std::u32string text = engine::ToCodePoints(TextValue());
    const int length = static_cast<int>(text.size());
    const int caret = Caret().GetIndex();

    const float width = EditableText().DisplayRect().width;
    // When the field gets another size, the text is updated again.
    const bool hasNoRoom = width <= 0;
    if (hasNoRoom) {
        _drawStart = std::min(_drawStart, length);
        _drawEnd = _drawStart;
        return {};
    }

    const bool isCaretAfterVisibleText = caret > _drawEnd;
    // At the end of a long text, the field stays filled while the user deletes characters.
    const bool isAtEndOfLongText = caret == length && _drawStart > 0;
    if (isCaretAfterVisibleText || isAtEndOfLongText) {
        FitBeforeCaret(width);
    } else {
        _drawStart = std::min(_drawStart, caret);
        FitFromStart(width, length);
        // If a typed character is so wide that the caret no longer fits into the field, let the visible text
        // end at the caret.
        if (caret > _drawEnd) FitBeforeCaret(width);
    }
    return engine::ToUtf8(
        text.substr(static_cast<size_t>(_drawStart), static_cast<size_t>(_drawEnd - _drawStart)));
}

/// Returns the area of the selection or, if no text is selected, of the caret.
Rectangle VrInputFieldImpl::CalculateCaretDrawRect(Vector2 offset) const {
    constexpr float CaretWidth = 1;
    const int caret = LocalCaret(), anchor = LocalAnchor();
    const Vector2 from = EditableText().CursorPositionAt(std::min(caret, anchor));
    const Vector2 to = EditableText().CursorPositionAt(std::max(caret, anchor));
    const float width = caret == anchor ? CaretWidth : to.x - from.x;
    const float height = EditableText().LineHeight(0);
    // `from.y` is the top of the line.
    const float bottom = offset.y + from.y - height;
    return {offset.x + from.x, bottom, width, height};
}

void VrInputFieldImpl::DrawCaret(Vector2 offset, engine::Colour colour) {
    // There are no other shapes to draw together with this one.
    engine::ui::VertexBuilder shapes;
    Caret().Draw(CalculateCaretDrawRect(offset), colour, shapes);
}

/// Returns the index of the character at the pointer's x position.
int VrInputFieldImpl::IndexUnder(Vector2 pointer) const {
    // Replace the pointer's height by that of the line's middle, because the pointer can be above or below
    // the line.
    const float middle = EditableText().CursorPositionAt(0).y - EditableText().LineHeight(0) / 2;
    return EditableText().RelativeIndexFromPosition({pointer.x, middle}) + _drawStart;
}

void VrInputFieldImpl::OnPointerDown(engine::ui::PointerData& eventData) {
    if (const auto pointer = EditableText().MousePositionInTextRect(eventData))
        MoveCaret(IndexUnder(*pointer), /*withSelection=*/false);
    eventData.used = true;
}

/// Extends the selection to the pointer.
void VrInputFieldImpl::OnDrag(engine::ui::PointerData& eventData) {
    // No other code should act on this drag.
    eventData.used = true;
    const auto pointer = EditableText().MousePositionInTextRect(eventData);
    if (!pointer) return;

    const Rectangle rect = EditableText().DisplayRect();
    const bool isLeft = pointer->x < rect.x;
    const bool isRight = pointer->x > rect.Right();
    if (isLeft || isRight) {
        // While the pointer is beside the field, each drag event selects one more character, and scrolls
        // there.
        const int step = isLeft ? -1 : 1;
        MoveCaret(Caret().GetIndex() + step, /*withSelection=*/true);
        UpdateText();
    } else {
        MoveCaret(IndexUnder(*pointer), /*withSelection=*/true);
        // The visible part of the text stays the same, so only draw the selection again.
        InputFieldController().MarkGeometryAsDirty();
    }
}

}  // namespace Telvo::VR::IME
