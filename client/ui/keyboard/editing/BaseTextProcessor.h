#pragma once

#include <memory>

#include "client/ui/keyboard/editing/CaretNavigator.h"

namespace Telvo::VR::IME {

class IInputEventProcessor {
public:
    virtual ~IInputEventProcessor() = default;
    /// Handles a pressed key. Returns false if the key ends the input.
    virtual bool ProcessEvent(const engine::ui::KeyEvent& keyEvent, int caretIndex, int selectionIndex) = 0;
    virtual void SetTextValue(const std::string& value) = 0;
    virtual std::string TextValue() const = 0;
    virtual void SelectAll() = 0;
};

/// Contains the text of a field, and changes it when keys are pressed.
///
/// Callers pass the two ends of the selection: `caretIndex` is the position of the caret, `selectionIndex`
/// the other end. They're equal if nothing is selected.
class BaseTextProcessor : public IInputEventProcessor {
public:
    explicit BaseTextProcessor(std::unique_ptr<ICaretNavigator> navigator)
        : _caretNavigator(std::move(navigator)) {}

    bool ProcessEvent(const engine::ui::KeyEvent& keyEvent, int caretIndex, int selectionIndex) override;
    void SetTextValue(const std::string& value) override;
    std::string TextValue() const override;
    void SelectAll() override;
    /// Appends a character to the text, then moves the caret to `index` + 1.
    void Append(char32_t c, int index);

protected:
    /// Returns whether the text may contain this character. Rejects control characters, even in pasted texts,
    /// but accepts line breaks and tabs.
    virtual bool Accepts(char32_t c) const { return c >= U' ' ? c != 127 : c == U'\n' || c == U'\t'; }

private:
    bool HandleInputChar(char32_t c, int caretIndex, int selectionIndex);
    void ProcessShortcut(engine::ui::KeyCode key, int caretIndex, int selectionIndex);
    void Paste(int caretIndex, int selectionIndex);
    /// Moves the caret. If `extendsSelection` is true, the selection grows or shrinks with it.
    void ProcessArrowKey(engine::ui::KeyCode key, bool extendsSelection, int caretIndex, int selectionIndex);
    void Replace(int from, int to, const std::u32string& newText);
    void Remove(int from, int to) { Replace(from, to, {}); }
    int Length() const { return static_cast<int>(_processedText.size()); }

    std::u32string _processedText;
    std::unique_ptr<ICaretNavigator> _caretNavigator;
};

class SingleLineInputProcessor : public BaseTextProcessor {
public:
    using BaseTextProcessor::BaseTextProcessor;

protected:
    bool Accepts(char32_t c) const override { return c >= U' ' && c != 127; }
};

}  // namespace Telvo::VR::IME
