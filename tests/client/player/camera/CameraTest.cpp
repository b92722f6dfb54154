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
            Topics::ThirdCameraHidePlayer, [this] { topics.push_back("hide player"); }, true);
        bus.Subscribe(
            Topics::ThirdCameraShowPlayer, [this] { topics.push_back("show player"); }, true);
    }
    ~CameraTest() override { GlobalData::Instance().pipeline = "urp"; }

    /// Adds a wall of 6 x 6 m, which is 0.2 m thick. It faces the player.
    SceneObject* AddWall(Vector3 position, const char* layer = "Wall") {
        SceneObject* wall = SceneObject::Create("Wall");
        wall->SetLayer(engine::layers::ByName(layer));
        wall->Transform().SetPosition(position);
        wall->AddComponent<engine::BoxCollider>()->SetBox({}, {6, 6, 0.2f});
        return wall;
    }
    /// Runs frames until the camera rests. Returns its position relative to the head.
    Vector3 WaitForCamera() {
        for (int i = 0; i < 240; ++i) app.RunFrame();
        return camera->thirdCamera->Transform().Position() - Vector3{0, 1.6f, 0};
    }

    engine::Application app;
    engine::MessageBus& bus = app.bus;
    engine::Ref<engine::Camera> headCamera;
    engine::Ref<TransparentControl> fader;
    engine::Ref<PlayerThirdCamera> camera;
    /// What the camera has posted: "hide player" or "show player".
    std::vector<std::string> topics;
};

TEST_F(CameraTest, CameraStaysInFrontOfWalls) {
    // Without a wall, the camera is 2 m behind the head.
    EXPECT_LT(Distance(WaitForCamera(), {0, 0, -2}), 0.01f);

    // The wall begins 1.35 m behind the head. The camera moves closer in steps of 0.2 m until there are 0.2 m
    // of free space around it.
    SceneObject* wall = AddWall({0, 1.6f, -1.45f});
    EXPECT_LT(Distance(WaitForCamera(), {0, 0, -1.0f}), 0.02f);

    // Triggers and walls with this tag don't stop the camera.
    wall->GetComponent<engine::Collider>()->SetTrigger(true);
    EXPECT_LT(Distance(WaitForCamera(), {0, 0, -2}), 0.01f);
    wall->GetComponent<engine::Collider>()->SetTrigger(false);
    wall->SetTag("NoCheckCameraCollision");
    EXPECT_LT(Distance(WaitForCamera(), {0, 0, -2}), 0.01f);

    // A wall behind the ignored one stops the camera.
    AddWall({0, 1.6f, -1.95f});
    const float z = WaitForCamera().z;
    EXPECT_LT(z, -1.15f);  // in front of the first wall, it would be -1
    EXPECT_GT(z, -1.65f);  // without walls, it would be -2
    EXPECT_THAT(topics, testing::IsEmpty());
}

TEST_F(CameraTest, PlayerIsHiddenWhileLeaningAgainstWall) {
    // The wall is 3 m thick, and begins 0.19 m behind the head.
    SceneObject* wall = AddWall({0, 1.6f, -1.69f});
    wall->GetComponent<engine::BoxCollider>()->SetBox({}, {6, 6, 3});
    EXPECT_GT(WaitForCamera().z, -0.19f);
    EXPECT_THAT(topics, testing::ElementsAre("hide player"));

    wall->Destroy();
    WaitForCamera();
    EXPECT_THAT(topics, testing::ElementsAre("hide player", "show player"));
}

TEST_F(CameraTest, ThirdPersonCameraReplacesHeadCameraUntilRemoved) {
    const SceneObject& rig = camera->Owner();
    app.RunFrame();
    EXPECT_FALSE(headCamera->Enabled());
    EXPECT_EQ(engine::Camera::Main(), camera->thirdCamera.Get());

    camera->Remove();
    EXPECT_TRUE(headCamera->Enabled());
    EXPECT_EQ(rig.Find("ThirdCamera"), nullptr);
}

TEST_F(CameraTest, TopicsSwitchViewAndOffset) {
    bus.Post(Topics::SwitchFakeFirstPersonCamera);
    // In first person, the camera is to the right of the head, above it and in front of it.
    EXPECT_LT(Distance(WaitForCamera(), {0.11f, 0.11f, 0.11f}), 0.01f);
    EXPECT_THAT(topics, testing::ElementsAre("hide player"));

    bus.Post(Topics::SwitchThirdPersonCamera);
    WaitForCamera();
    EXPECT_THAT(topics, testing::ElementsAre("hide player", "show player"));

    bus.Post(Topics::SetPlayerCameraOffset, Vector3{0, 0.5f, -3});
    EXPECT_LT(Distance(WaitForCamera(), {0, 0.5f, -3}), 0.01f);
    // Any value that is no vector restores the default offset.
    bus.Post(Topics::SetPlayerCameraOffset, std::string("no vector"));
    EXPECT_LT(Distance(WaitForCamera(), {0, 0, -2}), 0.01f);
}

TEST_F(CameraTest, PitchAndDistanceAreLimited) {
    camera->rotationX = 120;
    app.RunFrame();
    EXPECT_EQ(camera->rotationX, 90);
    camera->rotationX = 0;

    camera->SetDistance(20);
    EXPECT_EQ(camera->Distance(), 10);
    EXPECT_LT(Distance(WaitForCamera(), {0, 0, -10}), 0.05f);

    camera->SetMAX_PLAYERTHIRDCAMERA_DISTANCE(4);
    EXPECT_EQ(camera->Distance(), 4);

    camera->ForceOverrideDistance = true;  // lifts the limits
    camera->SetDistance(20);
    EXPECT_EQ(camera->Distance(), 20);
}

/// Fixture with a tree between camera and player, on a layer whose objects may fade. The tree has a sign
/// whose colour comes from a property block, not from its material.
class TreeTest : public CameraTest {
protected:
    TreeTest() {
        engine::ui::Start(app);
        trunk->SetSharedMaterials({bark, nullptr});
        sign->SetSharedMaterial(paint);
        engine::PropertyBlock red;
        red.SetColour("_Color", {1, 0, 0, 1});
        sign->SetPropertyBlock(red);
    }
    static engine::Asset<engine::Material> MakeMaterial(const char* name) {
        return engine::Asset<engine::Material>::Make(engine::Shader::Find("Standard"), name);
    }

    SceneObject* const tree = AddWall({0, 1.6f, -1}, "RaycastTransparent");
    engine::MeshRenderer* const trunk =
        SceneObject::Create("Trunk", tree)->AddComponent<engine::MeshRenderer>();
    engine::MeshRenderer* const sign =
        SceneObject::Create("Sign", tree)->AddComponent<engine::MeshRenderer>();
    const engine::Asset<engine::Material> bark = MakeMaterial("Bark"), paint = MakeMaterial("Paint");
};

TEST_F(TreeTest, TreeBetweenCameraAndPlayerFadesUntilItIsAside) {
    // The tree doesn't stop the camera.
    EXPECT_LT(Distance(WaitForCamera(), {0, 0, -2}), 0.01f);
    EXPECT_EQ(fader->Count(), 2u);  // trunk and sign
    EXPECT_NEAR(trunk->SharedMaterial()->ColourOrDefault("_Color").a, 0.2f, 1e-3f);
    EXPECT_NEAR(sign->OwnMaterial()->FloatOrDefault("_AlphaScale"), 0.2f, 1e-3f);
    // Other trees with the same bark don't fade.
    EXPECT_EQ(bark->ColourOrDefault("_Color").a, 1);

    tree->Transform().SetPosition({0, 0, 50});
    app.RunFrame();
    EXPECT_EQ(fader->Count(), 0u);
    EXPECT_EQ(trunk->SharedMaterial(), bark);
    EXPECT_EQ(sign->SharedMaterial(), paint);
}

TEST_F(TreeTest, LettersOnTreeAreHiddenUnlessPlayerCanReadThem) {
    SceneObject* letters = SceneObject::Create("Letters", tree, true);
    letters->AddComponent<engine::ui::Canvas>()->SetMode(engine::ui::CanvasMode::World);
    const auto areHidden = [&] {
        // The letters have this component only while they are hidden.
        const auto group = letters->GetComponent<engine::ui::CanvasGroup>();
        if (!group) return false;
        EXPECT_EQ(group->Alpha(), 0);
        return true;
    };

    // The letters are between camera and player.
    WaitForCamera();
    EXPECT_TRUE(areHidden());

    // Camera and player are both behind the letters.
    letters->Transform().SetLocalPosition({0, 0, -2});
    app.RunFrame();
    EXPECT_TRUE(areHidden());

    // Camera and player are both in front of the letters.
    letters->Transform().SetLocalPosition({});
    tree->Transform().SetPosition({0, 1.6f, 0.2f});
    app.RunFrame();
    EXPECT_FALSE(areHidden());
    EXPECT_EQ(fader->Count(), 2u);  // the tree itself still fades

    // The tree is out of the way.
    tree->Transform().SetPosition({0, 0, 50});
    app.RunFrame();
    EXPECT_FALSE(areHidden());
}

/// Fixture with a panel on which fingers turn the view, and with a joystick in the left third of the screen.
class GestureTest : public CameraTest {
protected:
    using enum TouchPhase;
    struct Touch {
        int finger;
        TouchPhase phase;
        float x;  // from 0 at the left edge of the screen to 1 at the right one
    };

    GestureTest() {
        engine::ui::InputSource::SetCurrent(&input);
        walk->moveJoystick = SceneObject::Create("Joystick")->AddComponent<Stick>();
        app.RunFrame();
    }
    ~GestureTest() override { engine::ui::InputSource::SetCurrent(nullptr); }

    /// Runs a frame with these touches. Returns how far the view turns, as a share of the turn for a finger
    /// that crosses the whole screen.
    float TouchAndGetTurn(std::initializer_list<Touch> touches) {
        const float width = engine::ui::ScreenSize().x, before = camera->rotationY;
        for (const Touch& touch : touches) {
            input.Touch(touch.finger, touch.phase, {touch.x * width, 100});
            engine::ui::PointerData pointer;
            pointer.id = touch.finger;
            if (touch.phase == Began) panel->OnPointerDown(pointer);
            if (touch.phase == Ended) panel->OnPointerUp(pointer);
        }
        input.BeginFrame();
        app.RunFrame();
        constexpr float DegreesPerPixel = 0.3f;
        return std::round((camera->rotationY - before) / (DegreesPerPixel * width) * 1000) / 1000;
    }

    MetaEntrance::GesturePanel* const panel =
        SceneObject::Create("Panel")->AddComponent<MetaEntrance::GesturePanel>();
    PlayerJoystickController* const walk = camera->Owner().AddComponent<PlayerJoystickController>();
    engine::ui::ScriptedInput input;
};

TEST_F(GestureTest, FingerTurnsViewUnlessPinchingOrForbidden) {
    EXPECT_EQ(TouchAndGetTurn({{1, Began, 0.5f}}), 0);
    EXPECT_EQ(TouchAndGetTurn({{1, Moved, 0.6f}}), 0.1f);

    // Two fingers pinch.
    TouchAndGetTurn({{2, Began, 0.7f}});
    EXPECT_EQ(TouchAndGetTurn({{1, Moved, 0.5f}, {2, Moved, 0.9f}}), 0);
    TouchAndGetTurn({{2, Ended, 0.9f}});

    walk->SetPlayerMoveAndRotateState(/*moveState=*/true, /*lookState=*/false);
    EXPECT_EQ(TouchAndGetTurn({{1, Moved, 0.8f}}), 0);
}

TEST_F(GestureTest, FingerThatStartsAtJoystickDoesntTurnView) {
    TouchAndGetTurn({{1, Began, 0.32f}});
    EXPECT_EQ(TouchAndGetTurn({{1, Moved, 0.9f}}), 0);

    // A second finger turns the view, also after the first one has released the joystick.
    TouchAndGetTurn({{1, Moved, 0.9f}, {2, Began, 0.5f}});
    EXPECT_EQ(TouchAndGetTurn({{1, Moved, 0.2f}, {2, Moved, 0.7f}}), 0.2f);
    TouchAndGetTurn({{1, Ended, 0.2f}, {2, Moved, 0.7f}});
    EXPECT_EQ(TouchAndGetTurn({{2, Moved, 0.8f}}), 0.1f);
    TouchAndGetTurn({{2, Ended, 0.8f}});

    // Without a joystick, its place on the screen is free for turning.
    walk->moveJoystick->Owner().SetActive(false);
    TouchAndGetTurn({{3, Began, 0.1f}});
    EXPECT_EQ(TouchAndGetTurn({{3, Moved, 0.2f}}), 0.1f);
}

/// Fixture with a desktop, where a panel covers the whole screen.
class DesktopTest : public CameraTest {
protected:
    DesktopTest() {
        engine::Settings::Get().profile = "desktop";
        engine::ui::Start(app);
        SceneObject* events = SceneObject::Create("Events");
        events->AddComponent<engine::ui::EventSystem>();
        events->AddComponent<engine::ui::StandardInputModule>();
        SceneObject* canvas = SceneObject::Create("Canvas", nullptr, true);
        canvas->AddComponent<engine::ui::Canvas>();
        canvas->AddComponent<engine::ui::GraphicRayCaster>();
        SceneObject* panel = SceneObject::Create("Panel", canvas, true);
        engine::RectangleTransform::Of(*panel)->SetSizeDelta({4000, 4000});
        panel->AddComponent<engine::ui::Image>();
        panel->AddComponent<MetaEntrance::GesturePanel>();
        engine::ui::InputSource::SetCurrent(&input);
        RunFrame();
    }
    ~DesktopTest() override {
        engine::ui::InputSource::SetCurrent(nullptr);
        engine::Settings::Get().profile = "phone";
    }
    void RunFrame() {
        input.BeginFrame();
        app.RunFrame();
    }
    /// Drags the mouse 150 pixels to the right. Returns by how many degrees the view has turned.
    float DragAndGetTurn(int button) {
        const float before = camera->rotationY;
        input.MoveMouse({100, 100});
        RunFrame();
        input.PressButton(button);
        RunFrame();
        input.MoveMouse({200, 100});
        RunFrame();
        // The mouse moves the rest of the way in the frame in which the button is released.
        input.MoveMouse({250, 100});
        input.ReleaseButton(button);
        RunFrame();
        return camera->rotationY - before;
    }

    engine::ui::ScriptedInput input;
};

TEST_F(DesktopTest, OnlyRightMouseButtonTurnsView) {
    constexpr int LeftButton = 0, RightButton = 1;
    EXPECT_NEAR(DragAndGetTurn(RightButton), 45, 1e-3f);
    EXPECT_EQ(DragAndGetTurn(LeftButton), 0);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
