#pragma once

#include <boost/describe/enum.hpp>
#include <cstdint>

namespace engine::ui {

/// Key codes. Letters and digits have the code of their character, in lower case.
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

/// The modifier key for shortcuts such as copy and paste.
#ifdef __APPLE__
inline constexpr KeyModifiers ShortcutKey = CommandKey;
#else
inline constexpr KeyModifiers ShortcutKey = ControlKey;
#endif

/// A pressed key, or a character that was entered without a key, for example by an input method.
struct KeyEvent {
    KeyCode code = KeyCode::None;
    /// The character that the key types; 0 if it types none.
    char32_t character = 0;
    uint32_t modifiers = NoModifier;
};

}  // namespace engine::ui
