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

/// Places the canvas in the world, because a headset has no screen to draw it on. The canvas is as far away
/// from the user as the windows that VaskUI shows.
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
    // Hide the turning symbol while a window asks the user something.
    const auto windows = Telvo::Vask::Internal::UI::VaskUI::ExistingInstance();
    const bool isWindowOpen = windows && windows->WindowCount() != 0;
    if (windows && waiting) waiting->SetActive(!isWindowOpen);

    // The client is working on its start, which needs many frames.
    const bool isLoading = m_canStartContinue && !isWindowOpen;
    if (isLoading) engine::Application::Get().BoostFrameRate();
}

/// Shows the welcome picture for some time, then lets the client's start continue.
engine::Task<> Welcome::Show() {
    // Choose the device's input mode (`needHand` has no effect), and put the player at the scene's origin.
    PlayerSetting::inputMode(/*needHand=*/false);
    PlayerSetting::Instance()->SetPosition({});
    PlayerSetting::Instance()->SetRotation({});

    if (const auto object = engine::Scenes::Get().Find("Canvas")) {
        const auto canvas = object->GetComponent<engine::ui::Canvas>();
        if (App::IsVR())
            PlaceInWorld(*canvas);
        else
            canvas->SetMode(engine::ui::CanvasMode::ScreenOverlay);
    }

    constexpr double SecondsToRead = 2;
    co_await engine::Seconds(SecondsToRead);
    m_canStartContinue = true;
    // MetaLogic waits for this, then opens the next scene.
    MetaLogic::Instance->StepFinished = true;
}

}  // namespace WelcomeScene
