#include "engine/input/InputMethod.h"

#include <SDL2/SDL.h>

#include <algorithm>

#include "engine/render/Drawing.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/events/EventSystem.h"

namespace engine {

namespace {

/// In the window's points, where the selected object is seen; nowhere for one that isn't on the screen.
SDL_Rect SelectedPlace() {
    const RectangleTransform* place = RectangleTransform::Of(*ui::EventSystem::Current()->Selected());
    const ui::Canvas* canvas = place ? place->FindCanvas() : nullptr;
    if (!canvas || canvas->Mode() == ui::CanvasMode::World) return {};
    Vector3 corners[4];
    place->Corners(corners);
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

/// Without modifiers: whoever holds one while pressing a field may paste with the next key.
bool HoldsKey() {
    const uint8_t* held = SDL_GetKeyboardState(nullptr);
    return std::any_of(held, held + SDL_SCANCODE_LCTRL, [](uint8_t key) { return key; });
}

/// In a slow frame one presses a field and types already, before the field knows of it. Who holds a key
/// walks.
int StartToType(void*, SDL_Event* event) {
    const bool presses = event->type == SDL_MOUSEBUTTONDOWN && event->button.button == SDL_BUTTON_LEFT;
    if (presses && !HoldsKey()) SDL_StartTextInput();
    return 0;
}

bool Prepare() {
    // Else nobody would show what is half composed.
    SDL_SetHint(SDL_HINT_IME_INTERNAL_EDITING, "1");
    // Where there is a keyboard on the screen, each press would bring it up.
    if (!SDL_HasScreenKeyboardSupport()) SDL_AddEventWatch(StartToType, nullptr);
    return true;
}

}  // namespace

void ServeInputMethod() {
    static const bool prepared = Prepare();
    (void)prepared;
    if (ui::EventSystem::IsTyping()) {
        static SDL_Rect shown;
        const SDL_Rect place = SelectedPlace();
        if (!SDL_RectEquals(&place, &shown)) SDL_SetTextInputRect(&place);
        shown = place;
        if (SDL_IsTextInputActive()) return;
        // It would keep to itself that a held key is let go.
        if (HoldsKey()) SDL_ResetKeyboard();
        SDL_StartTextInput();
    } else if (SDL_IsTextInputActive() && !SDL_HasEvent(SDL_TEXTINPUT)) {
        SDL_StopTextInput();
    }
}

}  // namespace engine
