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
    EXPECT_EQ(WalkOneFrame({0.009f, 0.009f}), Vector3());
    EXPECT_THAT(TakeTopics(), IsEmpty());

    // Any larger push walks at full speed.
    EXPECT_LT(Distance(WalkOneFrame({0.01f, 0}), {FullStep, 0, 0}), 1e-4f);
    EXPECT_NEAR(walk->CurSpeed(), 5, 1e-3f);
    RunFrames(1);
    EXPECT_THAT(TakeTopics(), ElementsAre("UserJoyStickMove", "UserJoyStickStop"));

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

TEST_F(PlayerTest, TurnByOtherCodeReplacesTurnByWalking) {
    WalkOneFrame({-1, 0});
    RunFrames(60);
    EXPECT_NEAR(rig->Transform().Euler().y, 270, 3);

    rig->Transform().SetEuler({0, 45, 0});
    RunFrames(60);
    EXPECT_NEAR(rig->Transform().Euler().y, 45, 1e-3f);
}

TEST_F(PlayerTest, WallStopsPlayerOrLetsThemSlide) {
    AddWall(/*middle=*/{0, 1, 0.6f}, /*size=*/{20, 2, 0.6f});  // 0.3 m in front of the player
    EXPECT_EQ(WalkOneFrame({0, 1}), Vector3());
    EXPECT_THAT(TakeTopics(), IsEmpty());

    // At an angle of 45 degrees, the player slides along the wall at 29 % of the full speed.
    EXPECT_LT(Distance(WalkOneFrame({1, 1}), {0.0483f, 0, 0}), 1e-3f);

    // Another wall on the right makes a corner.
    AddWall(/*middle=*/{0.7f, 1, 0}, /*size=*/{0.5f, 2, 20});
    EXPECT_EQ(WalkOneFrame({1, 1}), Vector3());
}

TEST_F(PlayerTest, EdgeOfFloorStopsPlayer) {
    // The floor ends at 20 m.
    rig->Transform().SetPosition({0, 0, 19.95f});
    EXPECT_EQ(WalkOneFrame({0, 1}), Vector3());
}

TEST_F(PlayerTest, JumpNeedsFloorBelowFeet) {
    // The space may have no floor yet.
    app.bus.Post(Topics::PlayerJump);
    EXPECT_THAT(TakeTopics(), IsEmpty());

    ConfirmFloor();
    app.bus.Post(Topics::PlayerJump);
    RunFrames(10);
    // The player is in the air now, so the second jump is refused.
    app.bus.Post(Topics::PlayerJump);
    EXPECT_THAT(TakeTopics(), ElementsAre("PlayerJumpStart"));
}

TEST_F(PlayerTest, SpaceKeyJumpsOnlyWithoutHeadset) {
    ConfirmFloor();
    // With a headset, Space is the lasers' trigger.
    Input::Get().SetPose(engine::TrackedNode::Head, engine::TrackedPose{{0, 1.6f, 0}, {}});
    Input::Get().SetKey(KeyCode::Space, true);
    RunFrames(2);
    EXPECT_THAT(TakeTopics(), IsEmpty());
    Input::Get().SetKey(KeyCode::Space, false);
    Input::Get().SetPose(engine::TrackedNode::Head, std::nullopt);
    RunFrames(1);

    // The jump takes 0.8 s, which are 24 frames.
    Input::Get().SetKey(KeyCode::Space, true);
    EXPECT_NEAR(RunAndGetGreatestHeight(20), 2.4f, 0.25f);
    EXPECT_FALSE(walk->OnGround());
    RunFrames(7);
    EXPECT_TRUE(walk->OnGround());
    EXPECT_NEAR(Height(), 0, 1e-4f);
    EXPECT_THAT(TakeTopics(), ElementsAre("PlayerJumpStart", "PlayerJumpEnd"));
}

TEST_F(PlayerTest, JumpInLongFramesStaysAboveFloor) {
    ConfirmFloor();
    for (const double frameTime : {0.2, 0.25, 1 / 3.0}) {
        SCOPED_TRACE(frameTime);
        TakeTopics();
        app.bus.Post(Topics::PlayerJump);
        for (double passed = 0; passed < 1.5; passed += frameTime) {
            app.RunFrame(frameTime);
            EXPECT_GT(Height(), -0.05f);
        }
        EXPECT_THAT(TakeTopics(), ElementsAre("PlayerJumpStart", "PlayerJumpEnd"));
    }
}

TEST_F(PlayerTest, PlayerBelowFloorReturnsToLastPlaceOnIt) {
    ConfirmFloor();
    WalkOneFrame({1, 0});
    const Vector3 lastPlace = rig->Transform().Position();

    // During a jump, the player gets below the floor, where they would fall forever.
    app.bus.Post(Topics::PlayerJump);
    RunFrames(1);
    rig->Transform().SetPosition({0, -5, 0});
    RunFrames(60);
    EXPECT_LT(Distance(rig->Transform().Position(), lastPlace), 0.01f);
}

TEST_F(PlayerTest, CeilingLimitsJumpHeight) {
    AddWall(/*middle=*/{0, 3, 0}, /*size=*/{4, 0.2f, 4});  // a ceiling, 2.9 m above the floor
    ConfirmFloor();
    app.bus.Post(Topics::PlayerJump);

    // The player is 1.7 m tall, so the feet rise by at most 1.2 m.
    const float height = RunAndGetGreatestHeight(40);
    EXPECT_GT(height, 0.7f);
    EXPECT_LT(height, 1.3f);
    EXPECT_TRUE(walk->OnGround());
}

TEST_F(PlayerTest, HeadsetProfileWithoutHeadsetWalksWhereHeadFaces) {
    engine::Settings::Get().profile = "headset";
    camera->Remove();  // this profile has no third-person camera
    engine::Transform& head = *rig->GetComponent<APPFramework::InputSDK::Player>()->hmdTransform();
    head.SetEuler({0, 90, 0});
    EXPECT_LT(Distance(WalkOneFrame({0, 1}), {FullStep, 0, 0}), 1e-3f);

    // The body turns to the same direction, below the head.
    RunFrames(60);
    EXPECT_NEAR(head.Euler().y, 90, 0.1f);

    // With a real headset, this joystick has no effect.
    Input::Get().SetPose(engine::TrackedNode::Head, engine::TrackedPose{});
    EXPECT_EQ(WalkOneFrame({0, 1}), Vector3());
    engine::Settings::Get().profile = "phone";
}

TEST_F(PlayerTest, PlayerFallsOffBlockAndStepsBackOntoIt) {
    AddFloor(/*middle=*/{0, 0.5f, 0}, /*size=*/{1, 1, 1});
    rig->Transform().SetPosition({0, 1, 0.45f});  // near the edge of this block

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
    // The raycasts for these steps can return slightly different heights of the floor.
    for (int i = 0; i < 5; ++i) WalkOneFrame({0.3f, 1});
    EXPECT_THAT(TakeTopics(), testing::Not(testing::Contains("PlayerJumpEnd")));
}

/// Stands for a text field: while a component of this kind is selected, keys type text.
class Field : public engine::Component, public engine::ui::UpdateSelectedHandler {
public:
    void OnUpdateSelected(engine::ui::EventData&) override {}
};

/// Fixture with a user who holds the key W, which walks forward.
class WalkKeyTest : public PlayerTest {
protected:
    WalkKeyTest() { Input::Get().SetKey(KeyCode('w'), true); }
    /// Runs two frames. Returns whether the player has walked.
    bool Walks() {
        TakeTopics();
        RunFrames(2);
        return testing::Value(topics, testing::Contains("UserJoyStickMove"));
    }
};

TEST_F(WalkKeyTest, KeyDoesntWalkWhileUserTypes) {
    const auto events = SceneObject::Create("Events")->AddComponent<engine::ui::EventSystem>();
    SceneObject* field = SceneObject::Create("Field");
    field->AddComponent<Field>();
    EXPECT_TRUE(Walks());
    events->SetSelected(field);
    EXPECT_FALSE(Walks());
    events->SetSelected(nullptr);
    EXPECT_TRUE(Walks());
}

TEST_F(WalkKeyTest, TopicsTurnWalkingOffAndOn) {
    for (const auto& [off, on] : {std::pair{Topics::ConferenceDisableAWSD, Topics::ConferenceEnableAWSD},
                                  std::pair{Topics::UIDisablePlayerMove, Topics::UIEnablePlayerMove}}) {
        ASSERT_TRUE(Walks());
        app.bus.Post(off);
        TakeTopics();
        RunFrames(1);
        EXPECT_THAT(TakeTopics(), ElementsAre("UserJoyStickStop")) << off.name;
        EXPECT_FALSE(Walks()) << off.name;
        app.bus.Post(on);
        EXPECT_TRUE(Walks()) << on.name;
    }
}

TEST_F(WalkKeyTest, PlayerWithoutAvatarCantWalk) {
    avatar->Owner().Destroy();
    EXPECT_FALSE(Walks());
    SceneObject::Create("Avatar", rig.Get())->AddComponent<NetworkAvatar>();
    EXPECT_TRUE(Walks());
}

TEST_F(WalkKeyTest, ForbiddingWalksEndsCurrentWalk) {
    EXPECT_TRUE(Walks());
    walk->SetPlayerMoveAndRotateState(/*moveState=*/false, /*lookState=*/true);
    EXPECT_EQ(topics.back(), "UserJoyStickStop");
    EXPECT_FALSE(Walks());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
