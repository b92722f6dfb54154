#include "client/player/control/PlayerSetting.h"
#include "client/player/gestures/TouchPadEvent.h"
#include "client/player/laser/ControllerLaserPointer.h"
#include "client/player/laser/EventSystemGUIProvider.h"
#include "client/player/laser/LaserStretchable.h"
#include "client/player/laser/VRInputModule.h"
#include "client/player/rig/Draggable.h"
#include "engine/render/SheetStack.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Selectable.h"
#include "tests/client/player/rig/RigTest.h"

namespace Telvo::APPFramework::InputSDK {

/// An object that notes in `heard` what lasers do to it.
class Bell : public Teleport {
public:
    Lines heard;

    void OnTriggerDown(GazeType type) override { Say("down", type); }
    void OnTriggerUp(GazeType type) override { Say("up", type); }
    void OnTriggerClick(GazeType type) override { Say("click", type); }
    void OnBeginDrag(GazeType type) override { Say("begin", type); }
    void OnEndDrag(GazeType type) override { Say("end", type); }
    using Teleport::OnGazeEnter;
    using Teleport::OnGazeExit;
    bool OnGazeEnter() override { return heard.emplace_back("enter"), true; }
    void OnGazeExit() override { heard.emplace_back("exit"); }
    Lines TakeEvents() { return std::exchange(heard, {}); }

private:
    void Say(const char* what, GazeType type) {
        heard.push_back(engine::Format("{0} {1}", what, engine::EnumName(type)));
    }
};

/// A mark for the end of a pointer's ray. Its callbacks throw.
class FailingMark : public VR::PointerEvent {
public:
    void OnPointerStay(SceneObject*, Vector3, bool) override { throw std::runtime_error("on purpose"); }
    void OnPointerClick(SceneObject*) override { throw std::runtime_error("on purpose"); }
};

/// A page that adds up how far a laser drags it.
class Pages : public engine::Component, public engine::ui::DragHandler {
public:
    /// How far the page was dragged to the right, in metres.
    float way = 0;
    void OnDrag(engine::ui::PointerData& data) override { way += data.delta.x; }
};

/// Fixture with a headset and two hands, whose lasers point straight ahead.
class LaserTest : public RigTest {
protected:
    LaserTest() {
        const auto events = engine::ui::EventSystem::Current();
        events->Owner().GetComponent<engine::ui::StandardInputModule>()->SetEnabled(false);
        events->Owner().AddComponent<VRInputModule>();
        Input::Get().SetPose(TrackedNode::Head, {{{0, 1.6f, 0}, {}}});
        Point(TrackedNode::LeftHand, {-0.2f, 1, 0}, {0, 0, 1});
        Point(TrackedNode::RightHand, {0.2f, 1, 0}, {0, 0, 1});
        Input::Get().SetControllers({"Orb Left", "Orb Right"});
        Zuzi::QEL::MetaCore::PlayerSetting::Instance();
        Run(0.1);
    }
    static void Point(TrackedNode hand, Vector3 position, Vector3 direction) {
        Input::Get().SetPose(hand, {{position, Quaternion::LookRotation(direction)}});
    }
    /// Creates a cube of 20 cm in front of a hand: the left one if `side` is -0.2, the right one if it's 0.2.
    template <typename T>
    T& PutBefore(float side, float distance = 2) {
        SceneObject* object = SceneObject::Create("Box");
        object->Transform().SetPosition({side, 1, distance});
        object->AddComponent<engine::BoxCollider>()->SetBox({}, {0.2f, 0.2f, 0.2f});
        T& thing = *object->AddComponent<T>();
        Run(0.1);
        return thing;
    }
    /// Creates a window of one square metre, three metres in front of the right hand.
    static SceneObject* Window() {
        SceneObject* window = SceneObject::Create("Window", nullptr, true);
        const auto canvas = window->AddComponent<engine::ui::Canvas>();
        canvas->SetMode(engine::ui::CanvasMode::World);
        window->AddComponent<engine::ui::GraphicRayCaster>();
        window->AddComponent<VR::AddEventSystemGUI>();
        canvas->Rectangle().SetSize({1, 1});
        window->Transform().SetPosition({0.2f, 1, 3});
        return window;
    }
    /// Holds the trigger for so long, and waits until the release has been reported.
    void PullTrigger(const char* trigger, double seconds) {
        Input::Get().SetNamedButton(trigger, true);
        Run(seconds);
        Input::Get().SetNamedButton(trigger, false);
        Run(0.3);
    }
};

TEST_F(LaserTest, TriggerClicksOnlyWhatItsHandPointsAt) {
    Bell &left = PutBefore<Bell>(-0.2f), &right = PutBefore<Bell>(0.2f);
    EXPECT_EQ(left.TakeEvents(), Lines{"enter"});

    PullTrigger("SelectRight", 0.05);
    EXPECT_EQ(right.TakeEvents(), (Lines{"enter", "down RightHand", "up RightHand", "click RightHand"}));
    EXPECT_EQ(left.TakeEvents(), Lines{});

    // A pull of 0.3 s or more is no click.
    PullTrigger("SelectLeft", 0.5);
    EXPECT_EQ(left.TakeEvents(), (Lines{"down LeftHand", "up LeftHand"}));
}

TEST_F(LaserTest, ShortPullIsClickDespiteLongFrames) {
    Bell& right = PutBefore<Bell>(0.2f);
    right.TakeEvents();

    // A short pull of the trigger is a click, even if a long frame follows.
    Input::Get().SetNamedButton("SelectRight", true);
    app->RunFrame(0.05);
    Input::Get().SetNamedButton("SelectRight", false);
    app->RunFrame(0.05);
    app->RunFrame(0.33);
    EXPECT_EQ(right.TakeEvents(), (Lines{"down RightHand", "up RightHand", "click RightHand"}));

    // A short pull is also a click if the trigger is released during a long frame.
    Input::Get().SetNamedButton("SelectRight", true);
    app->RunFrame(0.05);
    Input::Get().SetNamedButton("SelectRight", false);
    app->RunFrame(0.4);
    Run(0.3);
    EXPECT_EQ(right.TakeEvents(), (Lines{"down RightHand", "up RightHand", "click RightHand"}));
}

TEST_F(LaserTest, EveryFastPullInSlowFramesIsClick) {
    Bell& bell = PutBefore<Bell>(0.2f);
    bell.Owner().AddComponent<VR::Draggable>();
    bell.TakeEvents();

    // The trigger is pulled and released within each frame of 0.15 s.
    for (int i = 0; i < 3; ++i) {
        Input::Get().SetNamedButton("SelectRight", true);
        Input::Get().SetNamedButton("SelectRight", false);
        app->RunFrame(0.15);
    }
    Run(0.3);

    const Lines heard = bell.TakeEvents();
    for (const char* what : {"click RightHand", "begin RightHand", "end RightHand"})
        EXPECT_EQ(std::ranges::count(heard, what), 3) << what;
}

TEST_F(LaserTest, ThrowingPointerMarkDoesntStopClicks) {
    Bell &left = PutBefore<Bell>(-0.2f), &right = PutBefore<Bell>(0.2f);
    // The end of the right hand's ray has a mark whose callbacks throw.
    VR::LaserPointerProvider::GetLaserPointer(GazeType::RightHand)->pointer =
        &SceneObject::Create("Mark")->AddComponent<FailingMark>()->Owner();
    Run(0.1);
    left.TakeEvents();
    right.TakeEvents();

    PullTrigger("SelectRight", 0.05);
    EXPECT_EQ(right.TakeEvents(), (Lines{"down RightHand", "up RightHand", "click RightHand"}));
    PullTrigger("SelectLeft", 0.05);
    EXPECT_EQ(left.TakeEvents(), (Lines{"down LeftHand", "up LeftHand", "click LeftHand"}));
}

TEST_F(LaserTest, WindowInFrontIsClickedThroughObjects) {
    // An object stands between the hand and the window.
    Bell& bell = PutBefore<Bell>(0.2f);
    SceneObject* window = Window();
    SceneObject* box = SceneObject::Create("Button", window, true);
    engine::RectangleTransform::Of(*box)->SetSizeDelta({1, 1});
    box->AddComponent<engine::ui::Image>();
    int clicks = 0;
    box->AddComponent<engine::ui::Button>()->onClick += [&] { ++clicks; };

    // With `inFront`, the window is drawn over all objects, so it also gets the clicks.
    for (const bool inFront : {false, true}) {
        window->GetComponent<engine::ui::Canvas>()->Sheets().inFront = inFront;
        Run(0.1);
        bell.TakeEvents();
        PullTrigger("SelectRight", 0.05);
        EXPECT_EQ(clicks, inFront ? 1 : 0);
        EXPECT_EQ(bell.TakeEvents().empty(), inFront);
    }
}

TEST_F(LaserTest, QuickDragInSlowFramesMovesWholeWay) {
    SceneObject* list = SceneObject::Create("List", Window(), true);
    engine::RectangleTransform::Of(*list)->SetSizeDelta({1, 1});
    list->AddComponent<engine::ui::Image>();
    const auto pages = list->AddComponent<Pages>();
    Run(0.1);

    Input::Get().SetNamedButton("SelectRight", true);
    app->RunFrame(0.12);
    Point(TrackedNode::RightHand, {0.2f, 1, 0}, {0.1f, 0, 1});
    app->RunFrame(0.12);
    Input::Get().SetNamedButton("SelectRight", false);
    app->RunFrame(0.12);

    // The laser turns by 0.1 m per metre, and the window is 3 m away.
    EXPECT_NEAR(pages->way, 0.3f, 0.01f);
}

TEST_F(LaserTest, LostControllerReleasesDraggedObject) {
    Bell& bell = PutBefore<Bell>(0.2f);
    bell.Owner().AddComponent<VR::Draggable>();
    bell.TakeEvents();

    Input::Get().SetNamedButton("SelectRight", true);
    Run(0.1);
    Input::Get().SetControllers({"Orb Left"});
    Run(0.1);
    EXPECT_EQ(bell.TakeEvents(),
              (Lines{"down RightHand", "begin RightHand", "up RightHand", "end RightHand", "exit"}));

    // The controller works as before when it comes back.
    Input::Get().SetNamedButton("SelectRight", false);
    Input::Get().SetControllers({"Orb Left", "Orb Right"});
    Run(0.3);
    PullTrigger("SelectRight", 0.05);
    EXPECT_EQ(bell.TakeEvents(), (Lines{"enter", "down RightHand", "begin RightHand", "up RightHand",
                                        "click RightHand", "end RightHand"}));
}

TEST_F(LaserTest, GazeClicksObjectOnceAfterTwoSeconds) {
    // Without controllers, the user looks straight ahead at the object.
    Input::Get().SetControllers({});
    Run(0.1);
    Bell& bell = PutBefore<Bell>(0);
    bell.Transform().SetPosition({0, 1.6f, 2});

    Run(1.9);
    EXPECT_EQ(bell.TakeEvents(), Lines{"enter"});

    Run(5);
    EXPECT_EQ(bell.TakeEvents(),
              (Lines{"down ReticleCountDown", "up ReticleCountDown", "click ReticleCountDown"}));
}

TEST_F(LaserTest, DraggedObjectFollowsLaserAndStopsAtWall) {
    LaserDraggable& box = PutBefore<LaserDraggable>(0.2f);
    box.Owner().AddComponent<VR::Draggable>();
    box.m_usePhysics = true;
    box.SetEnabled(false);
    box.SetEnabled(true);

    // The wall begins at x = 1.1, so the middle of the box, which is 0.2 m wide, can get to 1.
    SceneObject* wall = SceneObject::Create("Wall");
    wall->Transform().SetPosition({1.2f, 1, 2});
    wall->AddComponent<engine::BoxCollider>()->SetBox({}, {0.2f, 4, 4});

    // The box is 2 m away, so this laser moves it to x = 0.2 + 2 * 0.2.
    Input::Get().SetNamedButton("SelectRight", true);
    Run(0.1);
    Point(TrackedNode::RightHand, {0.2f, 1, 0}, {0.2f, 0, 1});
    Run(0.5);
    EXPECT_NEAR(box.Transform().Position().x, 0.6f, 0.03f);

    // This one points through the wall.
    Point(TrackedNode::RightHand, {0.2f, 1, 0}, {1, 0, 1});
    Run(0.5);
    EXPECT_LT(box.Transform().Position().x, 1.01f);
    EXPECT_GT(box.Transform().Position().x, 0.9f);

    Input::Get().SetNamedButton("SelectRight", false);
    Run(0.3);
}

TEST_F(LaserTest, TwoLasersStretchObject) {
    LaserStretchable& box = PutBefore<LaserStretchable>(0);
    box.GetComponent<engine::BoxCollider>()->SetBox({}, {1, 1, 0.2f});
    Run(0.1);

    // Both lasers hold the box while the distance between the hands grows from 0.4 to 0.8 m.
    for (const char* trigger : {"SelectLeft", "SelectRight"}) Input::Get().SetNamedButton(trigger, true);
    Run(0.1);
    Point(TrackedNode::LeftHand, {-0.4f, 1, 0}, {0, 0, 1});
    Point(TrackedNode::RightHand, {0.4f, 1, 0}, {0, 0, 1});
    Run(0.1);
    EXPECT_NEAR(box.Transform().LocalScale().x, 2, 0.01f);

    for (const char* trigger : {"SelectLeft", "SelectRight"}) Input::Get().SetNamedButton(trigger, false);
    Run(0.5);
    EXPECT_FALSE(box.CanStrech());
}

TEST_F(LaserTest, QuickTouchpadStrokeTurnsPage) {
    TouchPadEvent& pads = *SceneObject::Create("Pads")->AddComponent<TouchPadEvent>();
    Lines heard;
    pads.OnTouch += [&](TouchPadEvent&, GazeType, TouchPadEvent::InteractiveState state,
                        engine::Vector2 way) {
        if (state != TouchPadEvent::InteractiveState::UPDATE)
            heard.push_back(engine::Format("{0} {1}", engine::EnumName(state), std::round(way.x * 10) / 10));
    };
    pads.OnSkim += [&](TouchPadEvent&, GazeType, TouchPadEvent::SkimDirection way) {
        heard.push_back(engine::EnumName(way));
    };

    // Moves a finger over the touchpad. Returns the events, with the finger's way since it went down.
    const auto strokeAndTakeEvents = [&](float from, float to, double seconds) {
        for (double passed = 0; passed <= seconds; passed += 1.0 / 60) {
            const auto part = static_cast<float>(passed / seconds);
            Input::Get().SetAxis("TouchpadXRight", from + (to - from) * part);
            app->RunFrame();
        }
        Input::Get().SetAxis("TouchpadXRight", to);
        app->RunFrame();
        Input::Get().SetAxis("TouchpadXRight", 0);
        app->RunFrame();
        return std::exchange(heard, {});
    };

    // A stroke of 0.4 or more turns the page. LEFT is opposite to the finger's movement to the right.
    // Less than 0.05 isn't even reported.
    app->RunFrame();
    EXPECT_EQ(strokeAndTakeEvents(-0.3f, 0.31f, 0.3), (Lines{"START 0.1", "SKIM 0.6", "LEFT", "END 0"}));
    EXPECT_EQ(strokeAndTakeEvents(0.1f, 0.45f, 0.3), (Lines{"START 0.1", "END 0"}));
    EXPECT_EQ(strokeAndTakeEvents(0.1f, 0.12f, 0.3), Lines{});
}

}  // namespace Telvo::APPFramework::InputSDK
