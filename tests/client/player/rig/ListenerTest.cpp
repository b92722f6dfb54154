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

/// Fixture with a lamp in the middle of the third-person camera's view.
class ListenerTest : public RigTest {
protected:
    ListenerTest() : RigTest("phone") {
        camera = Rig().Owner().AddComponent<PlayerThirdCamera>()->GetThirdCamera();
        app->RunFrame();
        const engine::Ray sight = camera->ScreenPointToRay(Middle());
        SceneObject& lamp = Put("Lamp", sight.origin + sight.direction * 5).Owner();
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
    /// Creates a panel that covers the whole screen.
    SceneObject& Cover(const std::string& name) {
        SceneObject* panel = SceneObject::Create(name, canvas, true);
        engine::RectangleTransform::Of(*panel)->SetSizeDelta({4000, 4000});
        panel->AddComponent<engine::ui::Image>();
        return *panel;
    }

    engine::Camera* camera;
    SceneObject* canvas;
};

TEST_F(ListenerTest, TapOrMouseClicksObjectUnlessPanelCoversIt) {
    // The lamp is in the middle, and nothing 150 pixels beside it.
    Tap(Middle());
    EXPECT_EQ(TakeHeard(), Lines{"Touch"});
    Tap(Middle() + Vector2{150, 0});
    EXPECT_EQ(TakeHeard(), Lines{});

    // The mouse counts as a finger. Only its press is a tap, not the frames after that.
    Input::Get().MoveMouse(Middle());
    Input::Get().PressButton();
    app->RunFrame();
    EXPECT_EQ(TakeHeard(), Lines{"Touch"});
    app->RunFrame();
    EXPECT_EQ(TakeHeard(), Lines{});

    // Only the panel with this name lets taps through.
    Cover("HitAvatarBlocker");
    Tap(Middle());
    EXPECT_EQ(TakeHeard(), Lines{"Touch"});
    Cover("Button");
    Tap(Middle());
    EXPECT_EQ(TakeHeard(), Lines{});
}

}  // namespace Telvo::APPFramework::InputSDK
