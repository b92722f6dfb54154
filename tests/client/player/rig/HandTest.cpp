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
        Hold(TrackedNode::LeftHand, {-0.3f, 1.2f, 0.4f});
        Hold(TrackedNode::RightHand, {0.3f, 1.2f, 0.4f});
        InputManager::Instance()->SetCurMode(Mode::Hand);
        Run(0.1);
        // While their lasers are on, hands don't touch anything. So turn touching on here.
        for (Hand* hand : {&Left(), &Right()}) hand->SetEnableHandHover(true);
        Run(0.1);
    }
    static void Hold(TrackedNode hand, Vector3 position) { Input::Get().SetPose(hand, {{position, {}}}); }
    /// Returns which hands and which of the head's pointers are active.
    std::string ActivePointers() {
        std::string seen;
        for (Hand* hand : {&Left(), &Right()}) {
            if (hand->Owner().ActiveInHierarchy()) seen += engine::EnumName(hand->gazeType) + " ";
        }
        for (const auto& pointer : HeadController::Instance()->Pointers) {
            if (pointer->Owner().ActiveInHierarchy()) seen += engine::EnumName(pointer->gazeType);
        }
        return seen;
    }
};

TEST_F(HandTest, HandsTouchGraspAndPassOnNearestObject) {
    EXPECT_EQ(ActivePointers(), "Reticle");
    ConnectHands();
    EXPECT_EQ(ActivePointers(), "LeftHand RightHand ");
    EXPECT_EQ(Left().curControllerObject()->Parent(), &Left().Owner());

    // The hand touches the nearer one of two objects, even if the other one was there first.
    Put("Far", {-0.36f, 1.2f, 0.4f});
    Thing& ball = Put("Ball", {-0.32f, 1.2f, 0.4f});
    ball.Owner().AddComponent<Graspable>();
    Run(0.2);
    EXPECT_EQ(TakeHeard(), Lines{"Ball touched by LeftHand"});

    // The left hand grasps the ball, hides its controller, and carries the ball to the right hand.
    Input::Get().SetNamedButton("GraspLeft", true);
    Run(0.2);
    EXPECT_EQ(TakeHeard(),
              (Lines{"Ball held by LeftHand", "Ball left by LeftHand", "Far touched by LeftHand"}));
    EXPECT_FALSE(Left().curControllerObject()->ActiveInHierarchy());
    Hold(TrackedNode::LeftHand, {0.27f, 1.2f, 0.4f});
    Run(0.2);
    EXPECT_EQ(Round(ball.Transform().Position()), "0.27 1.2 0.4");
    EXPECT_EQ(TakeHeard(), (Lines{"Far left by LeftHand", "Ball touched by RightHand"}));

    // The right hand takes the ball, so the empty left hand shows its controller again.
    Input::Get().SetNamedButton("GraspRight", true);
    Run(0.2);
    EXPECT_EQ(TakeHeard(), (Lines{"Ball let go by LeftHand", "Ball held by RightHand",
                                  "Ball touched by LeftHand", "Ball left by RightHand"}));
    EXPECT_TRUE(Left().curControllerObject()->ActiveInHierarchy());

    // When the ball is released, it stays behind in its scene.
    Input::Get().SetNamedButton("GraspRight", false);
    Run(0.2);
    EXPECT_EQ(TakeHeard(), (Lines{"Ball let go by RightHand", "Ball touched by RightHand"}));
    EXPECT_EQ(ball.Owner().Parent(), nullptr);
    EXPECT_FALSE(ball.Owner().SurvivesSceneLoads());

    // A hand disappears with its controller.
    Input::Get().SetControllers({"Orb Left"});
    Run(0.1);
    EXPECT_EQ(ActivePointers(), "LeftHand ");
    EXPECT_EQ(TakeHeard(), Lines{"Ball left by RightHand"});
}

TEST_F(HandTest, InputModeDecidesWhichPointersAreActive) {
    ConnectHands();
    Lines modes;
    InputManager& manager = *InputManager::Instance();
    manager.OnModeChange += [&](Mode mode) { modes.push_back(engine::EnumName(mode)); };

    // The mouse stands for a finger here.
    VR::TouchEventModule& finger = VR::TouchEventModule::Instance();
    Input::Get().PressButton();
    app->RunFrame();
    EXPECT_TRUE(finger.TriggerPressDown(true));

    // The change ends the press, and is reported only once.
    manager.SetCurMode(Mode::Touch);
    manager.SetCurMode(Mode::Touch);
    EXPECT_EQ(ActivePointers(), "Touch");
    EXPECT_FALSE(finger.CurrentTouch());
    EXPECT_EQ(modes, Lines{"Touch"});

    // A disabled manager stores the mode, but activates no pointers.
    manager.SetEnabled(false);
    EXPECT_EQ(ActivePointers(), "");
    manager.SetCurMode(Mode::Hand);
    EXPECT_EQ(ActivePointers(), "");

    manager.SetEnabled(true);
    EXPECT_EQ(ActivePointers(), "LeftHand RightHand ");
    EXPECT_EQ(modes, Lines{"Touch"});
    EXPECT_TRUE(manager.TypeActive(GazeType::LeftHand));
    EXPECT_FALSE(manager.TypeActive(GazeType::LeftHand | GazeType::RightHand));
}

TEST_F(HandTest, HandStacksHeldObjectsAndGivesThemBack) {
    ConnectHands();
    SceneObject* shelf = SceneObject::Create("Shelf");
    Thing& cup = Put("Cup", {5, 1, 0});
    Thing& lid = Put("Lid", {6, 1, 0});
    cup.Owner().SetParent(shelf);

    // The lid covers the cup. ParentToHand alone doesn't move the lid into the hand.
    Left().AttachObject(&cup.Owner(), 0);
    Left().AttachObject(&lid.Owner(), Hand::ParentToHand);
    EXPECT_EQ(TakeHeard(),
              (Lines{"Cup held by LeftHand", "Cup covered in LeftHand", "Lid held by LeftHand"}));
    EXPECT_EQ(Round(lid.Transform().Position()), "6 1 0");
    Left().DetachObject(&lid.Owner());
    EXPECT_EQ(TakeHeard(), (Lines{"Lid let go by LeftHand", "Cup on top in LeftHand"}));

    // A hand takes an object from the other one, and lets go of what it held itself.
    Right().AttachObject(&lid.Owner());
    Right().AttachObject(&cup.Owner());
    EXPECT_EQ(TakeHeard(), (Lines{"Lid held by RightHand", "Cup let go by LeftHand",
                                  "Lid let go by RightHand", "Cup held by RightHand"}));

    // A released object returns to its parent.
    Right().DetachObject(&cup.Owner());
    EXPECT_EQ(cup.Owner().Parent(), shelf);

    // If the held object is destroyed, the hand holds its controller again. The fixture's controller has a
    // scale of 2.
    Right().AttachObject(&cup.Owner());
    cup.Owner().Destroy();
    EXPECT_EQ(Right().currentAttachedObject(), nullptr);
    Run(0.1);
    EXPECT_EQ(Right().currentAttachedObject(), Right().curControllerObject());
    EXPECT_EQ(Right().curControllerObject()->Transform().LocalScale(), Vector3(2, 2, 2));
}

TEST_F(HandTest, HandNearFloorTouchesObjectOnIt) {
    ConnectHands();
    Put("Coin", {-0.3f, 0.05f, 0.4f});
    // Less than 0.5 m above the floor, a hand reaches further down.
    struct {
        float height;
        bool reached;
    } cases[] = {{0.6f, false}, {0.35f, true}};
    for (const auto& [height, reached] : cases) {
        Hold(TrackedNode::LeftHand, {-0.3f, height, 0.4f});
        Run(0.2);
        EXPECT_EQ(Left().hoveringGameObject() != nullptr, reached) << height;
    }

    // A hand without size touches nothing.
    Left().Transform().SetLocalScale({});
    Run(0.2);
    EXPECT_EQ(Left().hoveringGameObject(), nullptr);
}

TEST_F(HandTest, FrozenHandsKeepPlaceAndReportNoInput) {
    ConnectHands();
    MotionController& hands = *MotionController::Instance();

    // Before, each hand reports its own buttons. A single button such as SelectRight belongs to no hand.
    Input::Get().SetNamedButton("SelectRight", true);
    Input::Get().SetAxis("TouchpadXLeft", 0.3f);
    Input::Get().SetAxis("TouchpadYLeft", 0.3f);
    app->RunFrame();
    EXPECT_TRUE(hands.GetButtonDown(KeyEnums::Select));
    EXPECT_TRUE(hands.GetButton(GazeType::RightHand, KeyEnums::Select));
    EXPECT_FALSE(hands.GetButton(GazeType::LeftHand, KeyEnums::Select));
    EXPECT_FALSE(hands.GetButton(GazeType::Mouse, KeyEnums::Select));
    EXPECT_TRUE(hands.GetButton(GazeType::Mouse, KeyEnums::SelectRight));

    // The finger is 0.42 from the middle of the touchpad.
    using Area = VR::TouchpadAreaEnums;
    EXPECT_EQ(hands.GetTouchpadArea(VR::AxisEnums::TouchpadLeft, 0), Area::Front);
    EXPECT_EQ(hands.GetTouchpadArea(VR::AxisEnums::TouchpadLeft, 0.5f), Area::None);

    // Frozen hands report nothing, and don't follow their controllers.
    hands.SetFreezed(true);
    Hold(TrackedNode::LeftHand, {0, 2, 0});
    app->RunFrame();
    EXPECT_FALSE(hands.GetButton(KeyEnums::SelectRight));
    EXPECT_EQ(hands.GetTouchpadArea(VR::AxisEnums::TouchpadLeft, 0), Area::None);
    EXPECT_EQ(Round(Left().Transform().Position()), "-0.3 1.2 0.4");
}

}  // namespace Telvo::APPFramework::InputSDK
