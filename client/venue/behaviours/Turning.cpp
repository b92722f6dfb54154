#include "client/venue/behaviours/Turning.h"

#include "engine/input/Input.h"

/// Turns this object while the user drags with the left mouse button. `player` is this object's transform.
void RotateController::OnFrame() {
    const engine::Input& input = engine::Input::Get();
    constexpr int LeftButton = 0;
    mousePressed = input.ButtonHeld(LeftButton);
    if (!mousePressed || !player) return;

    // Turn the object about its own x axis, then about its own y axis.
    const float degreesAboutX = -input.Axis("Mouse Y") * lookSpeed;
    const float degreesAboutY = input.Axis("Mouse X") * lookSpeed;
    player->Rotate({degreesAboutX, 0, 0});
    player->Rotate({0, degreesAboutY, 0});
}
