#include "engine/base/Settings.h"
#include "engine/ui/events/EventSystem.h"
#include "tests/client/player/PlayerTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {
namespace {

using engine::ui::KeyCode;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr float FullStep = 0.165f;

TEST_F(PlayerTest, GoesWhereTheCameraSeesTheStickPoint) {
    EXPECT_EQ(Step({0.005f, 0.005f}), Vector3());
    EXPECT_THAT(TakeHeard(), IsEmpty());
    EXPECT_LT(Distance(Step({0.01f, 0}), {FullStep, 0, 0}), 1e-4f);
    EXPECT_NEAR(walk->CurSpeed(), 5, 1e-3f);
    Frames(1);
    EXPECT_THAT(TakeHeard(), ElementsAre("UserJoyStickMove", "UserJoyStickStop"));

    camera->rotationY = 90;
    Frames(60);
    EXPECT_LT(Distance(Step({0, 1}), {FullStep, 0, 0}), 1e-3f);
}

TEST_F(PlayerTest, TurnsSmoothlyAndLeavesTheCameraInPlace) {
    const engine::Transform& eye = camera->thirdCamera->Transform();
    Step({-1, 0});
    const float turned = rig->Transform().Euler().y;
    EXPECT_GT(turned, 270);
    EXPECT_LT(turned, 340);
    Frames(60);
    EXPECT_NEAR(rig->Transform().Euler().y, 270, 3);
    EXPECT_EQ(eye.Forward(), Vector3::Forward());

    // If other code turns the player, the player keeps that direction.
    rig->Transform().SetEuler({0, 45, 0});
    Frames(60);
    EXPECT_NEAR(rig->Transform().Euler().y, 45, 1e-3f);
}

TEST_F(PlayerTest, GlidesAlongWallsAndStopsBeforeThem) {
    const Ref<SceneObject> wall = Box("Wall", {0, 1, 0.6f}, {20, 2, 0.6f});
    EXPECT_EQ(Step({0, 1}), Vector3()) << "head-on";
    EXPECT_THAT(TakeHeard(), IsEmpty());
    const Vector3 glide = Step({1, 1});
    EXPECT_LT(Distance(glide, {0.0483f, 0, 0}), 1e-3f);

    Box("Wall", {0.7f, 1, 0}, {0.5f, 2, 20});
    EXPECT_EQ(Step({1, 1}), Vector3()) << "in a corner";
    wall->Destroy();
    // The player can't walk over the edge of the floor.
    rig->Transform().SetPosition({0, 0, 19.95f});
    EXPECT_EQ(Step({0, 1}), Vector3());
}

TEST_F(PlayerTest, JumpsAndLandsOnceThereIsGround) {
    app.bus.Post(Topics::PlayerJump);
    EXPECT_THAT(TakeHeard(), IsEmpty()) << "the space may have no floor yet";
    app.bus.Post(Topics::ControlPlayerCollider, true);
    Frames(2);
    TakeHeard();

    Input::Get().SetPose(engine::TrackedNode::Head, engine::TrackedPose{{0, 1.6f, 0}, {}});
    Input::Get().SetKey(KeyCode::Space, true);
    Frames(2);
    Input::Get().SetKey(KeyCode::Space, false);
    EXPECT_THAT(TakeHeard(), IsEmpty()) << "a headset's trigger";
    Input::Get().SetPose(engine::TrackedNode::Head, std::nullopt);
    Frames(1);

    Input::Get().SetKey(KeyCode::Space, true);
    float highest = 0;
    int frames = 0;
    do {
        Frames(1);
        highest = std::max(highest, Height());
    } while (++frames < 100 && !walk->OnGround());
    EXPECT_NEAR(highest, 2.4f, 0.25f);
    EXPECT_NEAR(frames / 30.0f, 0.8f, 0.1f);
    EXPECT_NEAR(Height(), 0, 1e-4f);
    EXPECT_THAT(TakeHeard(), ElementsAre("PlayerJumpStart", "PlayerJumpEnd"));

    app.bus.Post(Topics::PlayerJump);
    Frames(10);
    app.bus.Post(Topics::PlayerJump);
    EXPECT_THAT(TakeHeard(), ElementsAre("PlayerJumpStart")) << "not from the air";
}

TEST_F(PlayerTest, LongFramesNeitherSinkNorLoseIt) {
    app.bus.Post(Topics::ControlPlayerCollider, true);
    Frames(2);
    for (const double frame : {1 / 3.0, 0.25, 0.2}) {
        TakeHeard();
        app.bus.Post(Topics::PlayerJump);
        for (double passed = 0; passed < 1.5; passed += frame) {
            app.RunFrame(frame);
            EXPECT_GT(Height(), -0.05f) << "frames of " << frame << " s";
        }
        EXPECT_THAT(TakeHeard(), ElementsAre("PlayerJumpStart", "PlayerJumpEnd"));
    }
    // A player who gets below the floor is moved back to the last position on the floor.
    Step({1, 0});
    const Vector3 before = rig->Transform().Position();
    app.bus.Post(Topics::PlayerJump);
    Frames(1);
    rig->Transform().SetPosition({0, -5, 0});
    Frames(60);
    EXPECT_LT(Distance(rig->Transform().Position(), before), 0.01f);
}

TEST_F(PlayerTest, ACeilingEndsAJump) {
    Box("Wall", {0, 3, 0}, {4, 0.2f, 4});
    app.bus.Post(Topics::ControlPlayerCollider, true);
    Frames(2);
    app.bus.Post(Topics::PlayerJump);
    float highest = 0;
    for (int i = 0; i < 40; ++i) {
        Frames(1);
        highest = std::max(highest, Height());
    }
    EXPECT_GT(highest, 0.7f);
    EXPECT_LT(highest, 1.3f) << "the head is 1.7 m above the feet";
    EXPECT_TRUE(walk->OnGround());
}

TEST_F(PlayerTest, WithoutItsHeadsetAHeadsetProfileWalksWhereTheHeadLooks) {
    engine::Settings::Get().profile = "headset";
    camera->Remove();
    engine::Transform& head = *rig->GetComponent<APPFramework::InputSDK::Player>()->hmdTransform();
    head.SetEuler({0, 90, 0});
    EXPECT_LT(Distance(Step({0, 1}), {FullStep, 0, 0}), 1e-3f);
    Frames(60);
    EXPECT_NEAR(head.Euler().y, 90, 0.1f) << "the body turns below it";
    // With a real headset, the player walks with the controllers, not with this joystick.
    Input::Get().SetPose(engine::TrackedNode::Head, engine::TrackedPose{});
    EXPECT_EQ(Step({0, 1}), Vector3());
    engine::Settings::Get().profile = "phone";
}

TEST_F(PlayerTest, FallsOffEdgesAndClimbsSteps) {
    Box("Ground", {0, 0.5f, 0}, {1, 1, 1});
    rig->Transform().SetPosition({0, 1, 0.45f});
    Step({0, 1});
    EXPECT_FLOAT_EQ(Height(), 1) << "before the floor is sure";
    app.bus.Post(Topics::ControlPlayerCollider, true);
    Frames(2);
    EXPECT_LT(Height(), 1);
    Frames(20);
    EXPECT_NEAR(Height(), 0, 1e-4f);
    Step({0, -1});
    EXPECT_NEAR(Height(), 1, 1e-4f);

    // Steps on a level floor don't count as landings.
    rig->Transform().SetPosition({5, 0, 5});
    Frames(2);
    TakeHeard();
    for (int i = 0; i < 5; ++i) Step({0.3f, 1});
    EXPECT_THAT(TakeHeard(), testing::Not(testing::Contains("PlayerJumpEnd")));
}

class Field : public engine::Component, public engine::ui::UpdateSelectedHandler {
public:
    void OnUpdateSelected(engine::ui::EventData&) override {}
};

TEST_F(PlayerTest, KeysWalkUnlessSomebodyTypesOrForbidsIt) {
    Input::Get().SetKey(KeyCode('w'), true);
    const auto walks = [this] {
        TakeHeard();
        Frames(2);
        return testing::Value(heard, testing::Contains("UserJoyStickMove"));
    };
    EXPECT_TRUE(walks());
    const auto events = SceneObject::Create("Events")->AddComponent<engine::ui::EventSystem>();
    SceneObject* field = SceneObject::Create("Field");
    field->AddComponent<Field>();
    events->SetSelected(field);
    EXPECT_FALSE(walks());
    events->SetSelected(nullptr);
    for (const auto& [off, on] : {std::pair{Topics::ConferenceDisableAWSD, Topics::ConferenceEnableAWSD},
                                  std::pair{Topics::UIDisablePlayerMove, Topics::UIEnablePlayerMove}}) {
        EXPECT_TRUE(walks());
        app.bus.Post(off);
        TakeHeard();
        Frames(1);
        EXPECT_THAT(TakeHeard(), ElementsAre("UserJoyStickStop")) << off.name;
        EXPECT_FALSE(walks()) << off.name;
        app.bus.Post(on);
    }
    // The player can't walk without an avatar, but can again with a new one.
    avatar->Owner().Destroy();
    EXPECT_FALSE(walks());
    SceneObject::Create("Avatar", rig.Get())->AddComponent<NetworkAvatar>();
    EXPECT_TRUE(walks());
    walk->SetPlayerMoveAndRotateState(false, true);
    EXPECT_EQ(heard.back(), "UserJoyStickStop");
    EXPECT_FALSE(walks());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
