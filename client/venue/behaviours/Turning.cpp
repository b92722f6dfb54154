#include "client/venue/behaviours/Turning.h"

#include "engine/input/Input.h"

void RotateController::OnFrame() {
    const engine::Input& input = engine::Input::Get();
    constexpr int LeftButton = 0;
    mousePressed = input.ButtonHeld(LeftButton);
    if (!mousePressed || !player) return;

    const float pitch = -input.Axis("Mouse Y") * lookSpeed;
    const float yaw = input.Axis("Mouse X") * lookSpeed;
    player->Rotate({pitch, 0, 0});
    player->Rotate({0, yaw, 0});
}
