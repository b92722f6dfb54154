#pragma once

#include <memory>

#include "client/ui/keyboard/editing/CaretNavigator.h"

namespace Telvo::VR::IME {

class IInputEventProcessor {
public:
    virtual ~IInputEventProcessor() = default;
    /// False when the key ends the input.
    virtual bool ProcessEvent(const engine::ui::KeyEvent& keyEvent, int caretIndex, int selectionIndex) = 0;
    virtual void SetTextValue(const std::string& value) = 0;
    virtual std::string TextValue() const = 0;
    virtual void SelectAll() = 0;
};

/// A field's whole text, and what keys do to it.
///
/// Whoever calls says where the caret and the selection's other end are; the selection is what lies between.
class BaseTextProcessor : public IInputEventProcessor {
public:
    explicit BaseTextProcessor(std::unique_ptr<ICaretNavigator> navigator)
        : _caretNavigator(std::move(navigator)) {}

    bool ProcessEvent(const engine::ui::KeyEvent& keyEvent, int caretIndex, int selectionIndex) override;
    void SetTextValue(const std::string& value) override;
    std::string TextValue() const override;
    void SelectAll() override;
    /// Puts a character at the text's end, and the caret behind `index`.
    void Append(char32_t c, int index);

protected:
    /// Whether the text may hold this character.
    /// No control characters, whoever pastes them.
    virtual bool Takes(char32_t c) const { return c >= U' ' ? c != 127 : c == U'\n' || c == U'\t'; }

private:
    bool HandleInputChar(char32_t c, int caretIndex, int selectionIndex);
    void ProcessShortcut(engine::ui::KeyCode key, int caretIndex, int selectionIndex);
    /// Puts the caret behind what was put in.
    void Replace(int from, int to, const std::u32string& with);
    /// Goes to one end of a selection; false when there is none, or when it is to grow.
    bool Collapse(int caretIndex, int selectionIndex, bool extends, bool toEnd);
    int Length() const { return static_cast<int>(_processedText.size()); }

    std::u32string _processedText;
    std::unique_ptr<ICaretNavigator> _caretNavigator;
};

class SingleLineInputProcessor : public BaseTextProcessor {
public:
    using BaseTextProcessor::BaseTextProcessor;

protected:
    bool Takes(char32_t c) const override { return c >= U' ' && c != 127; }
};

}  // namespace Telvo::VR::IME
