#include "engine/render/Camera.h"
#include "engine/ui/CanvasPart.h"
#include "engine/ui/layout/Layout.h"
#include "engine/ui/widgets/Selectable.h"
#include "tests/engine/ui/UiStage.h"

using namespace engine;
using namespace engine::ui;
using Lines = std::vector<std::string>;

namespace {

Lines g_log;

/// Base class for components that write the events they get to the log.
struct Notes : Component {
    void Note(const char* event) { g_log.push_back(std::string(event) + " " + Owner().Name()); }
};
struct HoverLogger : Notes, EnterHandler, ExitHandler {
    void OnPointerEnter(PointerData&) override { Note("enter"); }
    void OnPointerExit(PointerData&) override { Note("exit"); }
};
struct PressLogger : Notes, DownHandler, UpHandler, ClickHandler {
    void OnPointerDown(PointerData&) override { Note("down"); }
    void OnPointerUp(PointerData&) override { Note("up"); }
    void OnPointerClick(PointerData&) override { Note("click"); }
};
struct DragLogger : Notes, BeginDragHandler, DragHandler, EndDragHandler {
    void OnBeginDrag(PointerData&) override { Note("begin"); }
    void OnDrag(PointerData&) override { Note("drag"); }
    void OnEndDrag(PointerData&) override { Note("end"); }
};
struct DropLogger : Notes, DropHandler {
    void OnDrop(PointerData&) override { Note("drop"); }
};

}  // namespace

/// Each test starts with a panel of 200 x 100 pixels in the screen's lower left corner. Its children `left`
/// and `right` are images that cover one half each. All three log when the pointer enters or leaves them.
/// Tests add components that log more. A line of the log has the event and the object's name: "down left".
class Events : public UiStage {
protected:
    Events() {
        g_log.clear();
        panel = Add<Image>("panel", {0, 0, 200, 100});
        left = Box("left", &panel->Owner(), {0, 0, 100, 100})->AddComponent<Image>();
        right = Box("right", &panel->Owner(), {100, 0, 100, 100})->AddComponent<Image>();
        for (Image* image : {panel, left, right}) image->Owner().AddComponent<HoverLogger>();
    }
    /// Returns what was logged since the last call.
    Lines TakeLog() { return std::exchange(g_log, {}); }
    /// Moves the mouse over `left`, and forgets what that has logged.
    void HoverLeft() {
        input.MoveMouse(OnLeft);
        app->RunFrame();
        TakeLog();
    }
    /// Returns the names of all objects under a position on the screen, from front to back.
    static Lines ListObjectsAt(Vector2 position) {
        PointerData pointer;
        pointer.position = position;
        std::vector<RaycastResult> hits;
        EventSystem::Current()->RaycastAll(pointer, hits);
        Lines names;
        for (const RaycastResult& hit : hits) names.push_back(hit.object->Name());
        return names;
    }

    static constexpr int LeftButton = 0, RightButton = 1;
    /// The middles of the two images on the screen.
    static constexpr Vector2 OnLeft{50, 50}, OnRight{150, 50};
    Image *panel, *left, *right;
};

TEST_F(Events, PointerStaysOnParentWhileItMovesBetweenChildren) {
    // Two images lie side by side on a panel, which is their parent.
    input.MoveMouse(OnLeft);
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"enter left", "enter panel"}));

    input.MoveMouse(OnRight);
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"exit left", "enter right"}));

    right->raycastTarget = false;  // pointers pass through it now, and hit the panel behind it
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"exit right"}));

    input.MoveMouse({300, 200});  // beside the panel
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"exit panel"}));
}

TEST_F(Events, PressIsNoClickIfWindowLosesFocusBeforeRelease) {
    left->Owner().AddComponent<PressLogger>();
    HoverLeft();

    input.PressButton();
    app->RunFrame();
    app->SetFocus(false);
    input.ReleaseButton();
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"down left", "up left"}));  // no "click left"
}

TEST_F(Events, EventGoesToNearestParentThatHandlesItsKind) {
    // The panel is the left image's parent. Only the panel handles presses at first.
    panel->Owner().AddComponent<PressLogger>();
    panel->Owner().AddComponent<DragLogger>();
    HoverLeft();
    Click(OnLeft);
    EXPECT_EQ(TakeLog(), (Lines{"down panel", "up panel", "click panel"}));

    left->Owner().AddComponent<PressLogger>();
    Click(OnLeft);
    EXPECT_EQ(TakeLog(), (Lines{"down left", "up left", "click left"}));

    // The panel still handles drags. Nobody handles drops.
    EXPECT_EQ(FindHandler<DragHandler>(&left->Owner()), &panel->Owner());
    EXPECT_EQ(FindHandler<DropHandler>(&left->Owner()), nullptr);
}

TEST_F(Events, DragEndsWithDropInsteadOfClick) {
    left->Owner().AddComponent<PressLogger>();
    panel->Owner().AddComponent<DragLogger>();  // also for its child, the left image
    right->Owner().AddComponent<DropLogger>();
    Drag(OnLeft, OnRight);
    Lines log = TakeLog();
    std::erase_if(
        log, [](const std::string& line) { return line.starts_with("enter") || line.starts_with("exit"); });
    EXPECT_EQ(log, (Lines{"down left", "begin panel", "up left", "drag panel", "drop right", "end panel"}));

    // A short way is no drag: EventSystem::dragThreshold is 10 pixels.
    Drag(OnLeft, OnLeft + Vector2{3, 0});
    EXPECT_THAT(TakeLog(), testing::Contains("click left"));
}

TEST_F(Events, RightButtonNeitherClicksNorDrags) {
    left->Owner().AddComponent<PressLogger>();
    panel->Owner().AddComponent<DragLogger>();
    HoverLeft();
    input.PressButton(RightButton);
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"down left"}));

    // Meanwhile, the left button clicks as usual.
    input.PressButton(LeftButton);
    app->RunFrame();
    input.ReleaseButton(LeftButton);
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"down left", "up left", "click left"}));

    input.MoveMouse(OnLeft + Vector2{40, 0});  // far enough for a drag
    app->RunFrame();
    input.ReleaseButton(RightButton);
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"up left"}));
}

TEST_F(Events, ReleaseAndNextPressInSameFrameAreBothSent) {
    left->Owner().AddComponent<PressLogger>();
    right->Owner().AddComponent<PressLogger>();
    HoverLeft();
    input.PressButton();
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"down left"}));

    input.ReleaseButton();
    input.MoveMouse(OnRight);
    input.PressButton();
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"up left", "click left", "exit left", "enter right", "down right"}));

    input.ReleaseButton();
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"up right", "click right"}));
}

TEST_F(Events, ClickThatDisablesEventSystemIsHandledOnce) {
    EventSystem& system = *EventSystem::Current();
    const auto button = left->Owner().AddComponent<Button>();
    int clicks = 0;
    button->onClick += [&] {
        ++clicks;
        system.SetEnabled(false);
    };
    Click(OnLeft);
    EXPECT_EQ(clicks, 1);
    EXPECT_EQ(button->State(), SelectionState::Selected);  // and no longer Pressed

    system.SetEnabled(true);
    Click(OnLeft);
    EXPECT_EQ(clicks, 2);
    EXPECT_EQ(button->State(), SelectionState::Selected);
}

TEST_F(Events, QuickPressIsStaleAfterClickHasHiddenButton) {
    // A press is stale if it was probably meant for an object that the last click has hidden. That's a press
    // within 0.5 seconds and 40 pixels of the click.
    left->Owner().AddComponent<Button>()->onClick += [&] { left->Owner().SetActive(false); };
    app->RunFrame();
    const auto isClickStale = [&](float secondsSinceLastClick, Vector2 place) {
        app->RunFrame(secondsSinceLastClick);
        Click(place);
        return EventSystem::Current()->ActiveModule()->PressWasStale();
    };
    EXPECT_FALSE(isClickStale(1, OnLeft));  // hides the button
    EXPECT_TRUE(isClickStale(0.2f, OnLeft + Vector2{2, 0}));
    EXPECT_FALSE(isClickStale(0.1f, OnRight));  // 100 pixels away
    EXPECT_FALSE(isClickStale(0.5f, OnLeft));   // the last click was on the right image, which is still there
}

TEST_F(Events, PressAfterDragIsNotStaleAlthoughDraggedObjectHasDisappeared) {
    panel->Owner().AddComponent<DragLogger>();
    Drag(OnLeft, OnRight);
    left->Owner().SetActive(false);
    Click(OnRight);
    EXPECT_FALSE(EventSystem::Current()->ActiveModule()->PressWasStale());
}

TEST_F(Events, QuickTouchIsStaleAfterTouchHasHiddenButton) {
    left->Owner().AddComponent<Button>()->onClick += [&] { left->Owner().SetActive(false); };
    app->RunFrame();

    constexpr int FirstFinger = 3, SecondFinger = 4;
    input.Touch(FirstFinger, TouchPhase::Began, OnLeft);
    app->RunFrame();
    input.Touch(FirstFinger, TouchPhase::Ended, OnLeft);
    app->RunFrame();  // hides the button

    // The second touch was probably still meant for the button.
    input.Touch(SecondFinger, TouchPhase::Began, OnLeft);
    app->RunFrame();
    EXPECT_TRUE(EventSystem::Current()->ActiveModule()->PressWasStale());
}

TEST_F(Events, FingerCausesSameEventsAsMouse) {
    left->Owner().AddComponent<PressLogger>();
    constexpr int Finger = 3;
    input.Touch(Finger, TouchPhase::Began, OnLeft);
    app->RunFrame();
    EXPECT_TRUE(EventSystem::Current()->IsPointerOver(Finger));

    input.Touch(Finger, TouchPhase::Ended, OnLeft);
    app->RunFrame();
    EXPECT_FALSE(EventSystem::Current()->IsPointerOver(Finger));
    EXPECT_EQ(TakeLog(), (Lines{"enter left", "enter panel", "down left", "up left", "click left",
                                "exit left", "exit panel"}));
}

TEST_F(Events, PointerHitsWhatIsVisibleAndBlocksPointers) {
    EXPECT_EQ(ListObjectsAt(OnLeft), (Lines{"left", "panel"}));  // from front to back
    left->Owner().AddComponent<CanvasGroup>()->blocksPointers = false;
    EXPECT_EQ(ListObjectsAt(OnLeft), (Lines{"panel"}));

    // The clip leaves only a corner of this image visible, 20 x 20 pixels.
    SceneObject* view = Box("view", canvas, {0, 0, 20, 20});
    view->AddComponent<Clip>();
    Box("clipped", view, {0, 0, 100, 100})->AddComponent<Image>();
    EXPECT_EQ(ListObjectsAt(OnLeft), (Lines{"panel"}));
    EXPECT_EQ(ListObjectsAt({10, 10}), (Lines{"clipped", "panel"}));

    SceneObject* innerCanvas = Box("inner", canvas, {0, 0, 20, 20});
    innerCanvas->AddComponent<Canvas>();
    Box("deep", innerCanvas, {0, 0, 20, 20})->AddComponent<Image>();
    EXPECT_EQ(ListObjectsAt({10, 10}), (Lines{"deep", "clipped", "panel"}));
}

/// Each test starts with a camera at (0, 0, -5) that looks at the origin.
class EventsInWorld : public Events {
protected:
    EventsInWorld() {
        camera = SceneObject::Create("Camera")->AddComponent<Camera>().Get();
        camera->Transform().SetPosition({0, 0, -5});
    }
    /// Creates a canvas at this distance from the camera.
    SceneObject* AddCanvas(float distance) {
        SceneObject* object = SceneObject::Create("Sign", nullptr, true);
        const auto world = object->AddComponent<Canvas>();
        world->SetMode(CanvasMode::World);
        world->camera = camera;
        object->AddComponent<GraphicRayCaster>();
        object->Transform().SetPosition({0, 0, distance - 5});
        return object;
    }
    /// Adds an image that is this much nearer to the camera than its canvas.
    static void AddImage(const char* name, SceneObject* parent, float nearer = 0) {
        SceneObject* object = SceneObject::Create(name, parent, true);
        object->AddComponent<Image>();
        object->Transform().SetLocalPosition({0, 0, -nearer});
    }
    /// Returns what a pointer hits on one canvas.
    static std::vector<RaycastResult> CastOnCanvas(SceneObject& sign, Vector2 position) {
        PointerData pointer;
        pointer.position = position;
        std::vector<RaycastResult> hits;
        sign.GetComponent<GraphicRayCaster>()->Cast(pointer, hits);
        return hits;
    }

    static constexpr Vector2 ScreenMiddle{200, 150};  // shows the origin
    Camera* camera;
};

TEST_F(EventsInWorld, PointerHitsCanvasOnlyFromInFront) {
    SceneObject* sign = AddCanvas(/*distance=*/5);  // metres from the camera
    AddImage("Face", sign);
    sign->Transform().SetLocalScale(Vector3::One() * 0.01f);  // the image is a metre wide now

    const std::vector<RaycastResult> hits = CastOnCanvas(*sign, ScreenMiddle);
    ASSERT_EQ(hits.size(), 1u);
    EXPECT_NEAR(hits[0].distance, 5 - camera->nearPlane, 1e-4f);
    EXPECT_EQ(hits[0].worldPosition, (Vector3{0, 0, 0}));
    EXPECT_EQ(hits[0].worldNormal, (Vector3{0, 0, -1}));

    EXPECT_TRUE(CastOnCanvas(*sign, {380, 150}).empty());  // beside the image

    // The canvas turns its back to the camera.
    sign->Transform().SetEuler({0, 180, 0});
    EXPECT_TRUE(CastOnCanvas(*sign, ScreenMiddle).empty());
}

TEST_F(EventsInWorld, CoveredImageIsHitAfterItsCoverEvenIfNearerToCamera) {
    AddImage("near", AddCanvas(/*distance=*/4));
    SceneObject* farCanvas = AddCanvas(/*distance=*/5);
    AddImage("covered", farCanvas, /*nearer=*/2);
    AddImage("cover", farCanvas);  // later images cover earlier ones, whatever their distance is
    EXPECT_EQ(ListObjectsAt(ScreenMiddle), (Lines{"near", "cover", "covered"}));
}

TEST_F(Events, CanvasWithoutRectangleDisturbsNeitherPointersNorLayout) {
    SceneObject* withoutRectangle = SceneObject::Create("Plain");
    Logger::Shared().SetEnabled(false);  // the next line logs an error
    withoutRectangle->AddComponent<Canvas>();
    withoutRectangle->AddComponent<GraphicRayCaster>();
    Logger::Shared().SetEnabled(true);

    left->Owner().AddComponent<LayoutElement>()->SetMinHeight(40);
    left->Owner().AddComponent<SizeFitter>()->vertical = FitMode::Preferred;
    input.MoveMouse({50, 20});
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"enter left", "enter panel"}));
    EXPECT_EQ(left->Rectangle().Rect().height, 40);
}

TEST_F(Events, OnlyOneOfTwoInputModulesReportsClick) {
    left->Owner().AddComponent<PressLogger>();
    const auto clickAndCount = [&] {
        Click(OnLeft);
        return std::ranges::count(TakeLog(), "click left");
    };
    // The fixture's event system has a module already.
    SceneObject& holder = EventSystem::Current()->Owner();
    holder.AddComponent<StandardInputModule>();
    EXPECT_EQ(clickAndCount(), 1);

    // When the first module is disabled, the second one takes over.
    holder.GetComponent<StandardInputModule>()->SetEnabled(false);
    EXPECT_EQ(clickAndCount(), 1);
}
