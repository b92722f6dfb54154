#include "client/ui/keyboard/editing/VrInputFieldImpl.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Text.h"

namespace Telvo::VR::IME {

using engine::Rectangle;
using engine::Vector2;

void VrInputFieldImpl::FitBeforeCaret(float width) {
    _drawStart = _drawEnd = Caret().GetIndex();
    for (float sum = 0; _drawStart > 0; --_drawStart) {
        sum += EditableText().CharWidth(_drawStart - 1);
        if (sum >= width) break;
    }
}

void VrInputFieldImpl::FitFromStart(float width, int length) {
    _drawEnd = _drawStart;
    for (float sum = 0; _drawEnd < length; ++_drawEnd) {
        sum += EditableText().CharWidth(_drawEnd);
        if (sum >= width) break;
    }
}

std::string VrInputFieldImpl::ProcessText() {
    const std::u32string text = engine::ToCodePoints(TextValue());
    const int length = static_cast<int>(text.size()), caret = Caret().GetIndex();
    const float width = EditableText().DisplayRect().width;
    if (width <= 0) {
        _drawStart = _drawEnd = std::min(_drawStart, length);
        return {};
    }
    if (caret > _drawEnd || (caret == length && _drawStart > 0)) {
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

Rectangle VrInputFieldImpl::CalculateCaretDrawRect(Vector2 offset) const {
    const int caret = LocalCaret(), anchor = LocalAnchor();
    const Vector2 from = EditableText().CursorPositionAt(std::min(caret, anchor));
    const Vector2 to = EditableText().CursorPositionAt(std::max(caret, anchor));
    const float height = EditableText().LineHeight(0);
    return {offset.x + from.x, offset.y + from.y - height, caret == anchor ? 1 : to.x - from.x, height};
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
        MoveCaret(IndexUnder(*pointer), false);
    eventData.used = true;
}

void VrInputFieldImpl::OnDrag(engine::ui::PointerData& eventData) {
    eventData.used = true;
    const auto pointer = EditableText().MousePositionInTextRect(eventData);
    if (!pointer) return;
    const Rectangle rect = EditableText().DisplayRect();
    if (pointer->x < rect.x || pointer->x > rect.Right()) {
        MoveCaret(Caret().GetIndex() + (pointer->x < rect.x ? -1 : 1), true);
        UpdateText();
    } else {
        MoveCaret(IndexUnder(*pointer), true);
        InputFieldController().MarkGeometryAsDirty();
    }
}

}  // namespace Telvo::VR::IME
