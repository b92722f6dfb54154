#include "client/entrance/scenes/Welcome.h"

#include "client/entrance/MetaEntrance.h"
#include "client/entrance/MetaLogic.h"
#include "client/framework/App.h"
#include "client/player/control/PlayerSetting.h"
#include "client/ui/Headset.h"
#include "engine/render/Camera.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Canvas.h"

namespace WelcomeScene {

using Telvo::APPFramework::Utility::App;
using Telvo::Zuzi::QEL::MetaCore::PlayerSetting;
using Telvo::Zuzi::QEL::MetaEntrance::MetaLogic;

namespace {

/// A headset has no screen to lie over: the picture stands in the distance, and fills the view. What stands
/// at its sides on a screen comes to where the eyes rest.
void PlaceBehindWindows(engine::ui::Canvas& canvas) {
    namespace headset = Telvo::Zuzi::QEL::UI::headset;
    constexpr float Far = 9, Size = 5.4f, Inwards = 560;
    for (const char* name : {"Logo", "Waiting"}) {
        const auto part = canvas.Owner().Find(name);
        if (!part) continue;
        engine::RectangleTransform& place = *engine::RectangleTransform::Of(*part);
        const engine::Vector2 at = place.AnchoredPosition();
        place.SetAnchoredPosition({at.x + (at.x < 0 ? -Inwards : Inwards), at.y});
    }
    headset::StandInWorld(canvas);
    if (const auto head = Telvo::Zuzi::QEL::MetaEntrance::MetaEntrance::GetHmdTrans())
        headset::PlaceBefore(canvas.Transform(), *head, Far);
    canvas.Transform().SetLocalScale(canvas.Transform().LocalScale() * Size);
}

}  // namespace

void Welcome::SetLogoActive(bool isActive) {
    if (LogoAnim) LogoAnim->SetActive(isActive);
}

engine::Task<> Welcome::Show() {
    constexpr double LongEnoughToRead = 2;
    PlayerSetting::inputMode(false);
    PlayerSetting::Instance()->SetPosition({});
    PlayerSetting::Instance()->SetRotation({});
    if (const auto canvas = engine::Scenes::Get().Find("Canvas")) {
        const auto screen = canvas->GetComponent<engine::ui::Canvas>();
        if (App::IsVR())
            PlaceBehindWindows(*screen);
        else
            screen->SetMode(engine::ui::CanvasMode::ScreenOverlay);
    }
    co_await engine::Seconds(LongEnoughToRead);
    MetaLogic::Instance->StepFinished = true;
}

}  // namespace WelcomeScene
