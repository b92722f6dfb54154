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
    const RectangleTransform* place = RectangleTransform::Of(*ui::EventSystem::Current()->Selected());
    const ui::Canvas* canvas = place ? place->FindCanvas() : nullptr;
    if (!canvas || canvas->Mode() == ui::CanvasMode::World) return {};
    Vector3 corners[4];
    place->WorldCorners(corners);
    const Vector2 screen = render::ScreenSize();
    int width = 0, height = 0;
    SDL_GetWindowSize(render::Window(), &width, &height);
    const auto point = [&](Vector3 corner) -> SDL_Point {
        const Vector2 seen = ui::WorldToScreen(canvas->EventCamera(), corner);
        return {static_cast<int>(seen.x * static_cast<float>(width) / screen.x),
                static_cast<int>((screen.y - seen.y) * static_cast<float>(height) / screen.y)};
    };
    const SDL_Point from = point(corners[1]), to = point(corners[3]);
    return {from.x, from.y, to.x - from.x, to.y - from.y};
}

/// Returns whether a key is held. Modifiers don't count: a user may hold Ctrl while clicking a field, in
/// order to paste into it.
bool IsKeyHeld() {
    const uint8_t* held = SDL_GetKeyboardState(nullptr);
    return std::any_of(held, held + SDL_SCANCODE_LCTRL, [](uint8_t key) { return key; });
}

/// Turns text input on at each left click, since the click may select a text field. Waiting until the field
/// is selected could be too late: in a slow frame, the user may have begun to type. Does nothing while a key
/// is held, because the user is then walking, not typing.
int StartTextInputOnClick(void*, SDL_Event* event) {
    const bool presses = event->type == SDL_MOUSEBUTTONDOWN && event->button.button == SDL_BUTTON_LEFT;
    if (presses && !IsKeyHeld()) SDL_StartTextInput();
    return 0;
}

bool InitTextInput() {
    // Let the input method itself show the text that is being composed, because text fields don't.
    SDL_SetHint(SDL_HINT_IME_INTERNAL_EDITING, "1");
    // With an on-screen keyboard, don't turn text input on at each click: that would open the keyboard.
    if (!SDL_HasScreenKeyboardSupport()) SDL_AddEventWatch(StartTextInputOnClick, nullptr);
    return true;
}

}  // namespace

void UpdateInputMethod() {
    static const bool prepared = InitTextInput();
    (void)prepared;
    if (ui::EventSystem::IsTyping()) {
        static SDL_Rect shown;
        const SDL_Rect place = SelectionRectangle();
        if (!SDL_RectEquals(&place, &shown)) SDL_SetTextInputRect(&place);
        shown = place;
        if (SDL_IsTextInputActive()) return;
        // Release all held keys first, because the input method wouldn't report their release.
        if (IsKeyHeld()) SDL_ResetKeyboard();
        SDL_StartTextInput();
    } else if (SDL_IsTextInputActive() && !SDL_HasEvent(SDL_TEXTINPUT)) {
        SDL_StopTextInput();
    }
}

}  // namespace engine
