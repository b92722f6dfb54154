#include "engine/input/WindowEvents.h"

#include <SDL2/SDL.h>

#include <set>

#include "engine/input/Input.h"
#include "engine/input/InputMethod.h"
#include "engine/render/Drawing.h"
#include "engine/scene/Application.h"
#include "engine/ui/Clipboard.h"

namespace engine {

namespace {

using ui::KeyCode;

/// SDL's key codes and the KeyCode for each. Letters and digits aren't listed, because they have the same
/// number in SDL and in KeyCode.
constexpr std::pair<SDL_Keycode, KeyCode> SpecialKeys[] = {{SDLK_KP_ENTER, KeyCode::KeypadEnter},
                                                           {SDLK_UP, KeyCode::UpArrow},
                                                           {SDLK_DOWN, KeyCode::DownArrow},
                                                           {SDLK_RIGHT, KeyCode::RightArrow},
                                                           {SDLK_LEFT, KeyCode::LeftArrow},
                                                           {SDLK_HOME, KeyCode::Home},
                                                           {SDLK_END, KeyCode::End},
                                                           {SDLK_F1, KeyCode::F1},
                                                           {SDLK_CAPSLOCK, KeyCode::CapsLock}};

struct PadButton {
    SDL_GameControllerButton button;
    const char* name;
};
constexpr PadButton PadButtons[] = {{SDL_CONTROLLER_BUTTON_LEFTSHOULDER, "GraspLeft"},
                                    {SDL_CONTROLLER_BUTTON_RIGHTSHOULDER, "GraspRight"},
                                    {SDL_CONTROLLER_BUTTON_BACK, "MenuLeft"},
                                    {SDL_CONTROLLER_BUTTON_START, "MenuRight"},
                                    {SDL_CONTROLLER_BUTTON_X, "SelectLeft"},
                                    {SDL_CONTROLLER_BUTTON_A, "SelectRight"},
                                    {SDL_CONTROLLER_BUTTON_LEFTSTICK, "ThumbstickPressedLeft"},
                                    {SDL_CONTROLLER_BUTTON_RIGHTSTICK, "ThumbstickPressedRight"}};

struct PadAxis {
    SDL_GameControllerAxis axis;
    const char* name;
    float sign;  // -1 for vertical axes, because SDL's point down
};
constexpr PadAxis PadAxes[] = {{SDL_CONTROLLER_AXIS_LEFTX, "ThumbstickXLeft", 1},
                               {SDL_CONTROLLER_AXIS_LEFTY, "ThumbstickYLeft", -1},
                               {SDL_CONTROLLER_AXIS_RIGHTX, "ThumbstickXRight", 1},
                               {SDL_CONTROLLER_AXIS_RIGHTY, "ThumbstickYRight", -1},
                               // The right stick also acts as the right touchpad, for aiming and turning.
                               {SDL_CONTROLLER_AXIS_RIGHTX, "TouchpadXRight", 1},
                               {SDL_CONTROLLER_AXIS_RIGHTY, "TouchpadYRight", -1},
                               {SDL_CONTROLLER_AXIS_TRIGGERLEFT, "SelectPressedValueLeft", 1},
                               {SDL_CONTROLLER_AXIS_TRIGGERRIGHT, "SelectPressedValueRight", 1}};

/// Returns the Latin letter that this key has on a US keyboard, if the current layout lacks that letter.
/// Returns 0 otherwise. Walking and shortcuts need Latin letters, which Cyrillic, Greek, Arabic and Hebrew
/// layouts don't have.
int LetterMissingInLayout(const SDL_Keysym& key) {
    const int letter = 'a' + key.scancode - SDL_SCANCODE_A;
    const bool isLetterKey = letter >= 'a' && letter <= 'z';
    if (!isLetterKey) return 0;
    const bool isInLayout = SDL_GetScancodeFromKey(letter) != SDL_SCANCODE_UNKNOWN;
    return isInLayout ? 0 : letter;
}

/// Returns the KeyCode of a key, or KeyCode::None if it has none.
KeyCode CodeOf(const SDL_Keysym& key) {
    for (const auto& [from, to] : SpecialKeys) {
        if (from == key.sym) return to;
    }
    if (const int letter = LetterMissingInLayout(key)) return static_cast<KeyCode>(letter);

    // For ASCII characters, SDL and KeyCode use the same numbers.
    const bool isAscii = key.sym > 0 && key.sym < 128;
    return isAscii ? static_cast<KeyCode>(key.sym) : KeyCode::None;
}

/// Converts SDL's bits for modifier keys to those of KeyModifiers.
uint32_t Modifiers(uint16_t state) {
    uint32_t modifiers = ui::NoModifier;
    if (state & KMOD_SHIFT) modifiers |= ui::ShiftKey;
    if (state & KMOD_CTRL) modifiers |= ui::ControlKey;
    if (state & KMOD_ALT) modifiers |= ui::AltKey;
    if (state & KMOD_GUI) modifiers |= ui::CommandKey;
    if (state & KMOD_NUM) modifiers |= ui::NumericKey;
    if (state & KMOD_CAPS) modifiers |= ui::CapsLockOn;
    return modifiers;
}

/// Converts window coordinates, with the origin at the upper left, to pixels of the screen, with the origin
/// at the lower left.
Vector2 ToScreen(float x, float y) {
    const Vector2 screen = render::ScreenSize();
    // Without a window, SDL leaves these values unchanged.
    int width = static_cast<int>(screen.x), height = static_cast<int>(screen.y);
    SDL_GetWindowSize(render::Window(), &width, &height);
    return {x * screen.x / static_cast<float>(width), screen.y - y * screen.y / static_cast<float>(height)};
}

/// Converts SDL's number of a mouse button to that of ui::InputSource. All additional buttons count as the
/// middle one.
int MouseButton(uint8_t button) {
    if (button == SDL_BUTTON_LEFT) return 0;
    if (button == SDL_BUTTON_RIGHT) return 1;
    return 2;
}

/// Opens all game pads, so that SDL reports their events. Reports each as a pair of hand controllers, because
/// a pad acts as both.
void OpenPads(Input& input) {
    std::vector<std::string> names;
    for (int i = 0; i < SDL_NumJoysticks(); ++i) {
        if (!SDL_IsGameController(i)) continue;
        SDL_GameControllerOpen(i);
        const char* model = SDL_GameControllerNameForIndex(i);
        const std::string name = model ? model : "Controller";
        names.insert(names.end(), {name + " Left", name + " Right"});
    }
    input.SetControllers(std::move(names));
}

void HandleFingerEvent(const SDL_TouchFingerEvent& finger, ui::TouchPhase phase, Input& input) {
    // SDL's positions are shares of the window's size, counted from the upper left.
    const Vector2 screen = render::ScreenSize();
    const Vector2 position{finger.x * screen.x, (1 - finger.y) * screen.y};
    input.Touch(static_cast<int>(finger.fingerId), phase, position);
}

void HandleWindowEvent(const SDL_WindowEvent& event, Application& application, Input& input) {
    if (event.event == SDL_WINDOWEVENT_FOCUS_GAINED) application.SetFocus(true);
    if (event.event == SDL_WINDOWEVENT_FOCUS_LOST) {
        application.SetFocus(false);
        // Release all buttons now, because another window may get the event when the user releases them.
        for (const int button : {0, 1, 2}) {
            if (input.ButtonHeld(button)) input.ReleaseButton(button);
        }
    }
    if (event.event == SDL_WINDOWEVENT_MINIMIZED) application.SetPaused(true);
    if (event.event == SDL_WINDOWEVENT_RESTORED) application.SetPaused(false);
}

/// Returns whether text in the next event must be ignored. On a keyboard layout without Latin letters, SDL
/// reports a shortcut such as Ctrl+C also as text: the layout's own letter. On other layouts, text after a
/// shortcut may come from an input method, and is kept.
bool MustIgnoreTextAfter(const SDL_Event& event) {
    if (event.type != SDL_KEYDOWN) return false;
    const bool hasLatinLetters = !LetterMissingInLayout(event.key.keysym);
    if (hasLatinLetters) return false;

    // With Alt as well, the keys type a special character on some layouts.
    const uint32_t modifiers = Modifiers(event.key.keysym.mod);
    return (modifiers & ui::ShortcutKey) && !(modifiers & ui::AltKey);
}

/// Reports a button of a game pad. The pad acts as the two hand controllers of a headset, so this presses or
/// releases one of their buttons.
void HandlePadButton(const SDL_ControllerButtonEvent& event, Input& input) {
    for (const PadButton& mapping : PadButtons) {
        if (mapping.button == event.button)
            input.SetNamedButton(mapping.name, event.type == SDL_CONTROLLERBUTTONDOWN);
    }
}

/// Reports an axis of a game pad as the axes of the hand controllers for which it stands.
void HandlePadAxis(const SDL_ControllerAxisEvent& event, Input& input) {
    constexpr float Largest = 32767;
    // The right stick, for example, is both the right thumbstick and the right touchpad.
    for (const PadAxis& mapping : PadAxes) {
        if (mapping.axis == event.axis)
            input.SetAxis(mapping.name, static_cast<float>(event.value) / Largest * mapping.sign);
    }
}

void HandleEvent(const SDL_Event& event, Application& application, Input& input) {
    // Some shortcuts are followed by text that the user hasn't typed.
    static bool mustIgnoreNextText = false;
    const bool mustIgnoreText = mustIgnoreNextText;
    mustIgnoreNextText = MustIgnoreTextAfter(event);

    switch (event.type) {
        case SDL_QUIT:
            application.Quit();
            break;
        case SDL_WINDOWEVENT:
            HandleWindowEvent(event.window, application, input);
            break;
        case SDL_KEYDOWN:
        case SDL_KEYUP:
            input.SetKey(CodeOf(event.key.keysym), event.type == SDL_KEYDOWN,
                         Modifiers(event.key.keysym.mod));
            break;
        case SDL_TEXTINPUT:
            if (!mustIgnoreText) input.Type(event.text.text);
            break;
        case SDL_MOUSEMOTION:
            // Ignore mouse events that SDL creates for touches. The touches themselves are read below.
            if (event.motion.which != SDL_TOUCH_MOUSEID)
                input.MoveMouse(
                    ToScreen(static_cast<float>(event.motion.x), static_cast<float>(event.motion.y)));
            break;
        case SDL_MOUSEBUTTONDOWN:
            if (event.button.which != SDL_TOUCH_MOUSEID) input.PressButton(MouseButton(event.button.button));
            break;
        case SDL_MOUSEBUTTONUP:
            if (event.button.which != SDL_TOUCH_MOUSEID)
                input.ReleaseButton(MouseButton(event.button.button));
            break;
        case SDL_MOUSEWHEEL:
            input.Wheel({event.wheel.preciseX, event.wheel.preciseY});
            break;
        case SDL_FINGERDOWN:
            HandleFingerEvent(event.tfinger, ui::TouchPhase::Began, input);
            break;
        case SDL_FINGERMOTION:
            HandleFingerEvent(event.tfinger, ui::TouchPhase::Moved, input);
            break;
        case SDL_FINGERUP:
            HandleFingerEvent(event.tfinger, ui::TouchPhase::Ended, input);
            break;
        case SDL_CONTROLLERDEVICEADDED:
        case SDL_CONTROLLERDEVICEREMOVED:
            OpenPads(input);
            break;
        case SDL_CONTROLLERBUTTONDOWN:
        case SDL_CONTROLLERBUTTONUP:
            HandlePadButton(event.cbutton, input);
            break;
        case SDL_CONTROLLERAXISMOTION:
            HandlePadAxis(event.caxis, input);
            break;
        default:
            break;
    }
}

/// Decides which events can be reported to Input in the same frame. In each frame, Input has only one
/// position for the mouse, and one for each finger. So a movement that follows a press or a release has to
/// wait for the next frame.
///
/// A release also has to wait until the frame after its press. The release may close a window, and code that
/// handles the press must still find that window open.
class FrameEvents {
public:
    /// Returns false if the event has to wait for the next frame, together with all events after it.
    bool Accepts(const SDL_Event& event) {
        switch (event.type) {
            case SDL_MOUSEMOTION:
                // The position of this frame must stay that of the click.
                return !m_hasClick;
            case SDL_WINDOWEVENT:
                // If the window loses the focus, the button is released, and that mustn't happen in the frame
                // of the press.
                return !m_hasClick;
            case SDL_KEYDOWN:
            case SDL_TEXTINPUT:
                m_hasTyping = true;
                return true;
            case SDL_MOUSEBUTTONDOWN:
                // If text was typed in this frame, a click has to wait for the next frame: it may select
                // another text field, which would get that text.
                if (m_hasTyping) return false;
                return AcceptsClick(event.button.button);
            case SDL_MOUSEBUTTONUP:
                return AcceptsClick(event.button.button);
            case SDL_FINGERMOTION:
                // The position of this frame must stay that of the touch.
                return !m_fingers.contains(event.tfinger.fingerId);
            case SDL_FINGERDOWN:
                // As for the mouse, the touch may select another text field.
                if (m_hasTyping) return false;
                return AcceptsTouch(event.tfinger.fingerId);
            case SDL_FINGERUP:
                return AcceptsTouch(event.tfinger.fingerId);
            default:
                return true;
        }
    }

private:
    /// Accepts one press or release of each mouse button.
    bool AcceptsClick(uint8_t button) {
        m_hasClick = true;
        return m_buttons.insert(button).second;
    }
    /// Accepts one press or release of each finger.
    bool AcceptsTouch(SDL_FingerID finger) { return m_fingers.insert(finger).second; }

    /// Whether a mouse button was pressed or released in this frame.
    bool m_hasClick = false;
    /// Whether a key was pressed or text was typed in this frame.
    bool m_hasTyping = false;
    /// The mouse buttons and fingers that were pressed or released in this frame.
    std::set<uint8_t> m_buttons;
    std::set<SDL_FingerID> m_fingers;
};

std::string ClipboardText() {
    char* text = SDL_GetClipboardText();
    const std::string copy = text ? text : "";
    SDL_free(text);
    return copy;
}

/// Sets up the clipboard and the game pads. Returns false if game pads aren't available.
bool InitDevices() {
    ui::Clipboard::SetSystem(ClipboardText,
                             [](const std::string& text) { SDL_SetClipboardText(text.c_str()); });
    return SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER) == 0;
}

}  // namespace

void ReadQueuedEvents(Application& application, Input& input) {
    // An event that has to wait for the next frame stays in `event` until the next call.
    static SDL_Event event;
    static bool isWaiting = false;

    // Some events can't be reported in the same frame, such as the press and the release of a button.
    FrameEvents events;
    while (isWaiting || SDL_PollEvent(&event)) {
        isWaiting = !events.Accepts(event);
        if (isWaiting) return;
        HandleEvent(event, application, input);
    }
}

void ReadWindowEvents(Application& application, Input& input) {
    if (!render::Window()) return;
    [[maybe_unused]] static const bool hasPads = InitDevices();  // runs only once
    UpdateInputMethod();
    ReadQueuedEvents(application, input);
}

}  // namespace engine
