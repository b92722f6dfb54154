// The functions of ChromiumPage that send pointers, keys and text to the browser.

#include <algorithm>
#include <cctype>

#include "engine/base/Text.h"
#include "engine/media/web/ChromiumPage.h"
#include "engine/ui/Clipboard.h"

namespace engine {

namespace {

/// Distance in pixels by which one step of the mouse wheel scrolls.
constexpr double WheelStep = 100;

/// A key that doesn't type a visible character. `name` and `number` are what pages get as the key's name and
/// key code. `text`: what the key types, or null.
struct Key {
    ui::KeyCode code;
    const char* name;
    int number;
    const char* text = nullptr;
};
constexpr Key Keys[] = {
    {ui::KeyCode::Backspace, "Backspace", 8},  {ui::KeyCode::Tab, "Tab", 9},
    {ui::KeyCode::Return, "Enter", 13, "\r"},  {ui::KeyCode::KeypadEnter, "Enter", 13, "\r"},
    {ui::KeyCode::Escape, "Escape", 27},       {ui::KeyCode::End, "End", 35},
    {ui::KeyCode::Home, "Home", 36},           {ui::KeyCode::LeftArrow, "ArrowLeft", 37},
    {ui::KeyCode::UpArrow, "ArrowUp", 38},     {ui::KeyCode::RightArrow, "ArrowRight", 39},
    {ui::KeyCode::DownArrow, "ArrowDown", 40}, {ui::KeyCode::Delete, "Delete", 46}};

/// Converts the modifier keys that are held down from the client's flags to the browser's.
int Modifiers(uint32_t held) {
    constexpr int Alt = 1, Control = 2, Command = 4, Shift = 8;
    return (held & ui::AltKey ? Alt : 0) | (held & ui::ControlKey ? Control : 0) |
           (held & ui::CommandKey ? Command : 0) | (held & ui::ShiftKey ? Shift : 0);
}

}  // namespace

void ChromiumPage::SendPointer(const PagePointer& pointer) {
    if (pointer.touches)
        SendTouch(pointer);
    else
        SendMouse(pointer);
}

void ChromiumPage::SendTouch(const PagePointer& pointer) {
    // In the order of PagePointer::Kind, without Wheel, which fingers don't have
    constexpr const char* Types[] = {"touchMove", "touchStart", "touchEnd"};
    const JsonData point =
        Fields({{"x", static_cast<double>(pointer.place.x)}, {"y", static_cast<double>(pointer.place.y)}});
    // "touchPoints" are the fingers that still touch the page, so there are none when the finger is lifted.
    const bool isUp = pointer.kind == PagePointer::Kind::Up;
    JsonData touchPoints = isUp ? JsonData::Array() : List({point});
    Call("Input.dispatchTouchEvent",
         Fields({{"type", Types[static_cast<int>(pointer.kind)]}, {"touchPoints", std::move(touchPoints)}}));
}

void ChromiumPage::SendMouse(const PagePointer& pointer) {
    // `Types` are in the order of PagePointer::Kind. `Buttons` begin with the name for NoButton, which is -1.
    constexpr const char* Types[] = {"mouseMoved", "mousePressed", "mouseReleased", "mouseWheel"};
    constexpr const char* Buttons[] = {"none", "left", "right", "middle"};
    JsonData event = Fields({{"type", Types[static_cast<int>(pointer.kind)]},
                             {"x", static_cast<double>(pointer.place.x)},
                             {"y", static_cast<double>(pointer.place.y)},
                             {"button", Buttons[pointer.button + 1]},
                             {"clickCount", pointer.clicks}});

    // "buttons" has a bit for each button that is still pressed after the event.
    const bool isPressed = pointer.button >= 0 && pointer.kind != PagePointer::Kind::Up;
    if (isPressed) event["buttons"] = 1 << pointer.button;
    if (pointer.kind == PagePointer::Kind::Wheel) {
        // In the browser, a positive "deltaY" scrolls down.
        event["deltaX"] = static_cast<double>(pointer.wheel.x) * WheelStep;
        event["deltaY"] = static_cast<double>(-pointer.wheel.y) * WheelStep;
    }
    Call("Input.dispatchMouseEvent", std::move(event));
}

/// Sends a key press that types no visible character, such as Enter or an arrow key. Ignores keys that aren't
/// in `Keys`.
void ChromiumPage::SendKey(const ui::KeyEvent& key) {
    const bool isShortcut = (key.modifiers & ui::ShortcutKey) != 0;
    if (isShortcut) {
        SendShortcut(key);
        return;
    }

    const auto known = std::find_if(std::begin(Keys), std::end(Keys),
                                    [&](const Key& other) { return other.code == key.code; });
    if (known == std::end(Keys)) return;
    // Only Enter types something, a line break. The browser expects "rawKeyDown" for all other keys.
    JsonData event = Fields({{"type", known->text ? "keyDown" : "rawKeyDown"},
                             {"key", known->name},
                             {"code", known->name},
                             {"windowsVirtualKeyCode", known->number},
                             {"modifiers", Modifiers(key.modifiers)}});
    if (known->text) event["text"] = known->text;
    PressAndRelease(std::move(event));
}

/// Handles Ctrl+V, C, X and A. Ignores all other shortcuts.
void ChromiumPage::SendShortcut(const ui::KeyEvent& key) {
    constexpr int KeyNumberOfA = 'A';
    // Copy and paste with the user's clipboard, since the browser has a separate one.
    switch (key.code) {
        case ui::KeyCode::V:
            SendText(ui::Clipboard::Get());
            break;
        case ui::KeyCode::C:
            CopySelection(/*deletesText=*/false);
            break;
        case ui::KeyCode::X:
            CopySelection(/*deletesText=*/true);
            break;
        case ui::KeyCode::A:
            Call("Input.dispatchKeyEvent", Fields({{"type", "rawKeyDown"},
                                                   {"key", "a"},
                                                   {"windowsVirtualKeyCode", KeyNumberOfA},
                                                   {"modifiers", Modifiers(key.modifiers)},
                                                   {"commands", List({"selectAll"})}}));
            break;
        default:
            break;
    }
}

/// Copies the selected text to the clipboard. If `deletesText` is true, deletes it from the page afterwards.
void ChromiumPage::CopySelection(bool deletesText) {
    const auto onSelection = [this, deletesText](const JsonData* result) {
        const std::string text = result ? result->At("result").GetValue("value", std::string()) : "";
        if (text.empty()) return;
        ui::Clipboard::Set(text);
        if (deletesText) SendKey({ui::KeyCode::Delete});
    };
    Call("Runtime.evaluate", Fields({{"expression", "String(getSelection())"}}), onSelection);
}

/// Sends `event`, which is the press of a key, and then the same event for the key's release.
void ChromiumPage::PressAndRelease(JsonData event) {
    Call("Input.dispatchKeyEvent", event);
    // Only the press types text.
    event.Remove("text");
    event["type"] = "keyUp";
    Call("Input.dispatchKeyEvent", std::move(event));
}

/// Types text. A single ASCII character is sent as a key, since pages may listen to keys.
void ChromiumPage::SendText(const std::string& text) {
    const bool isPrintableAscii = text.size() == 1 && text[0] >= ' ';
    if (isPrintableAscii)
        SendCharacter(text);
    else if (!text.empty())
        Call("Input.insertText", Fields({{"text", text}}));
}

/// Sends a single character as the press of a key.
void ChromiumPage::SendCharacter(const std::string& text) {
    // The key number of a letter, digit or space is its character code. For other characters, this would be
    // the number of another key, so send 0.
    const char character = text[0];
    const bool hasKeyNumber = character == ' ' || std::isalnum(static_cast<unsigned char>(character));
    const int keyNumber = hasKeyNumber ? ToUpper(text)[0] : 0;
    PressAndRelease(
        Fields({{"type", "keyDown"}, {"key", text}, {"text", text}, {"windowsVirtualKeyCode", keyNumber}}));
}

}  // namespace engine
