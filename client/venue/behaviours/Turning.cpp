#include "client/venue/behaviours/Turning.h"

#include "engine/input/Input.h"

void RotateController::OnFrame() {
    const engine::Input& input = engine::Input::Get();
    mousePressed = input.ButtonHeld(0);
    if (!mousePressed || !player) return;
    player->Rotate({-input.Axis("Mouse Y") * lookSpeed, 0, 0});
    player->Rotate({0, input.Axis("Mouse X") * lookSpeed, 0});
}
