#include "client/player/teleport/TeleportLaserAutoHide.h"
#include "tests/client/player/teleport/TeleportTest.h"

namespace Telvo::APPFramework::InputSDK {

TEST_F(MoveTest, TeleportMovesFeetToEndOfArc) {
    CreateTeleport();
    const Vector3 before = Rig().feetPositionGuess();

    // The user aims while pressing the front of the touchpad. The teleport starts at the release.
    PressTouchpad(Front);
    Run(0.1);
    EXPECT_TRUE(move->Visible());
    ReleaseTouchpad();

    // Aiming elsewhere at once doesn't change where the player arrives.
    PointRightHand({60, 0, 0});
    PressTouchpad(Front);
    Run(0.2);
    EXPECT_TRUE(move->IsTeleporting());
    EXPECT_TRUE(Rig().IsTeleporting());
    EXPECT_EQ(TakeEvents(), (Lines{"before Floor", "moved to Floor"}));

    // A slight push of the other stick doesn't stop the teleport.
    Input::Get().SetAxis("TouchpadXLeft", 0.01f);
    app->RunFrame();
    move->PlayerMove4DirectionStickLogic(VR::AxisEnums::TouchpadLeft);
    Run(0.25);
    EXPECT_FALSE(Rig().IsTeleporting());
    EXPECT_EQ(TakeEvents(), Lines{"arrived at Floor"});

    // The arc begins 0.4 m in front of the feet. An object with 10 m/s flies 4.95 m while it falls to the
    // floor.
    const Vector3 after = Rig().feetPositionGuess();
    EXPECT_NEAR(after.z - before.z, 0.4f + 4.95f, 0.02f);
    EXPECT_NEAR(after.x, before.x, 1e-3f);
    EXPECT_NEAR(after.y, 0, 1e-3f);
}

TEST_F(MoveTest, InterruptedTeleportEnds) {
    const struct {
        const char* name;
        std::function<void()> interrupt;
    } cases[] = {{"another teleport", [&] { AimAndTeleport(); }},
                 {"a move by other code",
                  [&] {
                      move->TeleportPlayerToPosition({1, 0, 1});
                  }},
                 {"a controller that is gone for 0.5 s",
                  [&] {
                      Input::Get().SetControllers({"Orb Left"});
                      Run(0.5);
                      Input::Get().SetControllers({"Orb Left", "Orb Right"});
                  }},
                 {"the end of the MoveTeleport", [&] { move->Owner().Destroy(); }}};
    CreateTeleport();

    // The player can't turn while a teleport is about to begin.
    AimAndTeleport();
    PressTouchpad(RightSide);
    ReleaseTouchpad();
    Run(1);
    EXPECT_FALSE(Rig().IsTeleporting());
    EXPECT_FALSE(Rig().IsRotating());
    EXPECT_NEAR(Rig().Transform().Euler().y, 0, 0.01f);
    Rig().SetFeetPosition({0.2f, 0, 0});  // back to the middle of the floor

    for (const auto& one : cases) {
        AimAndTeleport();
        Run(0.2);
        ASSERT_TRUE(Rig().IsTeleporting()) << one.name;
        one.interrupt();
        Run(1);
        EXPECT_FALSE(Rig().IsTeleporting()) << one.name;
    }
}

TEST_F(MoveTest, PlayerOnMovingVehicleCanTeleport) {
    SceneObject* ferry = SceneObject::Create("Ferry");
    Rig().Owner().SetParent(ferry);
    CreateTeleport();

    // The ferry moves to the side, and the player teleports forward.
    const float before = Rig().feetPositionGuess().z;
    AimAndTeleport();
    for (int i = 0; i < 40; ++i) {
        ferry->Transform().SetPosition({0.01f * static_cast<float>(i), 0, 0});
        app->RunFrame(0.01);
    }
    EXPECT_EQ(TakeEvents().back(), "arrived at Floor");
    EXPECT_GT(Rig().feetPositionGuess().z - before, 5);
}

TEST_F(MoveTest, TeleportPointMovesPlayerUnlessLockedOrForOtherScene) {
    // The arc ends at this point.
    TeleportPoint& point = AddTarget<TeleportPoint>("Point", {0.2f, 0.1f, 5}, {2, 0.5f, 2});
    CreateTeleport();
    AimAndTeleport();
    Run(0.5);
    EXPECT_EQ(FeetPlace(), "0.2 0.1 5");  // the middle of the point
    Rig().SetFeetPosition({0.2f, 0, 0});
    TakeEvents();

    point.SetLocked(true);
    AimAndTeleport();
    Run(0.5);
    EXPECT_EQ(TakeEvents(), Lines{});
    point.SetLocked(false);

    // A point for another scene only announces the teleport. This takes 0.3 s, three times as long as for
    // other points.
    point.teleportType = TeleportPoint::TeleportPointType::SwitchToNewScene;
    AimAndTeleport();
    Run(0.2);
    EXPECT_EQ(TakeEvents(), Lines{});
    Run(0.3);
    EXPECT_EQ(TakeEvents(), Lines{"before Point"});
    EXPECT_EQ(FeetPlace(), "0.2 0 0");
    EXPECT_FALSE(Rig().IsTeleporting());
}

TEST_F(MoveTest, HeldTouchpadTurnsRigAroundFeetEverySecond) {
    CreateTeleport();
    Run(1);
    const std::string feet = FeetPlace();

    // The touchpad's right side turns the rig by 20 degrees at once, and again after 1 s and 2 s.
    PressTouchpad(RightSide);
    Run(0.3);
    EXPECT_NEAR(Rig().Transform().Euler().y, 20, 0.01f);
    EXPECT_EQ(FeetPlace(), feet);
    Run(2.2);
    EXPECT_NEAR(Rig().Transform().Euler().y, 60, 0.01f);

    // The left side turns back.
    ReleaseTouchpad();
    PressTouchpad(LeftSide);
    Run(0.3);
    EXPECT_NEAR(Rig().Transform().Euler().y, 40, 0.01f);
    EXPECT_EQ(FeetPlace(), feet);
}

TEST_F(MoveTest, StepBackNeedsRoomBehindPlayer) {
    CreateTeleport();
    // Presses the lower side of the touchpad, which moves the player 2 m back if there is room.
    const auto stepBackAndGetPlace = [&] {
        Rig().SetFeetPosition({0.2f, 0, 0});
        PressTouchpad(Back);
        Run(0.4);
        ReleaseTouchpad();
        Run(1.1);  // there is at most one step in a second
        return FeetPlace();
    };
    EXPECT_EQ(stepBackAndGetPlace(), "0.2 0 -2");

    // A wall is in the way.
    SceneObject* wall = SceneObject::Create("Wall");
    const auto box = wall->AddComponent<engine::BoxCollider>();
    box->SetBox({0, 1, -1.5f}, {4, 4, 0.2f});
    EXPECT_EQ(stepBackAndGetPlace(), "0.2 0 0");

    // With this component, the wall doesn't stop the player.
    wall->AddComponent<IgnoreTeleportTrace>();
    EXPECT_EQ(stepBackAndGetPlace(), "0.2 0 -2");

    // Something low stands where the player would arrive.
    box->SetBox({0, 0, -2}, {4, 0.5f, 2});
    wall->GetComponent<IgnoreTeleportTrace>()->Remove();
    EXPECT_EQ(stepBackAndGetPlace(), "0.2 0 0");
}

TEST_F(MoveTest, HeldObjectCanForbidTeleport) {
    CreateTeleport();
    Thing& cup = AddBall("Cup", {5, 1, 0});
    const auto rule = cup.Owner().AddComponent<AllowTeleportWhileAttachedToHand>();
    const auto aimAndSeeArc = [&] {
        PressTouchpad(Front);
        Run(0.1);
        const bool hasArc = move->Visible();
        ReleaseTouchpad();
        Run(0.6);  // until the teleport is over
        return hasArc;
    };

    RightHand().AttachObject(&cup.Owner());
    EXPECT_TRUE(aimAndSeeArc());
    rule->teleportAllowed = false;
    EXPECT_FALSE(aimAndSeeArc());

    // The user puts the cup away.
    RightHand().DetachObject(&cup.Owner());
    cup.Transform().SetPosition({5, 1, 0});
    Run(0.2);
    EXPECT_TRUE(aimAndSeeArc());
}

TEST_F(MoveTest, LostControllerHidesArcAndRestoresLaser) {
    CreateTeleport([](MoveTeleport& settings) { settings.Owner().AddComponent<TeleportLaserAutoHide>(); });
    const auto laser = RightHand().LaserPointer();
    ASSERT_TRUE(laser);
    laser->Owner().SetActive(true);

    // While the user aims, the arc replaces the laser, and the hand touches no objects.
    PressTouchpad(Front);
    Run(0.1);
    EXPECT_TRUE(move->Visible());
    EXPECT_FALSE(laser->Owner().Active());
    EXPECT_TRUE(RightHand().hoverLocked());

    Input::Get().SetControllers({"Orb Left"});
    Run(0.2);
    EXPECT_FALSE(move->Visible());
    EXPECT_TRUE(laser->Owner().Active());
    EXPECT_FALSE(RightHand().hoverLocked());

    // When the controller is back, it can teleport again.
    ReleaseTouchpad();
    Input::Get().SetControllers({"Orb Left", "Orb Right"});
    Run(0.2);
    TakeEvents();
    AimAndTeleport();
    Run(0.5);
    EXPECT_EQ(TakeEvents(), (Lines{"before Floor", "moved to Floor", "arrived at Floor"}));
}

TEST_F(MoveTest, TeleportPointShowsStateByMaterialAndIcon) {
    CreateTeleport([](MoveTeleport& settings) {
        const auto material = [](const char* name) {
            return engine::Asset<engine::Material>::Make(engine::Shader::Find("Ostrel/Marker"), name);
        };
        settings.pointVisibleMaterial = material("Visible");
        settings.pointHighlightedMaterial = material("Highlighted");
        settings.pointLockedMaterial = material("Locked");
    });
    const engine::JsonData data = engine::JsonData::Parse(R"({"name":"Point","position":[9,0,9],
        "components":[{"type":"Telvo.APPFramework.InputSDK.TeleportPoint"}],
        "children":[{"name":"teleport_marker_mesh","components":[{"type":"engine.MeshRenderer"}]},
        {"name":"teleport_marker_lookat_joint","children":[{"name":"teleport_marker_icons","children":[
            {"name":"locked_icon","components":[{"type":"engine.MeshRenderer"}]}]}]}]})");
    SceneObject& object = *engine::Instantiate(engine::Template(data, "test").Root());
    TeleportPoint& point = *object.GetComponent<TeleportPoint>();
    const auto mesh = object.Find("teleport_marker_mesh")->GetComponent<engine::Renderer>();

    point.Highlight(true);
    EXPECT_EQ(mesh->SharedMaterial()->name, "Highlighted");
    point.Highlight(false);
    EXPECT_EQ(mesh->SharedMaterial()->name, "Visible");

    // While the user aims at a locked point, its icon is shown and faces the user.
    point.SetLocked(true);
    point.Highlight(true);
    app->RunFrame();
    const SceneObject& joint = *object.Find("teleport_marker_lookat_joint");
    EXPECT_TRUE(joint.Find("teleport_marker_icons/locked_icon")->Active());
    const Vector3 toUser = Rig().hmdTransform()->Position() - object.Transform().Position();
    EXPECT_GT(engine::Dot(joint.Transform().Forward(), toUser), 0);

    // A point with an opacity of its own has a copy of the material.
    point.SetAlpha(/*tintOpacity=*/0.25f, /*opacityShare=*/1);
    EXPECT_EQ(mesh->SharedMaterial()->name, "Locked (Instance)");
    EXPECT_FLOAT_EQ(mesh->SharedMaterial()->ColourOrDefault("_TintColor").a, 0.25f);

    // A point without mesh and icon accepts the same calls.
    TeleportPoint& barePoint = *SceneObject::Create("Bare")->AddComponent<TeleportPoint>();
    barePoint.Highlight(true);
    barePoint.Highlight(false);
    barePoint.SetLocked(true);
    barePoint.Highlight(true);
    barePoint.SetAlpha(/*tintOpacity=*/0.25f, /*opacityShare=*/1);
    app->RunFrame();
    EXPECT_TRUE(barePoint.locked);
}

}  // namespace Telvo::APPFramework::InputSDK
