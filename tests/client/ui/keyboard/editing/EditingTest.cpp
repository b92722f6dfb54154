#include "tests/client/ui/keyboard/editing/FieldStage.h"

namespace Telvo::VR::IME {

namespace {

constexpr KeyEvent Shift(KeyCode key) { return {key, 0, ShiftKey}; }
constexpr KeyEvent Shortcut(KeyCode key) { return {key, 0, ShortcutKey}; }
constexpr KeyEvent Character(char32_t c) { return {KeyCode::None, c}; }

class Editing : public FieldStage {};

}  // namespace

TEST_F(Editing, KeysChangeTextAndSelection) {
    // In the texts, "|" is the caret, and "[" the other end of the selection. `copied`: what the clipboard
    // has afterwards. It has "abc" before.
    struct Case {
        const char* before;
        std::vector<KeyEvent> keys;
        const char *after, *copied = "abc";
    };
    const Case cases[] = {
        // Deleting.
        {"|xy", {{KeyCode::Backspace}}, "|xy"},
        {"xy|", {{KeyCode::Delete}}, "xy|"},
        {"你好|吗", {{KeyCode::Backspace}}, "你|吗"},
        {"你|好吗", {{KeyCode::Delete}}, "你|吗"},
        {"a[bc|d", {{KeyCode::Backspace}}, "a|d"},
        {"a|bc[d", {{KeyCode::Delete}}, "a|d"},
        // Typed and pasted text replaces the selection.
        {"a[bc|d", {Character(U'😀')}, "a😀|d"},
        {"xy|z", {Shortcut(KeyCode::V)}, "xyabc|z"},
        {"x[y|z", {Shortcut(KeyCode::V)}, "xabc|z"},
        {"x[y|z", {Shortcut(KeyCode::C)}, "x[y|z", "y"},
        {"x|yz[", {Shortcut(KeyCode::X)}, "x|", "yz"},
        // Without a selection, copying and cutting leave the clipboard as it is.
        {"xy|z", {Shortcut(KeyCode::C), Shortcut(KeyCode::X)}, "xy|z"},
        {"xy|z", {Shortcut(KeyCode::A)}, "[xyz|"},
        // With Alt, it's no shortcut.
        {"xy|z", {{KeyCode::A, U'a', ShortcutKey | AltKey}}, "xya|z"},
        // Moving the caret, and selecting with Shift.
        {"a[bc|d", {{KeyCode::LeftArrow}}, "a|bcd"},
        {"a[bc|d", {{KeyCode::RightArrow}}, "abc|d"},
        {"a[bc|d", {Shift(KeyCode::LeftArrow)}, "a[b|cd"},
        {"a[bc|d", {Shift(KeyCode::RightArrow)}, "a[bcd|"},
        {"|ab", {{KeyCode::LeftArrow}}, "|ab"},
        {"ab|cd", {Shift(KeyCode::Home)}, "|ab[cd"},
        {"ab|cd", {{KeyCode::End}, Shift(KeyCode::Home)}, "|abcd["},
        // The two Return keys have no effect.
        {"ab|", {{KeyCode::Return, U'\r'}, {KeyCode::KeypadEnter, U'\r'}}, "ab|"},
    };
    for (VrInputField* field : {line, lines}) {
        field->ActivateInputField();
        for (const Case& one : cases) {
            Clipboard::Set("abc");
            SetState(*field, one.before);
            for (const KeyEvent& key : one.keys) field->ProcessEvent(key);
            EXPECT_EQ(State(*field), one.after) << one.before;
            EXPECT_EQ(Clipboard::Get(), one.copied) << one.before;
        }
    }
}

TEST_F(Editing, OnlyFieldWithSeveralLinesTakesLineBreaks) {
    Clipboard::Set("1\n2\t3");
    for (VrInputField* field : {line, lines}) {
        field->ActivateInputField();
        SetState(*field, "a[b|c");
        field->ProcessEvent(Character(U'\r'));
        field->ProcessEvent(Shortcut(KeyCode::V));
    }
    EXPECT_EQ(State(*line), "a123|c");
    EXPECT_EQ(State(*lines), "a\n1\n2\t3|c");
}

TEST_F(Editing, UpAndDownMoveCaretWithinItsColumn) {
    lines->ActivateInputField();
    const std::pair<const char*, const char*> down[] = {
        {"a|b\ncdef", "ab\nc|def"},
        // The next line is shorter.
        {"abc|d\nef\ngh", "abcd\nef|\ngh"},
        // There's no next line.
        {"ab\nc|d", "ab\nc|d"},
        // The key only clears the selection.
        {"a[b|c\nd", "ab|c\nd"},
    };
    for (const auto& [before, after] : down) {
        SetState(*lines, before);
        Press(*lines, KeyCode::DownArrow);
        EXPECT_EQ(State(*lines), after) << before;
    }

    // Up: with Shift, the key selects. The next one clears the selection, and on the first line, another one
    // has no effect.
    SetState(*lines, "ab\ncde|f");
    Press(*lines, KeyCode::UpArrow, ShiftKey);
    EXPECT_EQ(State(*lines), "ab|\ncde[f");
    Press(*lines, KeyCode::UpArrow);
    EXPECT_EQ(State(*lines), "ab|\ncdef");
    Press(*lines, KeyCode::UpArrow);
    EXPECT_EQ(State(*lines), "ab|\ncdef");
}

}  // namespace Telvo::VR::IME
