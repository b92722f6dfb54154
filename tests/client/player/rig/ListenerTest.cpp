#include "client/player/rig/TeleportEventListener.h"

#include "client/player/camera/PlayerThirdCamera.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/events/PhysicsRayCaster.h"
#include "engine/ui/events/RayCaster.h"
#include "engine/ui/widgets/Image.h"
#include "tests/client/player/rig/RigTest.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Vector2;
using engine::ui::TouchPhase;
using Zuzi::QEL::MetaCore::PlayerThirdCamera;
using Zuzi::QEL::MetaCore::Event::TeleportEventListener;

/// Fixture with a lamp in the middle of the third-person camera's view. The lamp notes the type of each
/// pointer that clicks it.
class ListenerTest : public RigTest {
protected:
    ListenerTest() : RigTest("phone") {
        camera = Rig().Owner().AddComponent<PlayerThirdCamera>()->GetThirdCamera();
        app->RunFrame();
        const engine::Ray sight = camera->ScreenPointToRay(Middle());
        SceneObject& lamp = AddBall("Lamp", sight.origin + sight.direction * 5).Owner();
        lamp.AddComponent<TeleportEventListener>()->onTriggerClick +=
            [this](GazeType type) { heard.push_back(engine::EnumName(type)); };
        // With this component, objects in the world receive pointer events as well.
        camera->Owner().AddComponent<engine::PhysicsRayCaster>();

        canvas = SceneObject::Create("Canvas", nullptr, true);
        canvas->AddComponent<engine::ui::Canvas>();
        canvas->AddComponent<engine::ui::GraphicRayCaster>();
    }

    Vector2 Middle() const { return camera->PixelRectangle().Centre(); }
    void Tap(Vector2 place) {
        Input::Get().Touch(3, TouchPhase::Began, place);
        app->RunFrame();
        Input::Get().Touch(3, TouchPhase::Ended, place);
        app->RunFrame();
    }
    SceneObject& CoverScreenWithPanel(const std::string& name) {
        SceneObject* panel = SceneObject::Create(name, canvas, true);
        engine::RectangleTransform::Of(*panel)->SetSizeDelta({4000, 4000});
        panel->AddComponent<engine::ui::Image>();
        return *panel;
    }

    engine::Camera* camera;
    SceneObject* canvas;
};

TEST_F(ListenerTest, TapOrMouseClicksObjectUnlessPanelCoversIt) {
    Tap(Middle());
    EXPECT_EQ(TakeEvents(), Lines{"Touch"});
    Tap(Middle() + Vector2{150, 0});  // beside the lamp
    EXPECT_EQ(TakeEvents(), Lines{});

    // The mouse counts as a finger. A held button is a single tap.
    Input::Get().MoveMouse(Middle());
    Input::Get().PressButton();
    app->RunFrame();
    EXPECT_EQ(TakeEvents(), Lines{"Touch"});
    app->RunFrame();
    EXPECT_EQ(TakeEvents(), Lines{});

    // Only the panel with this name lets taps through.
    CoverScreenWithPanel("HitAvatarBlocker");
    Tap(Middle());
    EXPECT_EQ(TakeEvents(), Lines{"Touch"});
    CoverScreenWithPanel("Button");
    Tap(Middle());
    EXPECT_EQ(TakeEvents(), Lines{});
}

}  // namespace Telvo::APPFramework::InputSDK
