#include "engine/input/Desktop.h"

#include <SDL2/SDL.h>

#include <set>

#include "engine/input/Input.h"
#include "engine/input/InputMethod.h"
#include "engine/render/Drawing.h"
#include "engine/scene/Application.h"
#include "engine/ui/CopyBuffer.h"

namespace engine {

namespace {

using ui::KeyCode;

/// Keys whose numbers differ from SDL's; letters and digits are the same.
constexpr std::pair<SDL_Keycode, KeyCode> OtherKeys[] = {{SDLK_KP_ENTER, KeyCode::KeypadEnter},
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
    float factor;  // SDL counts down as positive
};
constexpr PadAxis PadAxes[] = {{SDL_CONTROLLER_AXIS_LEFTX, "ThumbstickXLeft", 1},
                               {SDL_CONTROLLER_AXIS_LEFTY, "ThumbstickYLeft", -1},
                               {SDL_CONTROLLER_AXIS_RIGHTX, "ThumbstickXRight", 1},
                               {SDL_CONTROLLER_AXIS_RIGHTY, "ThumbstickYRight", -1},
                               // It aims and turns, as a touchpad does.
                               {SDL_CONTROLLER_AXIS_RIGHTX, "TouchpadXRight", 1},
                               {SDL_CONTROLLER_AXIS_RIGHTY, "TouchpadYRight", -1},
                               {SDL_CONTROLLER_AXIS_TRIGGERLEFT, "SelectPressedValueLeft", 1},
                               {SDL_CONTROLLER_AXIS_TRIGGERRIGHT, "SelectPressedValueRight", 1}};

/// Cyrillic, Greek, Arabic or Hebrew layouts lack the letters that walk and copy. There these are where
/// others have them. 0 for any other key.
int LackedLetter(const SDL_Keysym& key) {
    const int letter = 'a' + key.scancode - SDL_SCANCODE_A;
    return letter >= 'a' && letter <= 'z' && !SDL_GetScancodeFromKey(letter) ? letter : 0;
}

KeyCode CodeOf(const SDL_Keysym& key) {
    for (const auto& [from, to] : OtherKeys) {
        if (from == key.sym) return to;
    }
    if (const int letter = LackedLetter(key)) return static_cast<KeyCode>(letter);
    return key.sym > 0 && key.sym < 128 ? static_cast<KeyCode>(key.sym) : KeyCode::None;
}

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

/// From the window's points, counted from the upper left, to the screen's pixels from the lower left.
Vector2 ToScreen(float x, float y) {
    const Vector2 screen = render::ScreenSize();
    int width = static_cast<int>(screen.x), height = static_cast<int>(screen.y);
    SDL_GetWindowSize(render::Window(), &width, &height);
    return {x * screen.x / static_cast<float>(width), screen.y - y * screen.y / static_cast<float>(height)};
}

int MouseButton(uint8_t button) { return button == SDL_BUTTON_LEFT ? 0 : button == SDL_BUTTON_RIGHT ? 1 : 2; }

void OpenPads(Input& input) {
    std::vector<std::string> names;
    for (int i = 0; i < SDL_NumJoysticks(); ++i) {
        if (!SDL_IsGameController(i)) continue;
        SDL_GameControllerOpen(i);
        const char* known = SDL_GameControllerNameForIndex(i);
        const std::string name = known ? known : "Controller";
        names.insert(names.end(), {name + " Left", name + " Right"});
    }
    input.SetControllers(std::move(names));
}

void ReadFinger(const SDL_TouchFingerEvent& finger, ui::TouchPhase phase, Input& input) {
    const Vector2 screen = render::ScreenSize();
    input.Touch(static_cast<int>(finger.fingerId), phase, {finger.x * screen.x, (1 - finger.y) * screen.y});
}

void ReadWindow(const SDL_WindowEvent& event, Application& application, Input& input) {
    if (event.event == SDL_WINDOWEVENT_FOCUS_GAINED) application.SetFocus(true);
    if (event.event == SDL_WINDOWEVENT_FOCUS_LOST) {
        application.SetFocus(false);
        // When they are let go, another window may be the one that hears it.
        for (const int button : {0, 1, 2}) {
            if (input.ButtonHeld(button)) input.Release(button);
        }
    }
    if (event.event == SDL_WINDOWEVENT_MINIMIZED) application.SetPaused(true);
    if (event.event == SDL_WINDOWEVENT_RESTORED) application.SetPaused(false);
}

/// A layout without Latin letters types its own one with a shortcut, too. That comes right behind the key,
/// where with other layouts an input method's text may.
bool IsShortcut(const SDL_Event& event) {
    return event.type == SDL_KEYDOWN && LackedLetter(event.key.keysym) &&
           (Modifiers(event.key.keysym.mod) & (ui::ShortcutKey | ui::AltKey)) == ui::ShortcutKey;
}

void Read(const SDL_Event& event, Application& application, Input& input) {
    static bool shortcut = false;
    const bool afterShortcut = std::exchange(shortcut, IsShortcut(event));
    switch (event.type) {
        case SDL_QUIT:
            application.Quit();
            break;
        case SDL_WINDOWEVENT:
            ReadWindow(event.window, application, input);
            break;
        case SDL_KEYDOWN:
        case SDL_KEYUP:
            input.SetKey(CodeOf(event.key.keysym), event.type == SDL_KEYDOWN,
                         Modifiers(event.key.keysym.mod));
            break;
        case SDL_TEXTINPUT:
            if (!afterShortcut) input.Type(event.text.text);
            break;
        case SDL_MOUSEMOTION:
            // Fingers come as touches already.
            if (event.motion.which != SDL_TOUCH_MOUSEID)
                input.MoveMouse(
                    ToScreen(static_cast<float>(event.motion.x), static_cast<float>(event.motion.y)));
            break;
        case SDL_MOUSEBUTTONDOWN:
            if (event.button.which != SDL_TOUCH_MOUSEID) input.Press(MouseButton(event.button.button));
            break;
        case SDL_MOUSEBUTTONUP:
            if (event.button.which != SDL_TOUCH_MOUSEID) input.Release(MouseButton(event.button.button));
            break;
        case SDL_MOUSEWHEEL:
            input.Wheel({event.wheel.preciseX, event.wheel.preciseY});
            break;
        case SDL_FINGERDOWN:
            ReadFinger(event.tfinger, ui::TouchPhase::Began, input);
            break;
        case SDL_FINGERMOTION:
            ReadFinger(event.tfinger, ui::TouchPhase::Moved, input);
            break;
        case SDL_FINGERUP:
            ReadFinger(event.tfinger, ui::TouchPhase::Ended, input);
            break;
        case SDL_CONTROLLERDEVICEADDED:
        case SDL_CONTROLLERDEVICEREMOVED:
            OpenPads(input);
            break;
        case SDL_CONTROLLERBUTTONDOWN:
        case SDL_CONTROLLERBUTTONUP:
            for (const PadButton& pad : PadButtons) {
                if (pad.button == event.cbutton.button)
                    input.SetNamed(pad.name, event.type == SDL_CONTROLLERBUTTONDOWN);
            }
            break;
        case SDL_CONTROLLERAXISMOTION:
            for (const PadAxis& pad : PadAxes) {
                if (pad.axis == event.caxis.axis)
                    input.SetAxis(pad.name, static_cast<float>(event.caxis.value) / 32767 * pad.factor);
            }
            break;
        default:
            break;
    }
}

/// What a frame has heard of buttons and fingers. It knows one place of the mouse and of each finger, so what
/// follows a press or a release elsewhere needs a frame of its own, however much happens in a slow one. So does
/// a release: whoever looks at its press still finds the window that it closes.
class Told {
public:
    /// False for what has to wait for the next frame, and all after it.
    bool Takes(const SDL_Event& event) {
        switch (event.type) {
            case SDL_MOUSEMOTION:
            // It may end the press.
            case SDL_WINDOWEVENT:
                return !m_button;
            case SDL_KEYDOWN:
            case SDL_TEXTINPUT:
                return m_typed = true;
            case SDL_MOUSEBUTTONDOWN:
                // What was typed belongs to the field that a click may leave.
                if (m_typed) return false;
                [[fallthrough]];
            case SDL_MOUSEBUTTONUP:
                m_button = true;
                return m_buttons.insert(event.button.button).second;
            case SDL_FINGERMOTION:
                return !m_fingers.contains(event.tfinger.fingerId);
            case SDL_FINGERDOWN:
                if (m_typed) return false;
                [[fallthrough]];
            case SDL_FINGERUP:
                return m_fingers.insert(event.tfinger.fingerId).second;
            default:
                return true;
        }
    }

private:
    bool m_button = false, m_typed = false;
    std::set<uint8_t> m_buttons;
    std::set<SDL_FingerID> m_fingers;
};

std::string Pasted() {
    char* text = SDL_GetClipboardText();
    const std::string copy = text ? text : "";
    SDL_free(text);
    return copy;
}

/// False without game pads.
bool PrepareWindow() {
    ui::CopyBuffer::SetSystem(Pasted, [](const std::string& text) { SDL_SetClipboardText(text.c_str()); });
    return SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER) == 0;
}

}  // namespace

void ReadEvents(Application& application, Input& input) {
    static SDL_Event event;
    static bool waits = false;
    Told told;
    while (std::exchange(waits, false) || SDL_PollEvent(&event)) {
        if (!told.Takes(event)) {
            waits = true;
            return;
        }
        Read(event, application, input);
    }
}

void ReadDesktop(Application& application, Input& input) {
    if (!render::Window()) return;
    static const bool padsToo = PrepareWindow();
    (void)padsToo;
    ServeInputMethod();
    ReadEvents(application, input);
}

}  // namespace engine
