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
struct Hoverer : Notes, EnterHandler, ExitHandler {
    void OnPointerEnter(PointerData&) override { Note("enter"); }
    void OnPointerExit(PointerData&) override { Note("exit"); }
};
struct Presser : Notes, DownHandler, UpHandler, ClickHandler {
    void OnPointerDown(PointerData&) override { Note("down"); }
    void OnPointerUp(PointerData&) override { Note("up"); }
    void OnPointerClick(PointerData&) override { Note("click"); }
};
struct Dragger : Notes, BeginDragHandler, DragHandler, EndDragHandler {
    void OnBeginDrag(PointerData&) override { Note("begin"); }
    void OnDrag(PointerData&) override { Note("drag"); }
    void OnEndDrag(PointerData&) override { Note("end"); }
};
struct Dropper : Notes, DropHandler {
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
        for (Image* image : {panel, left, right}) image->Owner().AddComponent<Hoverer>();
    }
    /// Returns what was logged since the last call.
    Lines TakeLog() { return std::exchange(g_log, {}); }
    /// Moves the mouse over `left`, and forgets what that has logged.
    void HoverLeft() {
        input.MoveMouse({50, 50});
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
    Image *panel, *left, *right;
};

TEST_F(Events, PointerEntersAndLeavesParentsOnlyWithLastChild) {
    input.MoveMouse({50, 50});
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"enter left", "enter panel"}));

    // Both images are on the panel, so the pointer stays over the panel.
    input.MoveMouse({150, 50});
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"exit left", "enter right"}));

    // The pointer passes through the right image now, and hits the panel behind it.
    right->raycastTarget = false;
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"exit right"}));

    input.MoveMouse({300, 200});
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"exit panel"}));
}

TEST_F(Events, PressIsNoClickIfWindowLosesFocusBeforeRelease) {
    left->Owner().AddComponent<Presser>();
    HoverLeft();

    input.PressButton();
    app->RunFrame();
    app->SetFocus(false);
    input.ReleaseButton();
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"down left", "up left"}));  // no "click left"
}

TEST_F(Events, EventGoesToNearestParentThatHandlesItsKind) {
    panel->Owner().AddComponent<Presser>();
    panel->Owner().AddComponent<Dragger>();
    Click({50, 50});
    TakeLog();  // has "enter" lines, too

    // The left image handles no presses yet, so its parent gets them.
    Click({50, 50});
    EXPECT_EQ(TakeLog(), (Lines{"down panel", "up panel", "click panel"}));

    left->Owner().AddComponent<Presser>();
    Click({50, 50});
    EXPECT_EQ(TakeLog(), (Lines{"down left", "up left", "click left"}));

    // The panel still handles drags. Nobody handles drops.
    EXPECT_EQ(FindHandler<DragHandler>(&left->Owner()), &panel->Owner());
    EXPECT_EQ(FindHandler<DropHandler>(&left->Owner()), nullptr);
}

TEST_F(Events, DragEndsWithDropInsteadOfClick) {
    left->Owner().AddComponent<Presser>();
    panel->Owner().AddComponent<Dragger>();
    right->Owner().AddComponent<Dropper>();
    // This is still a click, because EventSystem::dragThreshold is 10 pixels.
    Drag({50, 50}, {53, 50});
    EXPECT_THAT(TakeLog(), testing::Contains("click left"));

    Drag({50, 50}, {150, 50});
    Lines log = TakeLog();
    std::erase_if(
        log, [](const std::string& line) { return line.starts_with("enter") || line.starts_with("exit"); });
    EXPECT_EQ(log, (Lines{"down left", "begin panel", "up left", "drag panel", "drop right", "end panel"}));

    // A stale press is one that was meant for an object which the last click has hidden. But a drag is no
    // click: the object has disappeared because it was scrolled away.
    left->Owner().SetActive(false);
    Click({150, 50});
    EXPECT_FALSE(EventSystem::Current()->ActiveModule()->PressWasStale());
}

TEST_F(Events, RightButtonNeitherClicksNorDrags) {
    left->Owner().AddComponent<Presser>();
    panel->Owner().AddComponent<Dragger>();
    HoverLeft();

    // While the right button is held, the left one clicks as usual.
    input.PressButton(RightButton);
    app->RunFrame();
    input.PressButton(LeftButton);
    app->RunFrame();
    input.ReleaseButton(LeftButton);
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"down left", "down left", "up left", "click left"}));

    // With the left button, moving this far would be a drag.
    input.MoveMouse({90, 50});
    app->RunFrame();
    input.ReleaseButton(RightButton);
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"up left"}));
}

TEST_F(Events, ReleaseAndNextPressInSameFrameAreBothSent) {
    left->Owner().AddComponent<Presser>();
    right->Owner().AddComponent<Presser>();
    input.MoveMouse({50, 50});
    input.PressButton();
    app->RunFrame();
    TakeLog();

    input.ReleaseButton();
    input.MoveMouse({150, 50});
    input.PressButton();
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"up left", "click left", "exit left", "enter right", "down right"}));

    input.ReleaseButton();
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"up right", "click right"}));
}

TEST_F(Events, ClickThatDisablesEventSystemIsHandledOnce) {
    EventSystem& system = *EventSystem::Current();
    int clicks = 0;
    left->Owner().AddComponent<Button>()->onClick += [&] {
        ++clicks;
        system.SetEnabled(false);
    };
    for (int expectedClicks = 1; expectedClicks <= 2; ++expectedClicks) {
        Click({50, 50});
        EXPECT_EQ(clicks, expectedClicks);
        EXPECT_EQ(left->Owner().GetComponent<Button>()->State(), SelectionState::Selected);
        system.SetEnabled(true);
    }
}

TEST_F(Events, QuickPressIsStaleAfterClickHasHiddenButton) {
    // A press is stale if it was probably meant for an object that the last click has hidden. That's a press
    // within 0.5 seconds and 40 pixels of the click.
    left->Owner().AddComponent<Button>()->onClick += [&] { left->Owner().SetActive(false); };
    app->RunFrame();
    const auto waitAndClick = [&](float seconds, Vector2 place) {
        app->RunFrame(seconds);
        Click(place);
        return EventSystem::Current()->ActiveModule()->PressWasStale();
    };
    EXPECT_FALSE(waitAndClick(1, {50, 50}));  // this click hides the button
    EXPECT_TRUE(waitAndClick(0.2f, {52, 50}));
    EXPECT_FALSE(waitAndClick(0.1f, {150, 50}));  // too far away: meant for the right image
    EXPECT_FALSE(waitAndClick(0.5f, {50, 50}));   // the right image was clicked last, and is still there
}

TEST_F(Events, QuickTouchIsStaleAfterTouchHasHiddenButton) {
    left->Owner().AddComponent<Button>()->onClick += [&] { left->Owner().SetActive(false); };
    app->RunFrame();

    // The first touch hides the button. A second one that follows quickly was still meant for it.
    input.Touch(3, TouchPhase::Began, {50, 50});
    app->RunFrame();
    input.Touch(3, TouchPhase::Ended, {50, 50});
    app->RunFrame();

    input.Touch(4, TouchPhase::Began, {50, 50});
    app->RunFrame();
    EXPECT_TRUE(EventSystem::Current()->ActiveModule()->PressWasStale());
}

TEST_F(Events, FingerCausesSameEventsAsMouse) {
    left->Owner().AddComponent<Presser>();
    constexpr int Finger = 3;
    input.Touch(Finger, TouchPhase::Began, {50, 50});
    app->RunFrame();
    EXPECT_TRUE(EventSystem::Current()->IsPointerOver(Finger));

    // A finger that was lifted isn't over anything.
    input.Touch(Finger, TouchPhase::Ended, {51, 50});
    app->RunFrame();
    EXPECT_FALSE(EventSystem::Current()->IsPointerOver(Finger));
    EXPECT_EQ(TakeLog(), (Lines{"enter left", "enter panel", "down left", "up left", "click left",
                                "exit left", "exit panel"}));
}

TEST_F(Events, PointerHitsWhatIsVisibleAndBlocksPointers) {
    EXPECT_EQ(ListObjectsAt({50, 50}), (Lines{"left", "panel"}));
    left->Owner().AddComponent<CanvasGroup>()->blocksPointers = false;
    EXPECT_EQ(ListObjectsAt({50, 50}), (Lines{"panel"}));

    // Only the lower left corner of this image is visible, 20 x 20 pixels.
    SceneObject* view = Box("view", canvas, {0, 0, 20, 20});
    view->AddComponent<Clip>();
    Box("clipped", view, {0, 0, 100, 100})->AddComponent<Image>();
    EXPECT_EQ(ListObjectsAt({50, 50}), (Lines{"panel"}));
    EXPECT_EQ(ListObjectsAt({10, 10}), (Lines{"clipped", "panel"}));

    // This image is on a canvas within the canvas.
    SceneObject* innerCanvas = Box("inner", canvas, {0, 0, 20, 20});
    innerCanvas->AddComponent<Canvas>();
    Box("deep", innerCanvas, {0, 0, 20, 20})->AddComponent<Image>();
    EXPECT_EQ(ListObjectsAt({10, 10}), (Lines{"deep", "clipped", "panel"}));
}

/// Each test starts with a camera at (0, 0, -5) that looks at the origin. The middle of the screen, (200,
/// 150), shows the origin.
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

    Camera* camera;
};

TEST_F(EventsInWorld, PointerHitsCanvasOnlyFromInFront) {
    SceneObject* sign = AddCanvas(5);  // metres from the camera
    AddImage("Face", sign);
    sign->Transform().SetLocalScale(Vector3::One() * 0.01f);  // the image is a metre wide now

    const std::vector<RaycastResult> hits = CastOnCanvas(*sign, {200, 150});
    ASSERT_EQ(hits.size(), 1u);
    EXPECT_NEAR(hits[0].distance, 5 - camera->nearPlane, 1e-4f);
    EXPECT_EQ(hits[0].worldPosition, (Vector3{0, 0, 0}));
    EXPECT_EQ(hits[0].worldNormal, (Vector3{0, 0, -1}));

    // Beside the image, there's nothing to hit.
    EXPECT_TRUE(CastOnCanvas(*sign, {380, 150}).empty());

    // The canvas turns its back to the camera.
    sign->Transform().SetEuler({0, 180, 0});
    EXPECT_TRUE(CastOnCanvas(*sign, {200, 150}).empty());
}

TEST_F(EventsInWorld, CoveredImageIsHitAfterItsCoverEvenIfNearerToCamera) {
    AddImage("near", AddCanvas(4));
    // On one canvas, later images cover earlier ones, whatever their distance is. So "far" covers "covered".
    SceneObject* farCanvas = AddCanvas(5);
    AddImage("covered", farCanvas, 2);
    AddImage("far", farCanvas);
    EXPECT_EQ(ListObjectsAt({200, 150}), (Lines{"near", "far", "covered"}));
}

TEST_F(Events, CanvasWithoutRectangleDisturbsNeitherPointersNorLayout) {
    // Adding such a canvas logs an error.
    Logger::Shared().SetEnabled(false);
    SceneObject* plain = SceneObject::Create("Plain");
    plain->AddComponent<Canvas>();
    plain->AddComponent<GraphicRayCaster>();
    Logger::Shared().SetEnabled(true);

    left->Owner().AddComponent<LayoutElement>()->SetMinHeight(40);
    left->Owner().AddComponent<SizeFitter>()->vertical = FitMode::Preferred;
    input.MoveMouse({50, 20});
    app->RunFrame();
    EXPECT_EQ(TakeLog(), (Lines{"enter left", "enter panel"}));
    EXPECT_EQ(left->Rectangle().Rect().height, 40);
}

TEST_F(Events, OnlyOneOfTwoInputModulesReportsClick) {
    left->Owner().AddComponent<Presser>();
    // The fixture's event system has a module already.
    SceneObject& holder = EventSystem::Current()->Owner();
    holder.AddComponent<StandardInputModule>();
    Click({50, 50});
    EXPECT_EQ(std::ranges::count(g_log, "click left"), 1);

    // When the first module is disabled, the second one takes over.
    holder.GetComponent<StandardInputModule>()->SetEnabled(false);
    TakeLog();
    Click({50, 50});
    EXPECT_EQ(std::ranges::count(g_log, "click left"), 1);
}
