#include "client/player/rig/Teleport.h"

#include "client/player/rig/InputController_KeyCode.h"
#include "client/player/rig/TeleportEvents.h"
#include "tests/client/player/rig/RigTest.h"

namespace Telvo::APPFramework::InputSDK {

class TeleportTest : public RigTest {};

TEST_F(TeleportTest, HandLimitDecidesHowManyHandsTouchObject) {
    Thing& thing = AddBall("Lever", {});
    thing.SetHandLimit(1);
    thing.HoverEnter(GazeType::LeftHand);
    thing.HoverEnter(GazeType::RightHand);
    EXPECT_EQ(TakeEvents(), Lines{"LeftHand touches Lever"});

    // When one hand leaves, the other one takes its place.
    thing.HoverExit(GazeType::LeftHand);
    EXPECT_EQ(TakeEvents(), (Lines{"LeftHand stops touching Lever", "RightHand touches Lever"}));

    // A new limit counts for hands that are already there.
    thing.HoverEnter(GazeType::LeftHand);
    thing.SetHandLimit(-1);  // no limit
    EXPECT_EQ(TakeEvents(), Lines{"LeftHand touches Lever"});
    thing.SetHandLimit(0);
    EXPECT_EQ(TakeEvents(), (Lines{"LeftHand stops touching Lever", "RightHand stops touching Lever"}));

    // The left hand leaves while no hand is allowed.
    thing.HoverExit(GazeType::LeftHand);
    thing.SetHandLimit(2);
    EXPECT_EQ(TakeEvents(), Lines{"RightHand touches Lever"});
}

/// An object at which pointers can point (gaze), and which they can touch (hover). `gazes` and `hovers` go up
/// when the first pointer comes, and down when the last one leaves.
class Target : public Teleport {
public:
    using Teleport::OnGazeEnter;
    using Teleport::OnGazeExit;
    using Teleport::OnHoverEnter;
    using Teleport::OnHoverExit;
    bool OnGazeEnter() override { return ++gazes, Teleport::OnGazeEnter(); }
    void OnGazeExit() override { --gazes; }
    void OnHoverEnter() override { ++hovers; }
    void OnHoverExit() override { --hovers; }

    int gazes = 0, hovers = 0;
};

TEST_F(TeleportTest, SeveralPointersEnterAndLeaveObjectAsOne) {
    Target& target = *SceneObject::Create("Target")->AddComponent<Target>();
    const auto enter = [&](GazeType type) {
        EXPECT_TRUE(target.OnGazeEnter(type));
        target.OnHoverEnter(type);
    };
    const auto leave = [&](GazeType type) {
        target.OnGazeExit(type);
        target.OnHoverExit(type);
    };

    leave(GazeType::LeftHand);  // has no effect, since it isn't there yet
    enter(GazeType::LeftHand);
    enter(GazeType::RightHand);
    EXPECT_EQ(target.gazes, 1);
    EXPECT_EQ(target.hovers, 1);

    // If both hands point at the object, the left hand's position counts.
    target.OnGazeStay(GazeType::LeftHand, {1, 0, 0});
    target.OnGazeStay(GazeType::RightHand, {2, 0, 0});
    EXPECT_EQ(target.m_intersectionPosition, Vector3(1, 0, 0));

    leave(GazeType::LeftHand);
    leave(GazeType::LeftHand);
    EXPECT_EQ(target.gazes, 1);
    EXPECT_EQ(target.hovers, 1);

    leave(GazeType::RightHand);
    EXPECT_EQ(target.gazes, 0);
    EXPECT_EQ(target.hovers, 0);

    target.disabledAll(true);
    EXPECT_FALSE(target.OnGazeEnter(GazeType::Reticle));
}

TEST_F(TeleportTest, BackButtonIsPressedByKeyOfEitherHand) {
    using VR::KeyEnums;
    auto& keys = *SceneObject::Create("Keys")->AddComponent<InputController_KeyCode>();
    EXPECT_FALSE(keys.GetButton(KeyEnums::Back));

    // Only the right hand's button gets a key.
    keys.Codes[size_t(KeyEnums::BackRight)] = engine::ui::KeyCode::F1;
    Input::Get().SetKey(engine::ui::KeyCode::F1, true);
    app->RunFrame();
    EXPECT_TRUE(keys.GetButtonDown(KeyEnums::Back));
    app->RunFrame();
    EXPECT_FALSE(keys.GetButtonDown(KeyEnums::Back));
    EXPECT_TRUE(keys.GetButton(KeyEnums::Back));

    // The others have no key, or don't exist.
    for (const KeyEnums button :
         {KeyEnums::BackLeft, KeyEnums::X, KeyEnums::KeyCount, KeyEnums(-1), KeyEnums(99)})
        EXPECT_FALSE(keys.GetButton(button)) << int(button);
}

TEST(TeleportEvents, EventCallsListenerOnceAndOnlyWhileEnabled) {
    TeleportEvents::Event<int, float> event;
    std::vector<std::pair<int, float>> received;
    TeleportEvents::Action<int, float> listener(event, [&](int a, float b) { received.emplace_back(a, b); });
    event.Send(1, 0.5f);
    listener.SetEnabled(true);
    listener.SetEnabled(true);
    event.Send(2, 0.5f);
    listener.SetEnabled(false);
    event.Send(3, 0.5f);
    EXPECT_THAT(received, testing::ElementsAre(std::pair(2, 0.5f)));
}

}  // namespace Telvo::APPFramework::InputSDK
