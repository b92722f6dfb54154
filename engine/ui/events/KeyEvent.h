#pragma once

#include <boost/describe/enum.hpp>
#include <cstdint>

namespace engine::ui {

/// Keys with a letter or digit have that character's number, in lower case.
enum class KeyCode : int {
    None = 0,
    Backspace = 8,
    Tab = 9,
    Return = 13,
    Escape = 27,
    Space = 32,
    A = 97,
    C = 99,
    V = 118,
    X = 120,
    Delete = 127,
    KeypadEnter = 271,
    UpArrow = 273,
    DownArrow = 274,
    RightArrow = 275,
    LeftArrow = 276,
    Home = 278,
    End = 279,
    F1 = 282,
    CapsLock = 301,
};
BOOST_DESCRIBE_ENUM(KeyCode, Backspace, Tab, Return, Escape, Space, Delete, KeypadEnter, UpArrow, DownArrow,
                    RightArrow, LeftArrow, Home, End, F1, CapsLock)

/// Bits of KeyEvent::modifiers.
enum KeyModifiers : uint32_t {
    NoModifier = 0,
    ShiftKey = 1,
    ControlKey = 2,
    AltKey = 4,
    CommandKey = 8,
    NumericKey = 16,
    CapsLockOn = 32,
};

/// What copies and pastes together with a letter.
#ifdef __APPLE__
inline constexpr KeyModifiers ShortcutKey = CommandKey;
#else
inline constexpr KeyModifiers ShortcutKey = ControlKey;
#endif

/// A key that went down, or a character that came without one, as from an input method.
struct KeyEvent {
    KeyCode code = KeyCode::None;
    /// 0 when it types nothing.
    char32_t character = 0;
    uint32_t modifiers = NoModifier;
};

}  // namespace engine::ui
