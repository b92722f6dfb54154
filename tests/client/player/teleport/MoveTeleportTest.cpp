#include "client/player/teleport/TeleportLaserAutoHide.h"
#include "tests/client/player/teleport/TeleportTest.h"

namespace Telvo::APPFramework::InputSDK {

TEST_F(MoveTest, TheFeetGlideToWhereTheArcMetTheFloor) {
    CreateTeleport();
    Press(0, 1);
    Run(0.1);
    EXPECT_TRUE(move->Visible());
    const Vector3 before = Rig().feetPositionGuess();
    Press(0, 0);
    // Aiming again at once doesn't change where the player arrives.
    Point({60, 0, 0});
    Press(0, 1);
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

TEST_F(MoveTest, EveryTeleportThatTheRigCountsEnds) {
    struct {
        const char* name;
        std::function<void()> act;
    } cases[] = {{"a second one meanwhile",
                  [&] {
                      Run(0.2);
                      AimAndLetGo();
                  }},
                 {"a caller takes over",
                  [&] {
                      Run(0.2);
                      move->TeleportPlayerToPosition({1, 0, 1});
                  }},
                 {"a turn comes first", [&] { Press(1, 0); }},
                 {"the hand is gone and comes back",
                  [&] {
                      Run(0.2);
                      Input::Get().SetControllers({"Orb Left"});
                      Run(0.5);
                      Input::Get().SetControllers({"Orb Left", "Orb Right"});
                  }},
                 {"its scene ends", [&] {
                      Run(0.2);
                      move->Owner().Destroy();
                  }}};
    for (const auto& one : cases) {
        CreateTeleport([](MoveTeleport& settings) { settings.teleportFadeTime = 0.05f; });
        AimAndLetGo();
        one.act();
        Press(0, 0);
        Run(1);
        EXPECT_FALSE(Rig().IsTeleporting()) << one.name;
        EXPECT_FALSE(Rig().IsRotating()) << one.name;
        if (move) move->Owner().Destroy();
    }
}

TEST_F(MoveTest, AGlideOnSomethingThatMovesGoesToItsEnd) {
    SceneObject* ferry = SceneObject::Create("Ferry");
    Rig().Owner().SetParent(ferry);
    CreateTeleport();
    const float from = Rig().feetPositionGuess().z;
    AimAndLetGo();
    for (int i = 0; i < 40; ++i) {
        ferry->Transform().SetPosition({0.01f * static_cast<float>(i), 0, 0});
        app->RunFrame(0.01);
    }
    EXPECT_EQ(TakeHeard().back(), "arrived at Floor");
    EXPECT_GT(Rig().feetPositionGuess().z - from, 5);
}

TEST_F(MoveTest, PointsStandForPlacesScenesOrNothing) {
    // Put the point where the arc lands.
    auto& point = Target<TeleportPoint>("Point", {0.2f, 0.1f, 5}, {2, 0.5f, 2});
    CreateTeleport();
    AimAndLetGo();
    Run(0.5);
    EXPECT_EQ(Feet(), "0.2 0.1 5") << "the point's own place";
    Rig().SetFeetPosition({0.2f, 0, 0});
    TakeHeard();

    point.SetLocked(true);
    AimAndLetGo();
    Run(0.5);
    EXPECT_EQ(TakeHeard(), Lines{}) << "a locked one refuses";

    point.SetLocked(false);
    point.teleportType = TeleportPoint::TeleportPointType::SwitchToNewScene;
    AimAndLetGo();
    Run(0.2);
    EXPECT_EQ(TakeHeard(), Lines{}) << "a scene takes 0.3 s";
    Run(0.3);
    EXPECT_EQ(TakeHeard(), Lines{"before Point"});
    EXPECT_EQ(Feet(), "0.2 0 0");
    EXPECT_FALSE(Rig().IsTeleporting());
}

TEST_F(MoveTest, TurnsGoAboutTheFeetOnceASecond) {
    CreateTeleport();
    Run(1);
    const std::string feet = Feet();
    Press(1, 0);
    Run(0.3);
    EXPECT_NEAR(Rig().Transform().Euler().y, 20, 0.01f);
    EXPECT_EQ(Feet(), feet);
    Run(2.2);
    EXPECT_NEAR(Rig().Transform().Euler().y, 60, 0.01f) << "at 0, 1 and 2 s";
    Press(0, 0);
    Press(-1, 0);
    Run(0.3);
    EXPECT_NEAR(Rig().Transform().Euler().y, 40, 0.01f);
    EXPECT_EQ(Feet(), feet);
}

TEST_F(MoveTest, StepsBackNeedRoomAndATarget) {
    CreateTeleport();
    const auto step = [&] {
        Rig().SetFeetPosition({0.2f, 0, 0});
        Press(0, -1);
        Run(0.4);
        Press(0, 0);
        Run(1.1);
        return Feet();
    };
    EXPECT_EQ(step(), "0.2 0 -2");
    SceneObject* wall = SceneObject::Create("Wall");
    const auto box = wall->AddComponent<engine::BoxCollider>();
    box->SetBox({0, 1, -1.5f}, {4, 4, 0.2f});
    EXPECT_EQ(step(), "0.2 0 0") << "a wall";
    wall->AddComponent<IgnoreTeleportTrace>();
    EXPECT_EQ(step(), "0.2 0 -2") << "a wall that doesn't count";
    box->SetBox({0, 0, -2}, {4, 0.5f, 2});
    wall->GetComponent<IgnoreTeleportTrace>()->Remove();
    EXPECT_EQ(step(), "0.2 0 0") << "a thing on the floor";
}

TEST_F(MoveTest, WhatAHandHoldsHasASayOnlyWhileItIsHeld) {
    CreateTeleport();
    Thing& cup = Put("Cup", {5, 1, 0});
    const auto allow = cup.Owner().AddComponent<AllowTeleportWhileAttachedToHand>();
    const auto aims = [&] {
        Press(0, 1);
        Run(0.1);
        const bool shown = move->Visible();
        Press(0, 0);
        Run(0.6);
        return shown;
    };
    Right().AttachObject(&cup.Owner());
    EXPECT_TRUE(aims());
    allow->teleportAllowed = false;
    EXPECT_FALSE(aims());
    Right().DetachObject(&cup.Owner());
    cup.Transform().SetPosition({5, 1, 0});
    Run(0.2);
    EXPECT_TRUE(aims());
}

TEST_F(MoveTest, NothingStaysWhenTheControllerVanishes) {
    CreateTeleport([](MoveTeleport& settings) { settings.Owner().AddComponent<TeleportLaserAutoHide>(); });
    const auto laser = Right().LaserPointer();
    ASSERT_TRUE(laser);
    laser->Owner().SetActive(true);
    Press(0, 1);
    Run(0.1);
    EXPECT_FALSE(laser->Owner().Active()) << "the arc takes its place";
    EXPECT_TRUE(Right().hoverLocked());

    Input::Get().SetControllers({"Orb Left"});
    Run(0.2);
    EXPECT_FALSE(move->Visible());
    EXPECT_TRUE(laser->Owner().Active());
    EXPECT_FALSE(Right().hoverLocked());
    Press(0, 0);
    Input::Get().SetControllers({"Orb Left", "Orb Right"});
    Run(0.2);
    TakeHeard();
    AimAndLetGo();
    Run(0.5);
    EXPECT_EQ(TakeHeard(), (Lines{"before Floor", "moved to Floor", "arrived at Floor"}));
}

TEST_F(MoveTest, APointShowsWhatPartsItHas) {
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
    EXPECT_TRUE(icon->Active()) << "a locked one says so when it is aimed at";
    EXPECT_EQ(mesh->SharedMaterial()->name, "Locked (Instance)");
    EXPECT_FLOAT_EQ(mesh->SharedMaterial()->ColourOrDefault("_TintColor").a, 0.25f);
    const Vector3 facing = whole.Find("teleport_marker_lookat_joint")->Transform().Forward();
    EXPECT_GT(engine::Dot(facing, Rig().hmdTransform()->Position() - whole.Transform().Position()), 0);
}

}  // namespace Telvo::APPFramework::InputSDK
