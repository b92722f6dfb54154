#include <gmock/gmock.h>

#include "client/core/GlobalData.h"
#include "client/player/PlayerControlMessages.h"
#include "client/player/camera/PlayerThirdCamera.h"
#include "client/player/control/GesturePanel.h"
#include "client/player/control/PlayerJoystickController.h"
#include "engine/assets/Content.h"
#include "engine/base/Settings.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/Ui.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/RayCaster.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::MetaCore {
namespace {

using APPFramework::InputSDK::Player;
using engine::SceneObject;
using engine::Vector3;
using engine::ui::TouchPhase;
using Topics = PlayerControlMessages;

/// Fixture with the player's object at the origin of an empty scene. The head is 1.6 m above it.
class CameraTest : public testing::Test {
protected:
    class Stick : public AbstractJoystick {
        float Horizontal() const override { return 0; }
        float Vertical() const override { return 0; }
    };

    CameraTest() {
        app.clock.SetManual();
        engine::assets::Start(app);
        engine::physics::Start(app);
        // Without the name of a pipeline, objects in the camera's way fade with the built-in shader, which
        // needs no catalog.
        GlobalData::Instance().pipeline.clear();

        SceneObject* rig = SceneObject::Create("Player");
        SceneObject* head = SceneObject::Create("Head", rig);
        head->SetTag("MainCamera");
        head->Transform().SetLocalPosition({0, 1.6f, 0});
        headCamera = head->AddComponent<engine::Camera>();
        rig->AddComponent<Player>()->hmdTransforms = {&head->Transform()};
        fader = rig->AddComponent<TransparentControl>();
        camera = rig->AddComponent<PlayerThirdCamera>();
        bus.Subscribe(
            Topics::ThirdCameraHidePlayer, [this] { heard.push_back("hide"); }, true);
        bus.Subscribe(
            Topics::ThirdCameraShowPlayer, [this] { heard.push_back("show"); }, true);
    }
    ~CameraTest() override { GlobalData::Instance().pipeline = "urp"; }

    SceneObject* Wall(Vector3 position, const char* layer = "Wall") {
        SceneObject* wall = SceneObject::Create("Wall");
        wall->SetLayer(engine::layers::ByName(layer));
        wall->Transform().SetPosition(position);
        wall->AddComponent<engine::BoxCollider>()->SetBox({}, {6, 6, 0.2f});
        return wall;
    }
    /// Runs frames until the camera rests. Returns its position relative to the head.
    Vector3 Settle() {
        for (int i = 0; i < 240; ++i) app.RunFrame();
        return camera->thirdCamera->Transform().Position() - Vector3{0, 1.6f, 0};
    }

    engine::Application app;
    engine::MessageBus& bus = app.bus;
    engine::Ref<engine::Camera> headCamera;
    engine::Ref<TransparentControl> fader;
    engine::Ref<PlayerThirdCamera> camera;
    std::vector<std::string> heard;
};

TEST_F(CameraTest, CameraStaysInFrontOfWalls) {
    EXPECT_LT(Distance(Settle(), {0, 0, -2}), 0.01f);

    // The camera tries the distances 2.0, 1.8, 1.6 ... m, with a sphere of 0.2 m radius, and takes the first
    // one that is free.
    SceneObject* wall = Wall({0, 1.6f, -1.45f});
    EXPECT_LT(Distance(Settle(), {0, 0, -1.0f}), 0.02f);

    // Walls with this tag and triggers don't stop the camera.
    wall->SetTag("NoCheckCameraCollision");
    EXPECT_LT(Distance(Settle(), {0, 0, -2}), 0.01f);
    wall->SetTag("");
    wall->GetComponent<engine::Collider>()->SetTrigger(true);
    EXPECT_LT(Distance(Settle(), {0, 0, -2}), 0.01f);

    // An object that the camera ignores must not hide a wall behind it.
    wall->GetComponent<engine::Collider>()->SetTrigger(false);
    wall->SetTag("NoCheckCameraCollision");
    SceneObject* behind = Wall({0, 1.6f, -1.95f});
    EXPECT_LT(Distance(Settle(), {0, 0, -1.4f}), 0.25f);
    behind->Destroy();
    wall->Destroy();

    // If the player leans against a wall, the camera must not be inside the wall. It comes so
    // near that the player is hidden meanwhile.
    SceneObject* thick = Wall({0, 1.6f, -1.69f});
    thick->GetComponent<engine::BoxCollider>()->SetBox({}, {6, 6, 3});
    EXPECT_GT(Settle().z, -0.19f);
    thick->Destroy();
    Settle();
    EXPECT_THAT(std::exchange(heard, {}), testing::ElementsAre("hide", "show"));
}

TEST_F(CameraTest, ThirdPersonCameraReplacesHeadCameraUntilRemoved) {
    EXPECT_FALSE(headCamera->Enabled());
    EXPECT_EQ(engine::Camera::Main(), camera->thirdCamera.Get());

    Settle();
    SceneObject* home = &camera->Owner();
    camera->Remove();
    EXPECT_TRUE(headCamera->Enabled());
    EXPECT_EQ(home->Find("ThirdCamera"), nullptr);
}

TEST_F(CameraTest, TopicsSwitchViewAndOffset) {
    Settle();
    // In first person, the camera is 0.19 m from the head, and the player is hidden.
    bus.Post(Topics::SwitchFakeFirstPersonCamera);
    const Vector3 close = Vector3::One().Normalised() * 0.19f;
    EXPECT_LT(Distance(Settle(), close), 0.01f);
    bus.Post(Topics::SwitchThirdPersonCamera);
    Settle();
    EXPECT_THAT(heard, testing::ElementsAre("hide", "show"));

    bus.Post(Topics::SetPlayerCameraOffset, Vector3{0, 0.5f, -3});
    EXPECT_LT(Distance(Settle(), {0, 0.5f, -3}), 0.01f);
    // Any value that is no vector restores the default offset.
    bus.Post(Topics::SetPlayerCameraOffset, std::string("no vector"));
    EXPECT_LT(Distance(Settle(), {0, 0, -2}), 0.01f);
}

TEST_F(CameraTest, PitchAndDistanceAreLimited) {
    camera->rotationX = 120;
    Settle();
    EXPECT_EQ(camera->rotationX, 90);
    camera->rotationX = 0;

    // Zooming changes the length of the camera's offset, within its limits.
    camera->SetDistance(20);
    EXPECT_EQ(camera->Distance(), 10);
    EXPECT_LT(Distance(Settle(), {0, 0, -10}), 0.05f);
    camera->SetMAX_PLAYERTHIRDCAMERA_DISTANCE(4);
    EXPECT_EQ(camera->Distance(), 4);

    // ForceOverrideDistance lifts the limits.
    camera->ForceOverrideDistance = true;
    camera->SetDistance(20);
    EXPECT_EQ(camera->Distance(), 20);
}

TEST_F(CameraTest, ObjectInFrontOfCameraFadesUntilItIsAside) {
    engine::ui::Start(app);
    const auto bark = engine::Asset<engine::Material>::Make(engine::Shader::Find("Standard"), "Bark");
    // Between camera and player is a tree whose layer allows it to fade. Faded objects have an alpha of 0.2.
    SceneObject* tree = Wall({0, 1.6f, -1}, "RaycastTransparent");
    const auto trunk = SceneObject::Create("Trunk", tree)->AddComponent<engine::MeshRenderer>();
    trunk->SetSharedMaterials({bark, nullptr});
    // The tree has a sign whose colour comes from a property block, not from its material.
    const auto paint = engine::Asset<engine::Material>::Make(engine::Shader::Find("Standard"), "Paint");
    const auto sign = SceneObject::Create("Sign", tree)->AddComponent<engine::MeshRenderer>();
    sign->SetSharedMaterial(paint);
    engine::PropertyBlock red;
    red.SetColour("_Color", {1, 0, 0, 1});
    sign->SetPropertyBlock(red);

    // It also has letters, a canvas in the world.
    SceneObject* letters = SceneObject::Create("Letters", tree, true);
    letters->AddComponent<engine::ui::Canvas>()->SetMode(engine::ui::CanvasMode::World);

    EXPECT_LT(Distance(Settle(), {0, 0, -2}), 0.01f);
    EXPECT_EQ(fader->Count(), 2u);
    EXPECT_NEAR(trunk->SharedMaterial()->ColourOrDefault("_Color").a, 0.2f, 1e-3f);
    EXPECT_EQ(bark->ColourOrDefault("_Color").a, 1);
    EXPECT_NEAR(sign->OwnMaterial()->FloatOrDefault("_AlphaScale"), 0.2f, 1e-3f);
    EXPECT_EQ(letters->GetComponent<engine::ui::CanvasGroup>()->Alpha(), 0);

    // The letters also stay hidden if the camera and the player are both behind them.
    letters->Transform().SetLocalPosition({0, 0, -2});
    app.RunFrame();
    EXPECT_EQ(letters->GetComponent<engine::ui::CanvasGroup>()->Alpha(), 0);

    // If the player is in front of the letters to read them, they are shown.
    letters->Transform().SetLocalPosition({});
    tree->Transform().SetPosition({0, 1.6f, 0.2f});
    app.RunFrame();
    EXPECT_EQ(fader->Count(), 2u);
    EXPECT_FALSE(letters->GetComponent<engine::ui::CanvasGroup>());

    // When the tree is out of the way, everything is as before.
    tree->Transform().SetPosition({0, 0, 50});
    app.RunFrame();
    EXPECT_EQ(fader->Count(), 0u);
    EXPECT_EQ(trunk->SharedMaterial(), bark);
    EXPECT_EQ(sign->SharedMaterial(), paint);
    EXPECT_FALSE(letters->GetComponent<engine::ui::CanvasGroup>());
}

TEST_F(CameraTest, FingerTurnsViewUnlessOnJoystickPinchingOrForbidden) {
    const auto panel = SceneObject::Create("HitAvatarBlocker")->AddComponent<MetaEntrance::GesturePanel>();
    engine::ui::ScriptedInput input;
    engine::ui::InputSource::SetCurrent(&input);
    const float width = engine::ui::ScreenSize().x;
    const auto walk = camera->Owner().AddComponent<PlayerJoystickController>();
    walk->moveJoystick = SceneObject::Create("Joystick")->AddComponent<Stick>();
    app.RunFrame();
    struct Touch {
        int finger;
        TouchPhase phase;
        float x;
    };
    // Returns how far the view has turned since the start of the test. 1 stands for a finger that has crossed
    // the whole screen, at 0.3 degrees per pixel.
    const auto touchAndGetTurn = [&](std::initializer_list<Touch> touches) {
        for (const Touch& touch : touches) {
            input.Touch(touch.finger, touch.phase, {touch.x * width, 100});
            engine::ui::PointerData pointer;
            pointer.id = touch.finger;
            if (touch.phase == TouchPhase::Began) panel->OnPointerDown(pointer);
            if (touch.phase == TouchPhase::Ended) panel->OnPointerUp(pointer);
        }
        input.BeginFrame();
        app.RunFrame();
        return std::round(camera->rotationY / (0.3f * width) * 1000) / 1000;
    };
    using enum TouchPhase;
    EXPECT_EQ(touchAndGetTurn({{0, Began, 0.5f}}), 0);
    EXPECT_EQ(touchAndGetTurn({{0, Moved, 0.6f}}), 0.1f);
    touchAndGetTurn({{0, Ended, 0.6f}});

    // Finger 1 starts on the joystick, so it never turns the view, however far it moves. Finger 2 does turn
    // the view.
    touchAndGetTurn({{1, Began, 0.32f}});
    EXPECT_EQ(touchAndGetTurn({{1, Moved, 0.9f}}), 0.1f);
    touchAndGetTurn({{1, Moved, 0.9f}, {2, Began, 0.5f}});
    EXPECT_EQ(touchAndGetTurn({{1, Moved, 0.2f}, {2, Moved, 0.7f}}), 0.3f);

    // Finger 2 still turns the view when finger 1 has released the joystick.
    touchAndGetTurn({{1, Ended, 0.2f}, {2, Moved, 0.7f}});
    EXPECT_EQ(touchAndGetTurn({{2, Moved, 0.8f}}), 0.4f);
    touchAndGetTurn({{2, Ended, 0.8f}});

    // Without a joystick, its place on the screen is free for turning.
    walk->moveJoystick->Owner().SetActive(false);
    touchAndGetTurn({{3, Began, 0.1f}});
    EXPECT_EQ(touchAndGetTurn({{3, Moved, 0.2f}}), 0.5f);

    // Two fingers pinch, which turns nothing.
    touchAndGetTurn({{4, Began, 0.5f}});
    EXPECT_EQ(touchAndGetTurn({{3, Moved, 0.1f}, {4, Moved, 0.7f}}), 0.5f);
    touchAndGetTurn({{4, Ended, 0.7f}});

    // The view can't turn while no operation is allowed.
    walk->opSet.clear();
    EXPECT_EQ(touchAndGetTurn({{3, Moved, 0.5f}}), 0.5f);
    engine::ui::InputSource::SetCurrent(nullptr);
}

TEST_F(CameraTest, OnDesktopRightMouseButtonTurnsView) {
    engine::Settings::Get().profile = "desktop";
    engine::ui::Start(app);
    SceneObject* events = SceneObject::Create("Events");
    events->AddComponent<engine::ui::EventSystem>();
    events->AddComponent<engine::ui::StandardInputModule>();
    SceneObject* canvas = SceneObject::Create("Canvas", nullptr, true);
    canvas->AddComponent<engine::ui::Canvas>();
    canvas->AddComponent<engine::ui::GraphicRayCaster>();
    SceneObject* panel = SceneObject::Create("HitAvatarBlocker", canvas, true);
    engine::RectangleTransform::Of(*panel)->SetSizeDelta({4000, 4000});
    panel->AddComponent<engine::ui::Image>();
    panel->AddComponent<MetaEntrance::GesturePanel>();

    engine::ui::ScriptedInput input;
    engine::ui::InputSource::SetCurrent(&input);
    const auto step = [&] {
        input.BeginFrame();
        app.RunFrame();
    };
    // Drags the mouse 150 pixels to the right. Returns how far the view has turned.
    const auto dragAndGetTurn = [&](int button) {
        const float before = camera->rotationY;
        input.MoveMouse({100, 100});
        step();
        input.PressButton(button);
        step();
        input.MoveMouse({200, 100});
        step();
        // The mouse moves the rest of the way in the frame in which the button is released.
        input.MoveMouse({250, 100});
        input.ReleaseButton(button);
        step();
        return camera->rotationY - before;
    };
    step();

    // The view turns by 0.3 degrees per pixel.
    constexpr int LeftButton = 0, RightButton = 1;
    EXPECT_NEAR(dragAndGetTurn(RightButton), 45, 1e-3f);
    EXPECT_EQ(dragAndGetTurn(LeftButton), 0);

    engine::ui::InputSource::SetCurrent(nullptr);
    engine::Settings::Get().profile = "phone";
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
