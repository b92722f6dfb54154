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

/// An object that notes in `heard` what lasers do to it, such as "click RightHand". "enter" and "exit" mean
/// that the first laser has reached it and the last one has left it.
class Bell : public Teleport {
public:
    Lines heard;

    void OnTriggerDown(GazeType type) override { Note("down", type); }
    void OnTriggerUp(GazeType type) override { Note("up", type); }
    void OnTriggerClick(GazeType type) override { Note("click", type); }
    void OnBeginDrag(GazeType type) override { Note("begin drag", type); }
    void OnEndDrag(GazeType type) override { Note("end drag", type); }
    using Teleport::OnGazeEnter;
    using Teleport::OnGazeExit;
    bool OnGazeEnter() override { return heard.emplace_back("enter"), true; }
    void OnGazeExit() override { heard.emplace_back("exit"); }
    Lines TakeEvents() { return std::exchange(heard, {}); }

private:
    void Note(const char* what, GazeType type) {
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
    float metresToRight = 0;
    void OnDrag(engine::ui::PointerData& data) override { metresToRight += data.delta.x; }
};

/// Fixture with a headset and two hands, whose lasers point straight ahead.
class LaserTest : public RigTest {
protected:
    static constexpr Vector3 BeforeLeftHand{-0.2f, 1, 2}, BeforeRightHand{0.2f, 1, 2};

    LaserTest() {
        const auto events = engine::ui::EventSystem::Current();
        events->Owner().GetComponent<engine::ui::StandardInputModule>()->SetEnabled(false);
        events->Owner().AddComponent<VRInputModule>();
        Input::Get().SetPose(TrackedNode::Head, {{{0, 1.6f, 0}, {}}});
        PointHand(TrackedNode::LeftHand, {-0.2f, 1, 0}, {0, 0, 1});
        PointHand(TrackedNode::RightHand, {0.2f, 1, 0}, {0, 0, 1});
        Input::Get().SetControllers({"Orb Left", "Orb Right"});
        Zuzi::QEL::MetaCore::PlayerSetting::Instance();
        Run(0.1);
    }
    static void PointHand(TrackedNode hand, Vector3 position, Vector3 direction) {
        Input::Get().SetPose(hand, {{position, Quaternion::LookRotation(direction)}});
    }
    /// Creates a cube of 20 cm with a component of type `T`.
    template <typename T>
    T& AddBox(Vector3 position) {
        SceneObject* object = SceneObject::Create("Box");
        object->Transform().SetPosition(position);
        object->AddComponent<engine::BoxCollider>()->SetBox({}, {0.2f, 0.2f, 0.2f});
        T& thing = *object->AddComponent<T>();
        Run(0.1);
        return thing;
    }
    /// Creates a box that notes what lasers do to it. One of them already points there.
    Bell& AddBell(Vector3 position) {
        Bell& bell = AddBox<Bell>(position);
        EXPECT_EQ(bell.TakeEvents(), Lines{"enter"});
        return bell;
    }
    /// Creates a window of one square metre, three metres in front of the right hand.
    static SceneObject* AddWindow() {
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
    void Click(const char* trigger) { PullTrigger(trigger, 0.05); }
};

TEST_F(LaserTest, TriggerClicksOnlyWhatItsHandPointsAt) {
    Bell &left = AddBell(BeforeLeftHand), &right = AddBell(BeforeRightHand);
    Click("SelectRight");
    EXPECT_EQ(right.TakeEvents(), (Lines{"down RightHand", "up RightHand", "click RightHand"}));
    EXPECT_EQ(left.TakeEvents(), Lines{});

    // A long pull is no click.
    PullTrigger("SelectLeft", 0.5);
    EXPECT_EQ(left.TakeEvents(), (Lines{"down LeftHand", "up LeftHand"}));
}

TEST_F(LaserTest, ShortPullIsClickDespiteLongFrames) {
    Bell& bell = AddBell(BeforeRightHand);
    const Lines click{"down RightHand", "up RightHand", "click RightHand"};

    // A long frame follows the release.
    Input::Get().SetNamedButton("SelectRight", true);
    app->RunFrame(0.05);
    Input::Get().SetNamedButton("SelectRight", false);
    app->RunFrame(0.05);
    app->RunFrame(0.33);
    EXPECT_EQ(bell.TakeEvents(), click);

    // The trigger is released during a long frame.
    Input::Get().SetNamedButton("SelectRight", true);
    app->RunFrame(0.05);
    Input::Get().SetNamedButton("SelectRight", false);
    app->RunFrame(0.4);
    Run(0.3);
    EXPECT_EQ(bell.TakeEvents(), click);
}

TEST_F(LaserTest, EveryFastPullInSlowFramesIsClick) {
    Bell& bell = AddBell(BeforeRightHand);
    bell.Owner().AddComponent<VR::Draggable>();
    // The trigger is pulled and released within each frame.
    for (int i = 0; i < 3; ++i) {
        Input::Get().SetNamedButton("SelectRight", true);
        Input::Get().SetNamedButton("SelectRight", false);
        app->RunFrame(0.15);
    }
    Run(0.3);

    // Since the box can be dragged, each pull also begins and ends a drag.
    const Lines events = bell.TakeEvents();
    for (const char* event : {"click RightHand", "begin drag RightHand", "end drag RightHand"})
        EXPECT_EQ(std::ranges::count(events, event), 3) << event;
}

TEST_F(LaserTest, ThrowingPointerMarkDoesntStopClicks) {
    Bell &left = AddBell(BeforeLeftHand), &right = AddBell(BeforeRightHand);
    // The end of the right hand's laser has a mark whose callbacks throw.
    VR::LaserPointerProvider::GetLaserPointer(GazeType::RightHand)->pointer =
        &SceneObject::Create("Mark")->AddComponent<FailingMark>()->Owner();
    Click("SelectRight");
    EXPECT_EQ(right.TakeEvents(), (Lines{"down RightHand", "up RightHand", "click RightHand"}));
    Click("SelectLeft");
    EXPECT_EQ(left.TakeEvents(), (Lines{"down LeftHand", "up LeftHand", "click LeftHand"}));
}

TEST_F(LaserTest, OnlyWindowInFrontIsClickedThroughObjects) {
    // The bell stands between the hand and a window with a button.
    Bell& bell = AddBell(BeforeRightHand);
    SceneObject* window = AddWindow();
    SceneObject* button = SceneObject::Create("Button", window, true);
    engine::RectangleTransform::Of(*button)->SetSizeDelta({1, 1});
    button->AddComponent<engine::ui::Image>();
    int clicks = 0;
    button->AddComponent<engine::ui::Button>()->onClick += [&] { ++clicks; };
    Run(0.1);
    Click("SelectRight");
    EXPECT_EQ(clicks, 0);
    EXPECT_EQ(bell.TakeEvents(), (Lines{"down RightHand", "up RightHand", "click RightHand"}));

    // Now the window is drawn over all objects.
    window->GetComponent<engine::ui::Canvas>()->Sheets().inFront = true;
    Run(0.1);
    Click("SelectRight");
    EXPECT_EQ(clicks, 1);
    EXPECT_EQ(bell.TakeEvents(), Lines{"exit"});
}

TEST_F(LaserTest, QuickDragInSlowFramesMovesWholeWay) {
    SceneObject* list = SceneObject::Create("List", AddWindow(), true);
    engine::RectangleTransform::Of(*list)->SetSizeDelta({1, 1});
    list->AddComponent<engine::ui::Image>();
    const auto pages = list->AddComponent<Pages>();
    Run(0.1);

    // The whole drag takes three frames. In the second one, the laser turns: it now points 0.1 m further to
    // the right for each metre.
    Input::Get().SetNamedButton("SelectRight", true);
    app->RunFrame(0.12);
    PointHand(TrackedNode::RightHand, {0.2f, 1, 0}, {0.1f, 0, 1});
    app->RunFrame(0.12);
    Input::Get().SetNamedButton("SelectRight", false);
    app->RunFrame(0.12);

    // The window is 3 m away.
    EXPECT_NEAR(pages->metresToRight, 0.3f, 0.01f);
}

TEST_F(LaserTest, LostControllerReleasesDraggedObject) {
    Bell& bell = AddBell(BeforeRightHand);
    bell.Owner().AddComponent<VR::Draggable>();
    Input::Get().SetNamedButton("SelectRight", true);
    Run(0.1);
    Input::Get().SetControllers({"Orb Left"});
    Run(0.1);
    EXPECT_EQ(bell.TakeEvents(), (Lines{"down RightHand", "begin drag RightHand", "up RightHand",
                                        "end drag RightHand", "exit"}));

    // When the controller comes back, it works as before.
    Input::Get().SetNamedButton("SelectRight", false);
    Input::Get().SetControllers({"Orb Left", "Orb Right"});
    Run(0.3);
    Click("SelectRight");
    EXPECT_EQ(bell.TakeEvents(), (Lines{"enter", "down RightHand", "begin drag RightHand", "up RightHand",
                                        "click RightHand", "end drag RightHand"}));
}

TEST_F(LaserTest, GazeClicksObjectOnceAfterTwoSeconds) {
    // Without controllers, the user clicks by looking at an object.
    Input::Get().SetControllers({});
    Run(0.1);
    Bell& bell = AddBell({0, 1.6f, 2});
    Run(1.8);
    EXPECT_EQ(bell.TakeEvents(), Lines{});

    Run(5);
    EXPECT_EQ(bell.TakeEvents(),
              (Lines{"down ReticleCountDown", "up ReticleCountDown", "click ReticleCountDown"}));
}

TEST_F(LaserTest, DraggedObjectFollowsLaserUntilTriggerIsReleased) {
    LaserDraggable& box = AddBox<LaserDraggable>(BeforeRightHand);
    box.Owner().AddComponent<VR::Draggable>();
    Input::Get().SetNamedButton("SelectRight", true);
    Run(0.1);
    // The laser now points 0.2 m further to the right for each metre. The box is 2 m away.
    PointHand(TrackedNode::RightHand, {0.2f, 1, 0}, {0.2f, 0, 1});
    Run(0.5);
    EXPECT_NEAR(box.Transform().Position().x, 0.6f, 0.03f);

    Input::Get().SetNamedButton("SelectRight", false);
    Run(0.3);
    PointHand(TrackedNode::RightHand, {0.2f, 1, 0}, {0, 0, 1});
    Run(0.5);
    EXPECT_NEAR(box.Transform().Position().x, 0.6f, 0.03f);
}

TEST_F(LaserTest, DraggedObjectWithPhysicsStopsAtWall) {
    LaserDraggable& box = AddBox<LaserDraggable>(BeforeRightHand);
    box.Owner().AddComponent<VR::Draggable>();
    box.m_usePhysics = true;
    // The box reads this setting when it's enabled.
    box.SetEnabled(false);
    box.SetEnabled(true);
    // The wall begins at x = 1.1. The box is 0.2 m wide, so its middle can get to 1.
    SceneObject* wall = SceneObject::Create("Wall");
    wall->Transform().SetPosition({1.2f, 1, 2});
    wall->AddComponent<engine::BoxCollider>()->SetBox({}, {0.2f, 4, 4});

    Input::Get().SetNamedButton("SelectRight", true);
    Run(0.1);
    // The laser first points in front of the wall, and then through it.
    PointHand(TrackedNode::RightHand, {0.2f, 1, 0}, {0.2f, 0, 1});
    Run(0.5);
    EXPECT_NEAR(box.Transform().Position().x, 0.6f, 0.03f);
    PointHand(TrackedNode::RightHand, {0.2f, 1, 0}, {1, 0, 1});
    Run(0.5);
    EXPECT_GT(box.Transform().Position().x, 0.9f);
    EXPECT_LT(box.Transform().Position().x, 1.01f);
}

TEST_F(LaserTest, TwoLasersStretchObjectWhileTheyHoldIt) {
    LaserStretchable& box = AddBox<LaserStretchable>({0, 1, 2});
    box.GetComponent<engine::BoxCollider>()->SetBox({}, {1, 1, 0.2f});  // wide enough for both lasers
    Run(0.1);
    for (const char* trigger : {"SelectLeft", "SelectRight"}) Input::Get().SetNamedButton(trigger, true);
    Run(0.1);
    // The distance between the hands grows from 0.4 to 0.8 m.
    PointHand(TrackedNode::LeftHand, {-0.4f, 1, 0}, {0, 0, 1});
    PointHand(TrackedNode::RightHand, {0.4f, 1, 0}, {0, 0, 1});
    Run(0.1);
    EXPECT_NEAR(box.Transform().LocalScale().x, 2, 0.01f);

    for (const char* trigger : {"SelectLeft", "SelectRight"}) Input::Get().SetNamedButton(trigger, false);
    Run(0.5);
    EXPECT_FALSE(box.CanStrech());
}

TEST_F(LaserTest, QuickTouchpadStrokeTurnsPage) {
    TouchPadEvent& pads = *SceneObject::Create("Pads")->AddComponent<TouchPadEvent>();
    Lines events;
    pads.OnTouch += [&](TouchPadEvent&, GazeType, TouchPadEvent::InteractiveState state,
                        engine::Vector2 way) {
        if (state != TouchPadEvent::InteractiveState::UPDATE)
            events.push_back(engine::Format("{0} {1}", engine::EnumName(state), std::round(way.x * 10) / 10));
    };
    pads.OnSkim += [&](TouchPadEvent&, GazeType, TouchPadEvent::SkimDirection direction) {
        events.push_back(engine::Format("turns page {0}", engine::EnumName(direction)));
    };
    // Moves a finger over the touchpad within 0.3 s, from one x to another.
    const auto strokeAndTakeEvents = [&](float from, float to) {
        for (int i = 0; i < 18; ++i) {
            Input::Get().SetAxis("TouchpadXRight", from + (to - from) * static_cast<float>(i) / 18);
            app->RunFrame();
        }
        Input::Get().SetAxis("TouchpadXRight", to);
        app->RunFrame();
        Input::Get().SetAxis("TouchpadXRight", 0);
        app->RunFrame();
        return std::exchange(events, {});
    };
    app->RunFrame();  // starts the component

    // A stroke of 0.4 or more turns the page, in the opposite direction.
    EXPECT_EQ(strokeAndTakeEvents(-0.3f, 0.31f),
              (Lines{"START 0.1", "SKIM 0.6", "turns page LEFT", "END 0"}));
    EXPECT_EQ(strokeAndTakeEvents(0.1f, 0.45f), (Lines{"START 0.1", "END 0"}));
    // A touch that moves by less than 0.05 isn't reported.
    EXPECT_EQ(strokeAndTakeEvents(0.1f, 0.12f), Lines{});
}

}  // namespace Telvo::APPFramework::InputSDK
