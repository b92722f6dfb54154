#pragma once

#include "client/ui/keyboard/editing/ITextComponentWrapper.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::VR::IME {

/// Lays out the text of a field, and shows the visible part of it in a label.
class EditableText : public ITextComponentWrapper {
public:
    explicit EditableText(engine::Ref<engine::ui::TextGraphic> textComponent)
        : _textComponent(textComponent) {}

    std::optional<engine::Vector2> MousePositionInTextRect(
        const engine::ui::PointerData& eventData) const override;
    engine::Rectangle DisplayRect() const override { return _textComponent->Rectangle().Rect(); }
    int DisplayedTextLength() const override { return DisplayedLayout().CharacterCount(); }
    int LineCount() const override { return static_cast<int>(_rawTextGenerator.Lines().size()); }
    float LineHeight(int line) const override;
    float LineTop(int line) const override;
    int LineEndIndex(int line) const override;
    int LineStartIndex(int line) const override;
    void Populate(const std::string& text) override;
    float CharWidth(int index) const override;
    engine::Vector2 CursorPositionAt(int relativeIndex) const override;
    engine::Vector2 CaretOffset() const override;
    void UpdateDisplayText(const std::string& text) override { _textComponent->SetText(text); }
    int GetLineByCharIndex(int caretIndex) const override;
    int RelativeIndexFromPosition(engine::Vector2 position) const override;
    int LineDownIndex(bool goToLastChar, int index) const override;
    int LineUpIndex(bool goToFirstChar, int index) const override;

private:
    const engine::ui::TextLayout& DisplayedLayout() const { return _textComponent->ShownLayout(); }
    /// Returns the x coordinate of a character's left edge in the layout of the whole text.
    float LeftEdgeOf(int index) const;

    engine::Ref<engine::ui::TextGraphic> _textComponent;
    engine::ui::TextLayout _rawTextGenerator;
};

}  // namespace Telvo::VR::IME
