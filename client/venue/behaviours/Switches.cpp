#include "client/venue/behaviours/Switches.h"

#include "engine/input/Input.h"
#include "engine/scene/Scenes.h"

engine::Task<> TakePhotoNameTxt::FindCenter() {
    for (;;) {
        _center = engine::Scenes::Get().Find("Center").Get();
        co_await engine::Seconds(3);
    }
}

/// When the user presses M, switches the seat groups between concentric circles and a helix.
void Ostrel_MinInteractionController::OnFrame() {
    if (!seatGroupAnimator || !engine::Input::Get().KeyWentDown(engine::ui::KeyCode('m'))) return;
    const bool formsCircles = seatGroupAnimator->Current().Is("ConcentricCirclesStatic");
    seatGroupAnimator->Play(formsCircles ? "ConcentricCirclesToHelix" : "ConcentricCirclesStatic");
}
