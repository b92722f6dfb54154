#include "engine/base/Settings.h"
#include "engine/ui/events/EventSystem.h"
#include "tests/client/player/PlayerTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {
namespace {

using engine::ui::KeyCode;
using testing::ElementsAre;
using testing::IsEmpty;

/// How far the player walks in a frame of 1/30 s: at 0.99 times the speed of 5 m/s.
constexpr float FullStep = 0.165f;

TEST_F(PlayerTest, StickWalksRelativeToCamera) {
    // Pushes below 0.01 are too small to walk.
    EXPECT_EQ(WalkOneFrame({0.005f, 0.005f}), Vector3());
    EXPECT_THAT(TakeHeard(), IsEmpty());

    // Any larger push walks at full speed.
    EXPECT_LT(Distance(WalkOneFrame({0.01f, 0}), {FullStep, 0, 0}), 1e-4f);
    EXPECT_NEAR(walk->CurSpeed(), 5, 1e-3f);
    RunFrames(1);
    EXPECT_THAT(TakeHeard(), ElementsAre("UserJoyStickMove", "UserJoyStickStop"));

    // After the camera has turned right, forward is along the x axis.
    camera->rotationY = 90;
    RunFrames(60);
    EXPECT_LT(Distance(WalkOneFrame({0, 1}), {FullStep, 0, 0}), 1e-3f);
}

TEST_F(PlayerTest, WalkingLeftTurnsPlayerGraduallyButNotCamera) {
    const engine::Transform& eye = camera->thirdCamera->Transform();

    // The player faces 0 degrees, and turns to 270 degrees by the shorter way.
    WalkOneFrame({-1, 0});
    const float turned = rig->Transform().Euler().y;
    EXPECT_GT(turned, 270);
    EXPECT_LT(turned, 340);

    RunFrames(60);
    EXPECT_NEAR(rig->Transform().Euler().y, 270, 3);
    EXPECT_EQ(eye.Forward(), Vector3::Forward());
}

TEST_F(PlayerTest, TurnByOtherCodeIsKept) {
    WalkOneFrame({-1, 0});
    RunFrames(60);

    rig->Transform().SetEuler({0, 45, 0});
    RunFrames(60);
    EXPECT_NEAR(rig->Transform().Euler().y, 45, 1e-3f);
}

TEST_F(PlayerTest, WallsAndFloorEdgesStopPlayer) {
    const Ref<SceneObject> wall = Box("Wall", {0, 1, 0.6f}, {20, 2, 0.6f});
    // The player walks straight against the wall.
    EXPECT_EQ(WalkOneFrame({0, 1}), Vector3());
    EXPECT_THAT(TakeHeard(), IsEmpty());

    // At 45 degrees, the player slides along the wall by (1 - cos 45 degrees) of a full step.
    const Vector3 glide = WalkOneFrame({1, 1});
    EXPECT_LT(Distance(glide, {0.0483f, 0, 0}), 1e-3f);

    // A second wall makes a corner.
    Box("Wall", {0.7f, 1, 0}, {0.5f, 2, 20});
    EXPECT_EQ(WalkOneFrame({1, 1}), Vector3());

    // The floor ends at 20 m. The player can't walk over its edge.
    wall->Destroy();
    rig->Transform().SetPosition({0, 0, 19.95f});
    EXPECT_EQ(WalkOneFrame({0, 1}), Vector3());
}

TEST_F(PlayerTest, JumpNeedsFloorBelowFeet) {
    // The space may have no floor yet.
    app.bus.Post(Topics::PlayerJump);
    EXPECT_THAT(TakeHeard(), IsEmpty());

    ConfirmFloor();
    app.bus.Post(Topics::PlayerJump);
    RunFrames(10);
    // The player is in the air now, so the second jump is refused.
    app.bus.Post(Topics::PlayerJump);
    EXPECT_THAT(TakeHeard(), ElementsAre("PlayerJumpStart"));
}

TEST_F(PlayerTest, SpaceKeyJumpsOnlyWithoutHeadset) {
    ConfirmFloor();

    // With a headset, Space is the lasers' trigger.
    Input::Get().SetPose(engine::TrackedNode::Head, engine::TrackedPose{{0, 1.6f, 0}, {}});
    Input::Get().SetKey(KeyCode::Space, true);
    RunFrames(2);
    Input::Get().SetKey(KeyCode::Space, false);
    EXPECT_THAT(TakeHeard(), IsEmpty());
    Input::Get().SetPose(engine::TrackedNode::Head, std::nullopt);
    RunFrames(1);

    // Without one, the player jumps 2.4 m high and lands after 0.8 s.
    Input::Get().SetKey(KeyCode::Space, true);
    float highest = 0;
    int frames = 0;
    do {
        RunFrames(1);
        highest = std::max(highest, Height());
    } while (++frames < 100 && !walk->OnGround());
    EXPECT_NEAR(highest, 2.4f, 0.25f);
    EXPECT_NEAR(frames / 30.0f, 0.8f, 0.1f);
    EXPECT_NEAR(Height(), 0, 1e-4f);
    EXPECT_THAT(TakeHeard(), ElementsAre("PlayerJumpStart", "PlayerJumpEnd"));
}

TEST_F(PlayerTest, JumpInLongFramesStaysAboveFloor) {
    ConfirmFloor();
    for (const double frame : {1 / 3.0, 0.25, 0.2}) {
        TakeHeard();
        app.bus.Post(Topics::PlayerJump);
        for (double passed = 0; passed < 1.5; passed += frame) {
            app.RunFrame(frame);
            EXPECT_GT(Height(), -0.05f) << "frames of " << frame << " s";
        }
        EXPECT_THAT(TakeHeard(), ElementsAre("PlayerJumpStart", "PlayerJumpEnd"));
    }
}

TEST_F(PlayerTest, PlayerBelowFloorReturnsToLastPlaceOnIt) {
    ConfirmFloor();
    WalkOneFrame({1, 0});
    const Vector3 before = rig->Transform().Position();

    // During a jump, put the player below the floor.
    app.bus.Post(Topics::PlayerJump);
    RunFrames(1);
    rig->Transform().SetPosition({0, -5, 0});
    RunFrames(60);
    EXPECT_LT(Distance(rig->Transform().Position(), before), 0.01f);
}

TEST_F(PlayerTest, CeilingLimitsJumpHeight) {
    Box("Wall", {0, 3, 0}, {4, 0.2f, 4});
    ConfirmFloor();

    app.bus.Post(Topics::PlayerJump);
    float highest = 0;
    for (int i = 0; i < 40; ++i) {
        RunFrames(1);
        highest = std::max(highest, Height());
    }

    // The ceiling is 2.9 m above the floor, and the head 1.7 m above the feet.
    EXPECT_GT(highest, 0.7f);
    EXPECT_LT(highest, 1.3f);
    EXPECT_TRUE(walk->OnGround());
}

TEST_F(PlayerTest, HeadsetProfileWithoutHeadsetWalksWhereHeadFaces) {
    engine::Settings::Get().profile = "headset";
    camera->Remove();
    engine::Transform& head = *rig->GetComponent<APPFramework::InputSDK::Player>()->hmdTransform();
    head.SetEuler({0, 90, 0});

    // The head faces along the x axis. It keeps doing so while the body turns below it.
    EXPECT_LT(Distance(WalkOneFrame({0, 1}), {FullStep, 0, 0}), 1e-3f);
    RunFrames(60);
    EXPECT_NEAR(head.Euler().y, 90, 0.1f);

    // With a real headset, the player walks with the controllers, not with this joystick.
    Input::Get().SetPose(engine::TrackedNode::Head, engine::TrackedPose{});
    EXPECT_EQ(WalkOneFrame({0, 1}), Vector3());
    engine::Settings::Get().profile = "phone";
}

TEST_F(PlayerTest, PlayerFallsOffBlockAndStepsBackOntoIt) {
    // The player stands near the edge of a block of 1 m.
    Box("Ground", {0, 0.5f, 0}, {1, 1, 1});
    rig->Transform().SetPosition({0, 1, 0.45f});

    // As long as the floor may be missing, the player doesn't fall.
    WalkOneFrame({0, 1});
    EXPECT_FLOAT_EQ(Height(), 1);

    ConfirmFloor();
    EXPECT_LT(Height(), 1);
    RunFrames(20);
    EXPECT_NEAR(Height(), 0, 1e-4f);

    WalkOneFrame({0, -1});
    EXPECT_NEAR(Height(), 1, 1e-4f);
}

TEST_F(PlayerTest, WalkingOnLevelFloorReportsNoLanding) {
    rig->Transform().SetPosition({5, 0, 5});
    ConfirmFloor();

    for (int i = 0; i < 5; ++i) WalkOneFrame({0.3f, 1});
    EXPECT_THAT(TakeHeard(), testing::Not(testing::Contains("PlayerJumpEnd")));
}

class Field : public engine::Component, public engine::ui::UpdateSelectedHandler {
public:
    void OnUpdateSelected(engine::ui::EventData&) override {}
};

TEST_F(PlayerTest, WalkKeyWorksUnlessTypingOrForbidden) {
    Input::Get().SetKey(KeyCode('w'), true);
    const auto runAndSeeWalk = [this] {
        TakeHeard();
        RunFrames(2);
        return testing::Value(heard, testing::Contains("UserJoyStickMove"));
    };
    EXPECT_TRUE(runAndSeeWalk());

    // The key types text while a text field is selected.
    const auto events = SceneObject::Create("Events")->AddComponent<engine::ui::EventSystem>();
    SceneObject* field = SceneObject::Create("Field");
    field->AddComponent<Field>();
    events->SetSelected(field);
    EXPECT_FALSE(runAndSeeWalk());
    events->SetSelected(nullptr);

    // Topics turn walking off and on again.
    for (const auto& [off, on] : {std::pair{Topics::ConferenceDisableAWSD, Topics::ConferenceEnableAWSD},
                                  std::pair{Topics::UIDisablePlayerMove, Topics::UIEnablePlayerMove}}) {
        EXPECT_TRUE(runAndSeeWalk());
        app.bus.Post(off);
        TakeHeard();
        RunFrames(1);
        EXPECT_THAT(TakeHeard(), ElementsAre("UserJoyStickStop")) << off.name;
        EXPECT_FALSE(runAndSeeWalk()) << off.name;
        app.bus.Post(on);
    }

    // The player can't walk without an avatar, but can again with a new one.
    avatar->Owner().Destroy();
    EXPECT_FALSE(runAndSeeWalk());
    SceneObject::Create("Avatar", rig.Get())->AddComponent<NetworkAvatar>();
    EXPECT_TRUE(runAndSeeWalk());

    // Forbidding walks ends the current one.
    walk->SetPlayerMoveAndRotateState(false, true);
    EXPECT_EQ(heard.back(), "UserJoyStickStop");
    EXPECT_FALSE(runAndSeeWalk());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
