#include "client/ui/keyboard/editing/VrInputFieldImpl.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Text.h"

namespace Telvo::VR::IME {

using engine::Rectangle;
using engine::Vector2;

void VrInputFieldImpl::FitBeforeCaret(float width) {
    _drawStart = _drawEnd = Caret().GetIndex();
    for (float visibleWidth = 0; _drawStart > 0; --_drawStart) {
        visibleWidth += EditableText().CharWidth(_drawStart - 1);
        if (visibleWidth >= width) break;
    }
}

void VrInputFieldImpl::FitFromStart(float width, int length) {
    _drawEnd = _drawStart;
    for (float visibleWidth = 0; _drawEnd < length; ++_drawEnd) {
        visibleWidth += EditableText().CharWidth(_drawEnd);
        if (visibleWidth >= width) break;
    }
}

std::string VrInputFieldImpl::ProcessText() {
    const std::u32string text = engine::ToCodePoints(TextValue());
    const int length = static_cast<int>(text.size());
    const int caret = Caret().GetIndex();

    const float width = EditableText().DisplayRect().width;
    const bool hasNoRoom = width <= 0;
    if (hasNoRoom) {
        _drawStart = std::min(_drawStart, length);
        _drawEnd = _drawStart;
        return {};
    }

    const bool isCaretBehind = caret > _drawEnd;
    // At the end of a long text, the field stays filled while the user deletes characters.
    const bool isAtEndOfLongText = caret == length && _drawStart > 0;
    if (isCaretBehind || isAtEndOfLongText) {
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
    return {offset.x + from.x, offset.y + from.y - height, width, height};
}

void VrInputFieldImpl::DrawCaret(Vector2 offset, engine::Colour colour) {
    engine::ui::VertexBuilder shapes;
    Caret().Draw(CalculateCaretDrawRect(offset), colour, shapes);
}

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

void VrInputFieldImpl::OnDrag(engine::ui::PointerData& eventData) {
    eventData.used = true;
    const auto pointer = EditableText().MousePositionInTextRect(eventData);
    if (!pointer) return;

    const Rectangle rect = EditableText().DisplayRect();
    const bool isLeft = pointer->x < rect.x;
    const bool isRight = pointer->x > rect.Right();
    if (isLeft || isRight) {
        // Extend the selection by one character, and scroll there.
        const int step = isLeft ? -1 : 1;
        MoveCaret(Caret().GetIndex() + step, /*withSelection=*/true);
        UpdateText();
    } else {
        MoveCaret(IndexUnder(*pointer), /*withSelection=*/true);
        InputFieldController().MarkGeometryAsDirty();
    }
}

}  // namespace Telvo::VR::IME
