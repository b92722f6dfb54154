#include "client/player/rig/Teleport.h"

#include "client/player/rig/InputController_KeyCode.h"
#include "client/player/rig/TeleportEvents.h"
#include "tests/client/player/rig/RigTest.h"

namespace Telvo::APPFramework::InputSDK {

class TeleportTest : public RigTest {
protected:
    Thing& thing = Put("Lever", {});
};

TEST_F(TeleportTest, HandLimitDecidesHowManyHandsTouchObject) {
    thing.SetHandLimit(1);
    thing.HoverEnter(GazeType::LeftHand);
    thing.HoverEnter(GazeType::RightHand);
    EXPECT_EQ(TakeHeard(), Lines{"Lever touched by LeftHand"});

    // When one hand leaves, the other one takes its place.
    thing.HoverExit(GazeType::LeftHand);
    EXPECT_EQ(TakeHeard(), (Lines{"Lever left by LeftHand", "Lever touched by RightHand"}));

    // -1 stands for any number of hands.
    thing.HoverEnter(GazeType::LeftHand);
    thing.SetHandLimit(-1);
    EXPECT_EQ(TakeHeard(), Lines{"Lever touched by LeftHand"});

    thing.SetHandLimit(0);
    EXPECT_EQ(TakeHeard(), (Lines{"Lever left by LeftHand", "Lever left by RightHand"}));

    // Only the right hand is still there when the limit allows hands again.
    thing.HoverExit(GazeType::LeftHand);
    thing.SetHandLimit(2);
    EXPECT_EQ(TakeHeard(), Lines{"Lever touched by RightHand"});
}

/// `gazes` and `hovers` go up when the first pointer reaches the object, and down when the last one leaves
/// it.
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

    // The left hand leaves without having entered, which doesn't count.
    target.OnGazeExit(GazeType::LeftHand);
    target.OnHoverExit(GazeType::LeftHand);

    for (const GazeType type : {GazeType::LeftHand, GazeType::RightHand}) {
        EXPECT_TRUE(target.OnGazeEnter(type));
        target.OnHoverEnter(type);
        EXPECT_EQ(target.gazes, 1);
        EXPECT_EQ(target.hovers, 1);
    }

    // If both hands point at the object, the position is the left hand's.
    target.OnGazeStay(GazeType::LeftHand, {1, 0, 0});
    target.OnGazeStay(GazeType::RightHand, {2, 0, 0});
    EXPECT_EQ(target.m_intersectionPosition, Vector3(1, 0, 0));

    // The left hand leaves twice, which counts once. The object is free when the right hand leaves, too.
    for (const GazeType type : {GazeType::LeftHand, GazeType::LeftHand, GazeType::RightHand}) {
        EXPECT_EQ(target.gazes, 1);
        EXPECT_EQ(target.hovers, 1);
        target.OnGazeExit(type);
        target.OnHoverExit(type);
    }
    EXPECT_EQ(target.gazes, 0);
    EXPECT_EQ(target.hovers, 0);

    target.disabledAll(true);
    EXPECT_FALSE(target.OnGazeEnter(GazeType::Reticle));
}

TEST_F(TeleportTest, BackButtonIsPressedByEitherHandsKey) {
    using VR::KeyEnums;
    auto& keys = *SceneObject::Create("Keys")->AddComponent<InputController_KeyCode>();

    // Buttons have no keys at first.
    EXPECT_FALSE(keys.GetButton(KeyEnums::Back));

    // Only the right hand's button gets a key.
    keys.Codes[size_t(KeyEnums::BackRight)] = engine::ui::KeyCode::F1;
    Input::Get().SetKey(engine::ui::KeyCode::F1, true);
    app->RunFrame();
    EXPECT_TRUE(keys.GetButtonDown(KeyEnums::Back));
    app->RunFrame();
    EXPECT_FALSE(keys.GetButtonDown(KeyEnums::Back));
    EXPECT_TRUE(keys.GetButton(KeyEnums::Back));

    for (const KeyEnums other :
         {KeyEnums::BackLeft, KeyEnums::KeyCount, KeyEnums::X, KeyEnums(-1), KeyEnums(99)})
        EXPECT_FALSE(keys.GetButton(other)) << int(other);
}

TEST_F(TeleportTest, ListenerHearsEventOnceAndOnlyWhileEnabled) {
    TeleportEvents::Event<int, float> event;
    float sum = 0;
    TeleportEvents::Action<int, float> binding(event,
                                               [&](int a, float b) { sum += static_cast<float>(a) * b; });
    TeleportEvents::Action<>& any = binding;

    // Only the second event comes while the listener is enabled: 2 * 1.5.
    event.Send(1, 1);
    any.SetEnabled(true);
    any.SetEnabled(true);
    event.Send(2, 1.5f);
    any.SetEnabled(false);
    event.Send(1, 1);
    EXPECT_EQ(sum, 3);
}

}  // namespace Telvo::APPFramework::InputSDK
