#include "client/player/teleport/TeleportLaserAutoHide.h"
#include "tests/client/player/teleport/TeleportTest.h"

namespace Telvo::APPFramework::InputSDK {

TEST_F(MoveTest, TeleportMovesFeetToEndOfArc) {
    CreateTeleport();
    PressTouchpad(0, 1);
    Run(0.1);
    EXPECT_TRUE(move->Visible());

    // Releasing the touchpad starts the teleport.
    const Vector3 before = Rig().feetPositionGuess();
    PressTouchpad(0, 0);

    // Aiming again at once doesn't change where the player arrives.
    PointRightHand({60, 0, 0});
    PressTouchpad(0, 1);
    Run(0.2);
    EXPECT_TRUE(move->IsTeleporting());
    EXPECT_TRUE(Rig().IsTeleporting());
    EXPECT_EQ(TakeHeard(), (Lines{"before Floor", "moved to Floor"}));

    // A stick that isn't quite in the middle doesn't stop the teleport.
    Input::Get().SetAxis("TouchpadXLeft", 0.01f);
    app->RunFrame();
    move->PlayerMove4DirectionStickLogic(VR::AxisEnums::TouchpadLeft);
    Run(0.25);
    EXPECT_EQ(TakeHeard(), Lines{"arrived at Floor"});
    EXPECT_FALSE(Rig().IsTeleporting());

    const Vector3 after = Rig().feetPositionGuess();
    // The arc begins at a height of 1.2 m with 10 m/s, and takes 0.4946 s to reach the floor.
    EXPECT_NEAR(after.z - before.z, 0.4f + 4.95f, 0.02f);
    EXPECT_NEAR(after.x, before.x, 1e-3f);
    EXPECT_NEAR(after.y, 0, 1e-3f);
}

TEST_F(MoveTest, InterruptedTeleportEnds) {
    struct {
        const char* name;
        std::function<void()> interrupt;
    } cases[] = {{"a second teleport begins",
                  [&] {
                      Run(0.2);
                      AimAndLetGo();
                  }},
                 {"other code moves the player",
                  [&] {
                      Run(0.2);
                      move->TeleportPlayerToPosition({1, 0, 1});
                  }},
                 {"the player turns first", [&] { PressTouchpad(1, 0); }},
                 {"the controller is gone for 0.5 s",
                  [&] {
                      Run(0.2);
                      Input::Get().SetControllers({"Orb Left"});
                      Run(0.5);
                      Input::Get().SetControllers({"Orb Left", "Orb Right"});
                  }},
                 {"the teleport's object is destroyed", [&] {
                      Run(0.2);
                      move->Owner().Destroy();
                  }}};
    for (const auto& one : cases) {
        CreateTeleport([](MoveTeleport& settings) { settings.teleportFadeTime = 0.05f; });
        AimAndLetGo();
        one.interrupt();
        PressTouchpad(0, 0);
        Run(1);
        EXPECT_FALSE(Rig().IsTeleporting()) << one.name;
        EXPECT_FALSE(Rig().IsRotating()) << one.name;
        if (move) move->Owner().Destroy();
    }
}

TEST_F(MoveTest, TeleportOnMovingVehicleReachesItsEnd) {
    SceneObject* ferry = SceneObject::Create("Ferry");
    Rig().Owner().SetParent(ferry);
    CreateTeleport();

    const float from = Rig().feetPositionGuess().z;
    AimAndLetGo();
    for (int i = 0; i < 40; ++i) {
        ferry->Transform().SetPosition({0.01f * static_cast<float>(i), 0, 0});
        app->RunFrame(0.01);
    }

    // The arc reaches 5 m along the z axis, while the ferry moves along the x axis.
    EXPECT_EQ(TakeHeard().back(), "arrived at Floor");
    EXPECT_GT(Rig().feetPositionGuess().z - from, 5);
}

TEST_F(MoveTest, TeleportPointMovesPlayerUnlessLockedOrForScene) {
    // Put the point where the arc lands.
    auto& point = Target<TeleportPoint>("Point", {0.2f, 0.1f, 5}, {2, 0.5f, 2});
    CreateTeleport();

    // The player arrives at the middle of the point.
    AimAndLetGo();
    Run(0.5);
    EXPECT_EQ(FeetPlace(), "0.2 0.1 5");
    Rig().SetFeetPosition({0.2f, 0, 0});
    TakeHeard();

    // A locked point does nothing.
    point.SetLocked(true);
    AimAndLetGo();
    Run(0.5);
    EXPECT_EQ(TakeHeard(), Lines{});

    // A point for another scene only reports its use, after three times the usual 0.1 s.
    point.SetLocked(false);
    point.teleportType = TeleportPoint::TeleportPointType::SwitchToNewScene;
    AimAndLetGo();
    Run(0.2);
    EXPECT_EQ(TakeHeard(), Lines{});
    Run(0.3);
    EXPECT_EQ(TakeHeard(), Lines{"before Point"});
    EXPECT_EQ(FeetPlace(), "0.2 0 0");
    EXPECT_FALSE(Rig().IsTeleporting());
}

TEST_F(MoveTest, HeldTouchpadTurnsRigAroundFeetEverySecond) {
    CreateTeleport();
    Run(1);
    const std::string feet = FeetPlace();

    // The right side turns by 20 degrees at once, and again after 1 s and 2 s.
    PressTouchpad(1, 0);
    Run(0.3);
    EXPECT_NEAR(Rig().Transform().Euler().y, 20, 0.01f);
    EXPECT_EQ(FeetPlace(), feet);
    Run(2.2);
    EXPECT_NEAR(Rig().Transform().Euler().y, 60, 0.01f);

    // The left side turns back.
    PressTouchpad(0, 0);
    PressTouchpad(-1, 0);
    Run(0.3);
    EXPECT_NEAR(Rig().Transform().Euler().y, 40, 0.01f);
    EXPECT_EQ(FeetPlace(), feet);
}

TEST_F(MoveTest, StepBackNeedsRoomBehindPlayer) {
    CreateTeleport();
    // Presses the lower side of the touchpad, which moves the player 2 m back if there is room.
    const auto stepBackAndGetPlace = [&] {
        Rig().SetFeetPosition({0.2f, 0, 0});
        PressTouchpad(0, -1);
        Run(0.4);
        PressTouchpad(0, 0);
        Run(1.1);
        return FeetPlace();
    };
    EXPECT_EQ(stepBackAndGetPlace(), "0.2 0 -2");

    // A wall is in the way.
    SceneObject* wall = SceneObject::Create("Wall");
    const auto box = wall->AddComponent<engine::BoxCollider>();
    box->SetBox({0, 1, -1.5f}, {4, 4, 0.2f});
    EXPECT_EQ(stepBackAndGetPlace(), "0.2 0 0");

    // Teleports ignore the wall.
    wall->AddComponent<IgnoreTeleportTrace>();
    EXPECT_EQ(stepBackAndGetPlace(), "0.2 0 -2");

    // Something low stands where the player would arrive.
    box->SetBox({0, 0, -2}, {4, 0.5f, 2});
    wall->GetComponent<IgnoreTeleportTrace>()->Remove();
    EXPECT_EQ(stepBackAndGetPlace(), "0.2 0 0");
}

TEST_F(MoveTest, HeldObjectCanForbidTeleport) {
    CreateTeleport();
    Thing& cup = Put("Cup", {5, 1, 0});
    const auto allow = cup.Owner().AddComponent<AllowTeleportWhileAttachedToHand>();

    // Aims for a moment. Returns whether the arc was shown.
    const auto aimAndSeeArc = [&] {
        PressTouchpad(0, 1);
        Run(0.1);
        const bool shown = move->Visible();
        PressTouchpad(0, 0);
        Run(0.6);
        return shown;
    };

    Right().AttachObject(&cup.Owner());
    EXPECT_TRUE(aimAndSeeArc());
    allow->teleportAllowed = false;
    EXPECT_FALSE(aimAndSeeArc());

    // The object has no effect when it isn't held.
    Right().DetachObject(&cup.Owner());
    cup.Transform().SetPosition({5, 1, 0});
    Run(0.2);
    EXPECT_TRUE(aimAndSeeArc());
}

TEST_F(MoveTest, LostControllerHidesArcAndRestoresLaser) {
    CreateTeleport([](MoveTeleport& settings) { settings.Owner().AddComponent<TeleportLaserAutoHide>(); });
    const auto laser = Right().LaserPointer();
    ASSERT_TRUE(laser);
    laser->Owner().SetActive(true);

    // While the user aims, the arc replaces the laser.
    PressTouchpad(0, 1);
    Run(0.1);
    EXPECT_FALSE(laser->Owner().Active());
    EXPECT_TRUE(Right().hoverLocked());

    Input::Get().SetControllers({"Orb Left"});
    Run(0.2);
    EXPECT_FALSE(move->Visible());
    EXPECT_TRUE(laser->Owner().Active());
    EXPECT_FALSE(Right().hoverLocked());

    // When the controller is back, it can teleport again.
    PressTouchpad(0, 0);
    Input::Get().SetControllers({"Orb Left", "Orb Right"});
    Run(0.2);
    TakeHeard();
    AimAndLetGo();
    Run(0.5);
    EXPECT_EQ(TakeHeard(), (Lines{"before Floor", "moved to Floor", "arrived at Floor"}));
}

TEST_F(MoveTest, TeleportPointShowsStateWithMaterials) {
    const auto material = [](const char* name) {
        return engine::Asset<engine::Material>::Make(engine::Shader::Find("Ostrel/Marker"), name);
    };
    const engine::JsonData data = engine::JsonData::Parse(R"({"name":"Point","position":[9,0,9],"components":[
        {"type":"Telvo.APPFramework.InputSDK.TeleportPoint","fields":{"title":"Here","titleLockedColor":[1,0,0,0.5]}}],
        "children":[{"name":"teleport_marker_mesh","components":[{"type":"engine.MeshRenderer"}]},
        {"name":"teleport_marker_lookat_joint","children":[{"name":"teleport_marker_icons","children":[
            {"name":"locked_icon","components":[{"type":"engine.MeshRenderer"}]}]}]}]})");

    CreateTeleport([&](MoveTeleport& settings) {
        settings.pointVisibleMaterial = material("Visible");
        settings.pointHighlightedMaterial = material("Highlighted");
        settings.pointLockedMaterial = material("Locked");
    });

    // One point has a mesh and an icon. The other one has neither, and must accept the same calls.
    SceneObject& whole = *engine::Instantiate(engine::Template(data, "test").Root());
    SceneObject& bare = *SceneObject::Create("Bare");
    bare.AddComponent<TeleportPoint>();
    const auto mesh = whole.Find("teleport_marker_mesh")->GetComponent<engine::Renderer>();
    const auto icon = whole.Find("teleport_marker_lookat_joint/teleport_marker_icons/locked_icon");

    for (SceneObject* object : {&whole, &bare}) {
        TeleportPoint& point = *object->GetComponent<TeleportPoint>();
        point.Highlight(true);
        EXPECT_EQ(mesh->SharedMaterial()->name, object == &whole ? "Highlighted" : "Locked (Instance)");
        point.Highlight(false);
        point.SetLocked(true);
        point.Highlight(true);
        point.SetAlpha(0.25f, 0.5f);
        app->RunFrame();
    }

    // A locked point shows its icon while the user aims at it, and the icon faces the user.
    EXPECT_TRUE(icon->Active());
    EXPECT_EQ(mesh->SharedMaterial()->name, "Locked (Instance)");
    EXPECT_FLOAT_EQ(mesh->SharedMaterial()->ColourOrDefault("_TintColor").a, 0.25f);
    const Vector3 facing = whole.Find("teleport_marker_lookat_joint")->Transform().Forward();
    EXPECT_GT(engine::Dot(facing, Rig().hmdTransform()->Position() - whole.Transform().Position()), 0);
}

}  // namespace Telvo::APPFramework::InputSDK
