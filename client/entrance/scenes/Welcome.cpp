#include "client/entrance/scenes/Welcome.h"

#include "client/entrance/MetaEntrance.h"
#include "client/entrance/MetaLogic.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/framework/App.h"
#include "client/player/control/PlayerSetting.h"
#include "client/ui/Headset.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Canvas.h"

namespace WelcomeScene {

using Telvo::APPFramework::Utility::App;
using Telvo::Zuzi::QEL::MetaCore::PlayerSetting;
using Telvo::Zuzi::QEL::MetaEntrance::MetaLogic;

namespace {

/// Places the canvas in the world, because a headset has no screen to draw it on.
void PlaceInWorld(engine::ui::Canvas& canvas) {
    namespace headset = Telvo::Zuzi::QEL::UI::headset;
    headset::MakeWorldCanvas(canvas);
    if (const auto head = Telvo::Zuzi::QEL::MetaEntrance::MetaEntrance::GetHmdTrans())
        headset::PlaceInFrontOf(canvas.Transform(), *head, Telvo::Vask::Internal::UI::VaskUI::UI_FAR);
}

}  // namespace

void Welcome::SetLogoActive(bool isActive) {
    if (LogoAnim) LogoAnim->SetActive(isActive);
}

void Welcome::OnFrame() {
    const auto windows = Telvo::Vask::Internal::UI::VaskUI::ExistingInstance();
    const bool nobodyIsAsked = !windows || windows->WindowCount() == 0;
    if (windows && waiting) waiting->SetActive(nobodyIsAsked);
    if (nobodyIsAsked && m_wasShown) engine::Application::Get().BoostFrameRate();
}

engine::Task<> Welcome::Show() {
    constexpr double LongEnoughToRead = 2;
    PlayerSetting::inputMode(false);
    PlayerSetting::Instance()->SetPosition({});
    PlayerSetting::Instance()->SetRotation({});
    if (const auto canvas = engine::Scenes::Get().Find("Canvas")) {
        const auto screen = canvas->GetComponent<engine::ui::Canvas>();
        if (App::IsVR())
            PlaceInWorld(*screen);
        else
            screen->SetMode(engine::ui::CanvasMode::ScreenOverlay);
    }
    co_await engine::Seconds(LongEnoughToRead);
    m_wasShown = true;
    MetaLogic::Instance->StepFinished = true;
}

}  // namespace WelcomeScene
