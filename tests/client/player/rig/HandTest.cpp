#include "client/player/rig/HeadController.h"
#include "client/player/rig/TouchEventModule.h"
#include "tests/client/player/rig/RigTest.h"

namespace Telvo::APPFramework::InputSDK {

using Mode = InputManager::Mode;
using VR::KeyEnums;

/// An object that a touching hand picks up when its grasp button is pressed, and drops when the button is
/// released.
class Graspable : public Teleport {
public:
    void OnHoverStay(GazeType type) override {
        if (Hands().GetButtonDown(type, KeyEnums::Grasp)) Hands().GetHand(type)->AttachObject(&Owner());
    }
    void OnAttachStay(GazeType type) override {
        if (Hands().GetButtonUp(type, KeyEnums::Grasp)) Hands().GetHand(type)->DetachObject(&Owner());
    }

private:
    static MotionController& Hands() { return *MotionController::Instance(); }
};

class HandTest : public RigTest {
protected:
    /// Connects two controllers in front of the user, and lets the hands touch objects.
    void ConnectHands() {
        Input::Get().SetControllers({"Orb Left", "Orb Right", "Pedals"});
        MoveHand(TrackedNode::LeftHand, {-0.3f, 1.2f, 0.4f});
        MoveHand(TrackedNode::RightHand, {0.3f, 1.2f, 0.4f});
        InputManager::Instance()->SetCurMode(Mode::Hand);
        Run(0.1);
        // While their lasers are on, hands don't touch anything. So turn touching on here.
        for (Hand* hand : {&LeftHand(), &RightHand()}) hand->SetEnableHandHover(true);
        Run(0.1);
    }
    static void MoveHand(TrackedNode hand, Vector3 position) { Input::Get().SetPose(hand, {{position, {}}}); }
    /// Returns which hands and which of the head's pointers are active.
    Lines ActivePointers() {
        Lines active;
        for (Hand* hand : {&LeftHand(), &RightHand()}) {
            if (hand->Owner().ActiveInHierarchy()) active.push_back(engine::EnumName(hand->gazeType));
        }
        for (const auto& pointer : HeadController::Instance()->Pointers) {
            if (pointer->Owner().ActiveInHierarchy()) active.push_back(engine::EnumName(pointer->gazeType));
        }
        return active;
    }
};

TEST_F(HandTest, HandsTouchGraspAndPassOnNearestObject) {
    EXPECT_EQ(ActivePointers(), Lines{"Reticle"});
    ConnectHands();
    EXPECT_EQ(ActivePointers(), (Lines{"LeftHand", "RightHand"}));
    EXPECT_EQ(LeftHand().curControllerObject()->Parent(), &LeftHand().Owner());

    // The hand touches the nearer one of two objects, even if the other one was there first.
    AddBall("FarBall", {-0.36f, 1.2f, 0.4f});
    Thing& ball = AddBall("Ball", {-0.32f, 1.2f, 0.4f});
    ball.Owner().AddComponent<Graspable>();
    Run(0.2);
    EXPECT_EQ(TakeEvents(), Lines{"LeftHand touches Ball"});

    // The hand shows the ball instead of its controller, and carries it to the right hand.
    Input::Get().SetNamedButton("GraspLeft", true);
    Run(0.2);
    EXPECT_EQ(TakeEvents(),
              (Lines{"LeftHand holds Ball", "LeftHand stops touching Ball", "LeftHand touches FarBall"}));
    EXPECT_FALSE(LeftHand().curControllerObject()->ActiveInHierarchy());
    MoveHand(TrackedNode::LeftHand, {0.27f, 1.2f, 0.4f});
    Run(0.2);
    EXPECT_EQ(Round(ball.Transform().Position()), "0.27 1.2 0.4");
    EXPECT_EQ(TakeEvents(), (Lines{"LeftHand stops touching FarBall", "RightHand touches Ball"}));

    // The right hand takes the ball, so the left one shows its controller again.
    Input::Get().SetNamedButton("GraspRight", true);
    Run(0.2);
    EXPECT_EQ(TakeEvents(), (Lines{"LeftHand releases Ball", "RightHand holds Ball", "LeftHand touches Ball",
                                   "RightHand stops touching Ball"}));
    EXPECT_TRUE(LeftHand().curControllerObject()->ActiveInHierarchy());

    // The released ball belongs to its scene again, not to the rig, which survives scene loads.
    Input::Get().SetNamedButton("GraspRight", false);
    Run(0.2);
    EXPECT_EQ(TakeEvents(), (Lines{"RightHand releases Ball", "RightHand touches Ball"}));
    EXPECT_EQ(ball.Owner().Parent(), nullptr);
    EXPECT_FALSE(ball.Owner().SurvivesSceneLoads());

    // A hand disappears with its controller.
    Input::Get().SetControllers({"Orb Left"});
    Run(0.1);
    EXPECT_EQ(ActivePointers(), Lines{"LeftHand"});
    EXPECT_EQ(TakeEvents(), Lines{"RightHand stops touching Ball"});
}

TEST_F(HandTest, InputModeDecidesWhichPointersAreActive) {
    ConnectHands();
    Lines modes;
    InputManager& manager = *InputManager::Instance();
    manager.OnModeChange += [&](Mode mode) { modes.push_back(engine::EnumName(mode)); };

    // The mouse acts as a finger here.
    VR::TouchEventModule& touches = VR::TouchEventModule::Instance();
    Input::Get().PressButton();
    app->RunFrame();
    EXPECT_TRUE(touches.TriggerPressDown(/*useMouse=*/true));

    // The change ends the touch, and is reported only once.
    manager.SetCurMode(Mode::Touch);
    manager.SetCurMode(Mode::Touch);
    EXPECT_EQ(ActivePointers(), Lines{"Touch"});
    EXPECT_FALSE(touches.CurrentTouch());
    EXPECT_EQ(modes, Lines{"Touch"});

    // A disabled manager stores the mode, but activates no pointers.
    manager.SetEnabled(false);
    EXPECT_EQ(ActivePointers(), Lines{});
    manager.SetCurMode(Mode::Hand);
    EXPECT_EQ(ActivePointers(), Lines{});
    manager.SetEnabled(true);
    EXPECT_EQ(ActivePointers(), (Lines{"LeftHand", "RightHand"}));
    EXPECT_EQ(modes, Lines{"Touch"});

    // TypeActive() only accepts a single pointer.
    EXPECT_TRUE(manager.TypeActive(GazeType::LeftHand));
    EXPECT_FALSE(manager.TypeActive(GazeType::LeftHand | GazeType::RightHand));
}

TEST_F(HandTest, HandStacksHeldObjectsAndGivesThemBack) {
    ConnectHands();
    SceneObject* shelf = SceneObject::Create("Shelf");
    Thing& cup = AddBall("Cup", {5, 1, 0});
    Thing& lid = AddBall("Lid", {6, 1, 0});
    cup.Owner().SetParent(shelf);
    constexpr uint32_t DefaultFlags = 0;
    LeftHand().AttachObject(&cup.Owner(), DefaultFlags);
    EXPECT_EQ(cup.Owner().Parent(), &LeftHand().Owner());

    // Without further flags, the hand doesn't release the cup, and the lid stays where it is.
    LeftHand().AttachObject(&lid.Owner(), Hand::ParentToHand);
    EXPECT_EQ(TakeEvents(), (Lines{"LeftHand holds Cup", "LeftHand covers Cup", "LeftHand holds Lid"}));
    EXPECT_EQ(Round(lid.Transform().Position()), "6 1 0");
    LeftHand().DetachObject(&lid.Owner());
    EXPECT_EQ(TakeEvents(), (Lines{"LeftHand releases Lid", "LeftHand uncovers Cup"}));

    // A hand takes an object from the other one, and releases what it held itself.
    RightHand().AttachObject(&lid.Owner());
    RightHand().AttachObject(&cup.Owner());
    EXPECT_EQ(TakeEvents(), (Lines{"RightHand holds Lid", "LeftHand releases Cup", "RightHand releases Lid",
                                   "RightHand holds Cup"}));

    // A released object returns to its parent.
    RightHand().DetachObject(&cup.Owner());
    EXPECT_EQ(cup.Owner().Parent(), shelf);

    // If the held object is destroyed, the hand holds its controller again, whose model has a scale of 2.
    RightHand().AttachObject(&cup.Owner());
    cup.Owner().Destroy();
    EXPECT_EQ(RightHand().currentAttachedObject(), nullptr);
    Run(0.1);
    EXPECT_EQ(RightHand().currentAttachedObject(), RightHand().curControllerObject());
    EXPECT_EQ(RightHand().curControllerObject()->Transform().LocalScale(), Vector3(2, 2, 2));
}

TEST_F(HandTest, HandNearFloorTouchesObjectOnIt) {
    ConnectHands();
    AddBall("Coin", {-0.3f, 0.05f, 0.4f});
    // Less than 0.5 m above the floor, a hand reaches further down.
    MoveHand(TrackedNode::LeftHand, {-0.3f, 0.6f, 0.4f});
    Run(0.2);
    EXPECT_EQ(TakeEvents(), Lines{});
    MoveHand(TrackedNode::LeftHand, {-0.3f, 0.35f, 0.4f});
    Run(0.2);
    EXPECT_EQ(TakeEvents(), Lines{"LeftHand touches Coin"});

    // A hand without size touches nothing.
    LeftHand().Transform().SetLocalScale({});
    Run(0.2);
    EXPECT_EQ(TakeEvents(), Lines{"LeftHand stops touching Coin"});
}

TEST_F(HandTest, HandsReportTheirInputUntilTheyFreeze) {
    ConnectHands();
    MotionController& hands = *MotionController::Instance();
    Input::Get().SetNamedButton("SelectRight", true);
    Input::Get().SetAxis("TouchpadXLeft", 0.3f);
    Input::Get().SetAxis("TouchpadYLeft", 0.3f);
    app->RunFrame();
    EXPECT_TRUE(hands.GetButton(GazeType::RightHand, KeyEnums::Select));
    EXPECT_FALSE(hands.GetButton(GazeType::LeftHand, KeyEnums::Select));
    EXPECT_FALSE(hands.GetButton(GazeType::Mouse, KeyEnums::Select));
    // Without a hand, Select is the button of either hand. SelectRight names the hand itself.
    EXPECT_TRUE(hands.GetButtonDown(KeyEnums::Select));
    EXPECT_TRUE(hands.GetButton(GazeType::Mouse, KeyEnums::SelectRight));

    // The finger is 0.42 from the middle of the touchpad.
    using Area = VR::TouchpadAreaEnums;
    EXPECT_EQ(hands.GetTouchpadArea(VR::AxisEnums::TouchpadLeft, /*threshold=*/0), Area::Front);
    EXPECT_EQ(hands.GetTouchpadArea(VR::AxisEnums::TouchpadLeft, /*threshold=*/0.5f), Area::None);

    // Frozen hands report nothing, and don't follow their controllers.
    hands.SetFreezed(true);
    MoveHand(TrackedNode::LeftHand, {0, 2, 0});
    app->RunFrame();
    EXPECT_FALSE(hands.GetButton(KeyEnums::SelectRight));
    EXPECT_EQ(hands.GetTouchpadArea(VR::AxisEnums::TouchpadLeft, /*threshold=*/0), Area::None);
    EXPECT_EQ(Round(LeftHand().Transform().Position()), "-0.3 1.2 0.4");
}

}  // namespace Telvo::APPFramework::InputSDK
