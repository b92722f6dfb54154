#include "engine/input/InputMethod.h"

#include <SDL2/SDL.h>

#include <algorithm>

#include "engine/render/Drawing.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/events/EventSystem.h"

namespace engine {

namespace {

/// Returns the selected object's rectangle in window coordinates. It's empty if the object isn't on a canvas,
/// or if that canvas is an object in the world.
SDL_Rect SelectionRectangle() {
    const RectangleTransform* rectangle = RectangleTransform::Of(*ui::EventSystem::Current()->Selected());
    const ui::Canvas* canvas = rectangle ? rectangle->FindCanvas() : nullptr;
    if (!canvas || canvas->Mode() == ui::CanvasMode::World) return {};

    const Vector2 screen = render::ScreenSize();
    int width = 0, height = 0;
    SDL_GetWindowSize(render::Window(), &width, &height);
    const auto toWindow = [&](Vector3 corner) -> SDL_Point {
        const Vector2 pixel = ui::WorldToScreen(canvas->EventCamera(), corner);
        // Pixels of the screen are counted from the bottom, window coordinates from the top.
        return {static_cast<int>(pixel.x * static_cast<float>(width) / screen.x),
                static_cast<int>((screen.y - pixel.y) * static_cast<float>(height) / screen.y)};
    };

    // The corners are in clockwise order, beginning at the lower left.
    Vector3 corners[4];
    rectangle->WorldCorners(corners);
    const SDL_Point upperLeft = toWindow(corners[1]), lowerRight = toWindow(corners[3]);
    return {
        .x = upperLeft.x, .y = upperLeft.y, .w = lowerRight.x - upperLeft.x, .h = lowerRight.y - upperLeft.y};
}

/// Returns whether a key is held. Modifiers don't count: a user may hold Ctrl while clicking a field, in
/// order to paste into it.
bool IsKeyHeld() {
    const uint8_t* keys = SDL_GetKeyboardState(nullptr);
    // The modifiers come after the keys for typing. SDL_SCANCODE_LCTRL is the first of them.
    return std::any_of(keys, keys + SDL_SCANCODE_LCTRL, [](uint8_t isHeld) { return isHeld; });
}

/// Turns text input on at each left click, since the click may select a text field. Waiting until the field
/// is selected could be too late: in a slow frame, the user may have begun to type. Does nothing while a key
/// is held, because the user is then walking, not typing.
int StartTextInputOnClick(void*, SDL_Event* event) {
    const bool isLeftClick = event->type == SDL_MOUSEBUTTONDOWN && event->button.button == SDL_BUTTON_LEFT;
    if (isLeftClick && !IsKeyHeld()) SDL_StartTextInput();
    return 0;  // SDL ignores the result
}

/// Prepares SDL's text input. Always returns true, so that a static variable can call this once.
bool InitTextInput() {
    // Let the input method itself show the text that is being composed, because text fields don't.
    SDL_SetHint(SDL_HINT_IME_INTERNAL_EDITING, "1");
    // Turn text input on at each click, because the click may select a text field. Don't do that if there is
    // an on-screen keyboard: each click would open it.
    if (!SDL_HasScreenKeyboardSupport()) SDL_AddEventWatch(StartTextInputOnClick, nullptr);
    return true;
}

}  // namespace

void UpdateInputMethod() {
    [[maybe_unused]] static const bool isPrepared = InitTextInput();  // runs only once

    if (ui::EventSystem::IsTyping()) {
        // Tell the input method where to show its suggestions, but only when that has changed.
        static SDL_Rect lastRectangle;
        const SDL_Rect rectangle = SelectionRectangle();
        if (!SDL_RectEquals(&rectangle, &lastRectangle)) SDL_SetTextInputRect(&rectangle);
        lastRectangle = rectangle;

        if (SDL_IsTextInputActive()) return;
        // Release all held keys first, because the input method wouldn't report their release.
        if (IsKeyHeld()) SDL_ResetKeyboard();
        SDL_StartTextInput();
    } else if (SDL_IsTextInputActive()) {
        // SDL_StopTextInput() would discard typed text that is still in the queue, so wait until it's read.
        const bool hasUnreadText = SDL_HasEvent(SDL_TEXTINPUT);
        if (!hasUnreadText) SDL_StopTextInput();
    }
}

}  // namespace engine
