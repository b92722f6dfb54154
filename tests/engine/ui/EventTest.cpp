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

/// A panel with two buttons side by side.
class Events : public UiStage {
protected:
    Events() {
        g_log.clear();
        panel = Add<Image>("panel", {0, 0, 200, 100});
        left = Box("left", &panel->Owner(), {0, 0, 100, 100})->AddComponent<Image>();
        right = Box("right", &panel->Owner(), {100, 0, 100, 100})->AddComponent<Image>();
        for (Image* image : {panel, left, right}) image->Owner().AddComponent<Hoverer>();
    }
    Lines Log() { return std::exchange(g_log, {}); }

    Image *panel, *left, *right;
};

TEST_F(Events, EnterAndLeaveEveryObjectUpToWhatTheyHaveInCommon) {
    input.MoveMouse({50, 50});
    app->RunFrame();
    EXPECT_EQ(Log(), (Lines{"enter left", "enter panel"}));
    input.MoveMouse({150, 50});
    app->RunFrame();
    EXPECT_EQ(Log(), (Lines{"exit left", "enter right"}));
    right->raycastTarget = false;
    app->RunFrame();
    EXPECT_EQ(Log(), (Lines{"exit right"}));
    input.MoveMouse({300, 200});
    app->RunFrame();
    EXPECT_EQ(Log(), (Lines{"exit panel"}));
}

TEST_F(Events, CountNoClickWhenAnotherWindowTakesTheFocus) {
    left->Owner().AddComponent<Presser>();
    input.MoveMouse({50, 50});
    app->RunFrame();
    Log();
    input.PressButton();
    app->RunFrame();
    app->SetFocus(false);
    input.ReleaseButton();
    app->RunFrame();
    EXPECT_EQ(Log(), (Lines{"down left", "up left"}));
}

TEST_F(Events, GoToTheNearestOneThatTakesTheirKind) {
    panel->Owner().AddComponent<Presser>();
    panel->Owner().AddComponent<Dragger>();
    Click({50, 50});
    Log();
    Click({50, 50});
    EXPECT_EQ(Log(), (Lines{"down panel", "up panel", "click panel"}));
    left->Owner().AddComponent<Presser>();
    Click({50, 50});
    EXPECT_EQ(Log(), (Lines{"down left", "up left", "click left"}));
    EXPECT_EQ(FindHandler<DragHandler>(&left->Owner()), &panel->Owner());
    EXPECT_EQ(FindHandler<DropHandler>(&left->Owner()), nullptr);
}

TEST_F(Events, ADragIsNoClickAndEndsInADrop) {
    left->Owner().AddComponent<Presser>();
    panel->Owner().AddComponent<Dragger>();
    right->Owner().AddComponent<Dropper>();
    Drag({50, 50}, {53, 50});  // too short
    EXPECT_THAT(Log(), testing::Contains("click left"));
    Drag({50, 50}, {150, 50});
    Lines log = Log();
    std::erase_if(
        log, [](const std::string& line) { return line.starts_with("enter") || line.starts_with("exit"); });
    EXPECT_EQ(log, (Lines{"down left", "begin panel", "up left", "drag panel", "drop right", "end panel"}));
    left->Owner().SetActive(false);
    Click({150, 50});
    EXPECT_FALSE(EventSystem::Current()->ActiveModule()->PressWasStale()) << "it was scrolled away";
}

TEST_F(Events, OtherButtonsPressAndLetGoButNeitherClickNorDrag) {
    left->Owner().AddComponent<Presser>();
    panel->Owner().AddComponent<Dragger>();
    input.MoveMouse({50, 50});
    app->RunFrame();
    Log();
    input.PressButton(1);
    app->RunFrame();
    input.PressButton(0);
    app->RunFrame();
    input.ReleaseButton(0);
    app->RunFrame();
    EXPECT_EQ(Log(), (Lines{"down left", "down left", "up left", "click left"}));
    input.MoveMouse({90, 50});
    app->RunFrame();
    input.ReleaseButton(1);
    app->RunFrame();
    EXPECT_EQ(Log(), (Lines{"up left"}));
}

TEST_F(Events, AButtonIsLetGoWhenAnotherOneIsPressedInTheSameFrame) {
    left->Owner().AddComponent<Presser>();
    right->Owner().AddComponent<Presser>();
    input.MoveMouse({50, 50});
    input.PressButton();
    app->RunFrame();
    Log();
    input.ReleaseButton();
    input.MoveMouse({150, 50});
    input.PressButton();
    app->RunFrame();
    EXPECT_EQ(Log(), (Lines{"up left", "click left", "exit left", "enter right", "down right"}));
    input.ReleaseButton();
    app->RunFrame();
    EXPECT_EQ(Log(), (Lines{"up right", "click right"}));
}

TEST_F(Events, AClickMaySwitchTheEventSystemOff) {
    int clicks = 0;
    left->Owner().AddComponent<Button>()->onClick += [&] {
        ++clicks;
        EventSystem::Current()->SetEnabled(false);
    };
    EventSystem& system = *EventSystem::Current();
    for (int i = 1; i <= 2; ++i) {
        Click({50, 50});
        EXPECT_EQ(clicks, i);
        EXPECT_EQ(left->Owner().GetComponent<Button>()->State(), SelectionState::Selected);
        system.SetEnabled(true);
    }
}

TEST_F(Events, TheRestOfADoubleClickIsNotMeantForWhatAWindowHasHidden) {
    left->Owner().AddComponent<Button>()->onClick += [&] { left->Owner().SetActive(false); };
    app->RunFrame();
    const InputModule& module = *EventSystem::Current()->ActiveModule();
    const auto clickAfter = [&](float seconds, Vector2 place) {
        app->RunFrame(seconds);
        Click(place);
        return module.PressWasStale();
    };
    EXPECT_FALSE(clickAfter(1, {50, 50}));
    EXPECT_TRUE(clickAfter(0.2f, {52, 50}));
    EXPECT_FALSE(clickAfter(0.1f, {150, 50})) << "that was aimed at";
    EXPECT_FALSE(clickAfter(0.5f, {50, 50}));
    left->Owner().SetActive(true);
    input.Touch(3, TouchPhase::Began, {50, 50});
    app->RunFrame();
    input.Touch(3, TouchPhase::Ended, {50, 50});
    app->RunFrame();
    input.Touch(4, TouchPhase::Began, {50, 50});
    app->RunFrame();
    EXPECT_TRUE(module.PressWasStale());
}

TEST_F(Events, FingersPressToo) {
    left->Owner().AddComponent<Presser>();
    input.Touch(3, TouchPhase::Began, {50, 50});
    app->RunFrame();
    EXPECT_TRUE(EventSystem::Current()->IsPointerOver(3));
    input.Touch(3, TouchPhase::Ended, {51, 50});
    app->RunFrame();
    EXPECT_FALSE(EventSystem::Current()->IsPointerOver(3));
    EXPECT_EQ(Log(), (Lines{"enter left", "enter panel", "down left", "up left", "click left", "exit left",
                            "exit panel"}));
}

TEST_F(Events, PassWhatDoesNotBlockThem) {
    PointerData pointer;
    pointer.position = {50, 50};
    std::vector<RaycastResult> hits;
    const auto names = [&] {
        EventSystem::Current()->RaycastAll(pointer, hits);
        Lines found;
        for (const RaycastResult& hit : hits) found.push_back(hit.object->Name());
        return found;
    };
    EXPECT_EQ(names(), (Lines{"left", "panel"}));
    left->Owner().AddComponent<CanvasGroup>()->blocksPointers = false;
    EXPECT_EQ(names(), (Lines{"panel"}));
    // Pointers don't hit what a clip hides.
    SceneObject* view = Box("view", canvas, {0, 0, 20, 20});
    view->AddComponent<Clip>();
    Box("hidden", view, {0, 0, 100, 100})->AddComponent<Image>();
    EXPECT_EQ(names(), (Lines{"panel"}));
    pointer.position = {10, 10};
    EXPECT_EQ(names(), (Lines{"hidden", "panel"}));
    // Pointers also hit objects on canvases within this canvas.
    SceneObject* inner = Box("inner", canvas, {0, 0, 20, 20});
    inner->AddComponent<Canvas>();
    Box("deep", inner, {0, 0, 20, 20})->AddComponent<Image>();
    EXPECT_EQ(names(), (Lines{"deep", "hidden", "panel"}));
}

TEST_F(Events, ReachCanvasesInTheWorldThroughTheirCamera) {
    const auto camera = SceneObject::Create("Camera")->AddComponent<Camera>();
    camera->Transform().SetPosition({0, 0, -5});
    SceneObject* sign = SceneObject::Create("Sign", nullptr, true);
    const auto world = sign->AddComponent<Canvas>();
    world->SetMode(CanvasMode::World);
    world->camera = camera;
    const auto caster = sign->AddComponent<GraphicRayCaster>();
    SceneObject* face = SceneObject::Create("Face", sign, true);
    face->AddComponent<Image>();
    sign->Transform().SetLocalPose({}, {}, Vector3::One() * 0.01f);
    PointerData pointer;
    pointer.position = {200, 150};  // the screen's middle
    std::vector<RaycastResult> hits;
    caster->Cast(pointer, hits);
    ASSERT_EQ(hits.size(), 1u);
    EXPECT_NEAR(hits[0].distance, 5 - camera->nearPlane, 1e-4f);
    EXPECT_EQ(hits[0].worldPosition, (Vector3{0, 0, 0}));
    EXPECT_EQ(hits[0].worldNormal, (Vector3{0, 0, -1}));
    pointer.position.x = 380;
    hits.clear();
    caster->Cast(pointer, hits);
    EXPECT_TRUE(hits.empty());
    // A canvas can't be pressed from behind.
    pointer.position.x = 200;
    sign->Transform().SetEuler({0, 180, 0});
    caster->Cast(pointer, hits);
    EXPECT_TRUE(hits.empty());
}

TEST_F(Events, ReachWhatCoversAWidgetBeforeTheWidget) {
    const auto camera = SceneObject::Create("Camera")->AddComponent<Camera>();
    camera->Transform().SetPosition({0, 0, -5});
    const auto sign = [&](float distance) {
        SceneObject* object = SceneObject::Create("Sign", nullptr, true);
        const auto world = object->AddComponent<Canvas>();
        world->SetMode(CanvasMode::World);
        world->camera = camera;
        object->AddComponent<GraphicRayCaster>();
        object->Transform().SetPosition({0, 0, distance - 5});
        return object;
    };
    const auto face = [](const char* name, SceneObject* parent, float nearer) {
        SceneObject* object = SceneObject::Create(name, parent, true);
        object->AddComponent<Image>();
        object->Transform().SetLocalPosition({0, 0, -nearer});
    };
    face("near", sign(4), 0);
    SceneObject* far = sign(5);
    face("covered", far, 2);
    face("far", far, 0);
    PointerData pointer;
    pointer.position = {200, 150};  // the screen's middle
    std::vector<RaycastResult> hits;
    EventSystem::Current()->RaycastAll(pointer, hits);
    Lines found;
    for (const RaycastResult& hit : hits) found.push_back(hit.object->Name());
    EXPECT_EQ(found, (Lines{"near", "far", "covered"}));
}

TEST_F(Events, GoOnBesideACanvasWithoutARectangle) {
    Logger::Shared().SetEnabled(false);
    SceneObject* plain = SceneObject::Create("Plain");
    plain->AddComponent<Canvas>();
    plain->AddComponent<GraphicRayCaster>();
    Logger::Shared().SetEnabled(true);
    left->Owner().AddComponent<LayoutElement>()->SetMinHeight(40);
    left->Owner().AddComponent<SizeFitter>()->vertical = FitMode::Preferred;
    input.MoveMouse({50, 20});
    app->RunFrame();
    EXPECT_EQ(Log(), (Lines{"enter left", "enter panel"}));
    EXPECT_EQ(left->Rectangle().Rect().height, 40);
}

TEST_F(Events, OnlyOneModuleActs) {
    left->Owner().AddComponent<Presser>();
    SceneObject& holder = EventSystem::Current()->Owner();
    holder.AddComponent<StandardInputModule>();
    Click({50, 50});
    EXPECT_EQ(std::ranges::count(g_log, "click left"), 1);
    holder.GetComponent<StandardInputModule>()->SetEnabled(false);
    Log();
    Click({50, 50});
    EXPECT_EQ(std::ranges::count(g_log, "click left"), 1);
}
