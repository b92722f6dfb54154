#include "tests/client/ui/keyboard/editing/FieldStage.h"

namespace Telvo::VR::IME {

namespace {

constexpr KeyEvent Shift(KeyCode key) { return {key, 0, ShiftKey}; }
constexpr KeyEvent Shortcut(KeyCode key) { return {key, 0, ShortcutKey}; }
constexpr KeyEvent Character(char32_t c) { return {KeyCode::None, c}; }

class Editing : public FieldStage {};

}  // namespace

TEST_F(Editing, KeysChangeTextAndSelection) {
    // In the texts, "|" is the caret, and "[" the other end of the selection. The clipboard contains "abc"
    // before the keys, and `copied` afterwards.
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
        // Typing and pasting.
        {"a[bc|d", {Character(U'😀')}, "a😀|d"},
        {"xy|z", {Shortcut(KeyCode::V)}, "xyabc|z"},
        {"x[y|z", {Shortcut(KeyCode::V)}, "xabc|z"},
        // Copying and cutting.
        {"x[y|z", {Shortcut(KeyCode::C)}, "x[y|z", "y"},
        {"x|yz[", {Shortcut(KeyCode::X)}, "x|", "yz"},
        {"xy|z", {Shortcut(KeyCode::C), Shortcut(KeyCode::X)}, "xy|z"},
        // Selecting everything. With Alt, the key types its letter.
        {"xy|z", {Shortcut(KeyCode::A)}, "[xyz|"},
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
    for (VrInputField* field : {singleLine, multiLine}) {
        field->ActivateInputField();
        for (const Case& each : cases) {
            Clipboard::Set("abc");
            SetTextWithCaret(*field, each.before);
            for (const KeyEvent& key : each.keys) field->ProcessEvent(key);
            EXPECT_EQ(TextWithCaret(*field), each.after) << each.before;
            EXPECT_EQ(Clipboard::Get(), each.copied) << each.before;
        }
    }
}

TEST_F(Editing, OnlyFieldWithSeveralLinesTakesLineBreaks) {
    Clipboard::Set("1\n2\t3");
    for (VrInputField* field : {singleLine, multiLine}) {
        field->ActivateInputField();
        // Select "b", press Return, and paste.
        SetTextWithCaret(*field, "a[b|c");
        field->ProcessEvent(Character(U'\r'));
        field->ProcessEvent(Shortcut(KeyCode::V));
    }
    EXPECT_EQ(TextWithCaret(*singleLine), "a123|c");
    EXPECT_EQ(TextWithCaret(*multiLine), "a\n1\n2\t3|c");
}

TEST_F(Editing, UpAndDownMoveCaretWithinItsColumn) {
    // In the texts, "|" is the caret, and "[" the other end of the selection.
    const struct {
        const char* before;
        KeyEvent key;
        const char* after;
    } cases[] = {
        {"a|b\ncdef", {KeyCode::DownArrow}, "ab\nc|def"},
        {"ab\nc|def", {KeyCode::UpArrow}, "a|b\ncdef"},
        // The other line is shorter.
        {"abc|d\nef\ngh", {KeyCode::DownArrow}, "abcd\nef|\ngh"},
        {"ab\ncde|f", Shift(KeyCode::UpArrow), "ab|\ncde[f"},
        // There's no other line.
        {"ab\nc|d", {KeyCode::DownArrow}, "ab\nc|d"},
        {"ab|\ncdef", {KeyCode::UpArrow}, "ab|\ncdef"},
        // If text is selected, the key only clears the selection.
        {"a[b|c\nd", {KeyCode::DownArrow}, "ab|c\nd"},
        {"ab|\ncde[f", {KeyCode::UpArrow}, "ab|\ncdef"},
    };
    multiLine->ActivateInputField();
    for (const auto& each : cases) {
        SetTextWithCaret(*multiLine, each.before);
        multiLine->ProcessEvent(each.key);
        EXPECT_EQ(TextWithCaret(*multiLine), each.after) << each.before;
    }
}

}  // namespace Telvo::VR::IME
