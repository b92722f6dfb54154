#include "engine/base/Errors.h"
#include "engine/input/Input.h"
#include "engine/input/Robot.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/render/StereoView.h"
#include "engine/ui/Clipboard.h"
#include "engine/ui/events/PhysicsRayCaster.h"
#include "engine/ui/widgets/InputField.h"
#include "engine/ui/widgets/ScrollView.h"
#include "engine/ui/widgets/Slider.h"
#include "engine/ui/widgets/Toggle.h"
#include "tests/engine/ui/UiStage.h"

using namespace engine;
using namespace engine::ui;
using Lines = std::vector<std::string>;

class Widgets : public UiStage {
protected:
    /// Creates an object from scene data on the canvas, and returns its component.
    template <typename T>
    T* Build(const std::string& children) {
        const Template built(
            JsonData::Parse(R"({"name":"Built","components":[{"type":"engine.RectangleTransform","fields":
            {"anchorMin":[0,0],"anchorMax":[1,1],"sizeDelta":[0,0]}}],"children":[)" +
                            children + "]}"),
            "test");
        return Instantiate(built.Root(), canvas)->Child(0).GetComponent<T>();
    }
    static std::string Rect(const std::string& size, const std::string& more = "") {
        return R"({"type":"engine.RectangleTransform","fields":{"anchorMin":[0,0],"anchorMax":[0,0],"pivot":[0,0],"sizeDelta":)" +
               size + more + "}}";
    }
};

TEST_F(Widgets, AButtonActsOnlyWhileItMay) {
    Add<Image>("Button", {0, 0, 100, 50});
    const auto button = canvas->Find("Button")->AddComponent<Button>();
    int clicks = 0;
    button->onClick += [&] { ++clicks; };
    Click({50, 25});
    // After a click, the Return key mustn't press the button again.
    input.TypeKey(KeyCode::Return);
    app->RunFrame();
    EXPECT_EQ(clicks, 1);
    EXPECT_EQ(button->State(), SelectionState::Selected);
    button->SetInteractable(false);
    EXPECT_EQ(button->State(), SelectionState::Disabled);
    Click({50, 25});
    EXPECT_EQ(clicks, 1);
    // Code can raise the event of a disabled button.
    button->onClick.Raise();
    EXPECT_EQ(clicks, 2);
    button->SetInteractable(true);
    canvas->AddComponent<CanvasGroup>()->SetInteractable(false);
    EXPECT_EQ(button->State(), SelectionState::Disabled);
    Click({50, 25});
    EXPECT_EQ(clicks, 2);
}

TEST_F(Widgets, OneToggleOfAGroupIsOn) {
    const auto group = canvas->AddComponent<ToggleGroup>();
    Lines log;
    std::vector<Toggle*> toggles;
    for (int i = 0; i < 3; ++i) {
        Add<Image>("T" + std::to_string(i), {static_cast<float>(i) * 50, 0, 50, 50});
        toggles.push_back(canvas->Find("T" + std::to_string(i))->AddComponent<Toggle>());
        toggles[i]->SetGroup(group);
        toggles[i]->onValueChanged +=
            [&log, i](bool on) { log.push_back(std::to_string(i) + (on ? "+" : "-")); };
    }
    toggles[0]->SetIsOn(true);
    Click({75, 25});
    EXPECT_EQ(log, (Lines{"0+", "0-", "1+"}));
    Click({75, 25});
    EXPECT_TRUE(toggles[1]->IsOn());
    toggles[2]->SetIsOnWithoutNotify(true);
    EXPECT_FALSE(toggles[1]->IsOn());
    EXPECT_EQ(log.size(), 3u);
    toggles[2]->SetGroup(nullptr);
    toggles[2]->SetIsOn(false);
    EXPECT_FALSE(toggles[2]->IsOn());
}

TEST_F(Widgets, ASliderFollowsThePointer) {
    Slider* slider = Build<Slider>(R"({"name":"Slider","components":[)" + Rect("[200,20]") +
                                   R"(,{"type":"engine.ui.Image"},
        {"type":"engine.ui.Slider","fields":{"maxValue":10,"wholeNumbers":true,"handle":{"ref":"h"},"fill":{"ref":"f"}}}],"children":[
        {"name":"Fill","components":[{"id":"f",)" +
                                   Rect("[0,20]").substr(1) + R"(]},
        {"name":"Handle","components":[{"id":"h",)" +
                                   Rect("[10,20]").substr(1) + "]}]}");
    float told = -1;
    slider->onValueChanged += [&](float value) { told = value; };
    Click({101, 10});
    EXPECT_EQ(told, 5);
    EXPECT_EQ(slider->Owner().Find("Fill")->Transform().Position().x, 0);
    EXPECT_EQ(RectangleTransform::Of(*slider->Owner().Find("Fill"))->Size().x, 100);
    Drag({101, 10}, {900, 10});
    EXPECT_EQ(slider->Value(), 10);
    slider->SetValueWithoutNotify(3.4f);
    EXPECT_EQ(slider->Value(), 3);
    EXPECT_EQ(told, 10);
}

TEST_F(Widgets, AScrollViewKeepsItsViewportCovered) {
    ScrollView* view = Build<ScrollView>(
        R"({"name":"View","components":[)" + Rect("[100,100]") +
        R"(,{"type":"engine.ui.Image"},{"type":"engine.ui.Clip"},{"type":"engine.ui.ScrollView","fields":{"horizontal":true,"inertia":false,"content":{"ref":"c"},"mark":{"ref":"m"}}}],
        "children":[{"name":"Mark","active":false,"components":[{"id":"m","type":"engine.RectangleTransform"}]},{"name":"Content","components":[{"id":"c","type":"engine.RectangleTransform","fields":
        {"anchorMin":[0,1],"anchorMax":[0,1],"pivot":[0,1],"sizeDelta":[150,400]}}]}]})");
    RectangleTransform& content = *view->Content();
    EXPECT_EQ(view->VerticalPosition(), 1);
    const RectangleTransform& mark = *RectangleTransform::Of(*view->Owner().Find("Mark"));
    app->RunFrame();
    EXPECT_EQ(mark.AnchorMin().y, 0.75f) << "a quarter is in view";
    EXPECT_EQ(mark.AnchorMax().y, 1);
    Drag({50, 20}, {50, 80});
    // Scrolling down moves the content up, scrolling right moves it to the left.
    EXPECT_EQ(content.AnchoredPosition(), (Vector2{0, 60}));
    Drag({50, 20}, {20, 20});
    EXPECT_EQ(content.AnchoredPosition(), (Vector2{-30, 60}));
    for (int i = 0; i < 10; ++i) Drag({90, 5}, {5, 95});
    EXPECT_EQ(content.AnchoredPosition(), (Vector2{-50, 300}));
    EXPECT_EQ(view->VerticalPosition(), 0);
    view->SetHorizontalPosition(0.5f);
    EXPECT_EQ(content.AnchoredPosition().x, -25);
    input.MoveMouse({50, 50});
    input.Wheel({0, 1});
    app->RunFrame();
    EXPECT_EQ(content.AnchoredPosition().y, 300 - view->wheelStep);
    content.SetHeight(40);
    input.Wheel({0, 1});
    app->RunFrame();
    EXPECT_EQ(content.AnchoredPosition().y, 0);
    app->RunFrame();
    EXPECT_FALSE(mark.Owner().Active());
}

class Fields : public Widgets {
protected:
    Fields() {
        field = Build<InputField>(R"({"name":"Field","components":[)" + Rect("[100,30]") +
                                  R"(,{"type":"engine.ui.Image"},
            {"type":"engine.ui.InputField","fields":{"label":{"ref":"t"},"placeholder":{"ref":"p"}}}],"children":[
            {"name":"Area","components":[)" +
                                  Rect("[100,30]") + R"(,{"type":"engine.ui.Clip"}],"children":[
            {"name":"Hint","id":"p","components":[)" +
                                  Rect("[100,30]") + R"(]},
            {"name":"Text","components":[)" +
                                  Rect("[100,30]") + R"(,{"id":"t","type":"engine.ui.Label"}]}]}]})");
        label = field->Owner().Find("Area/Text")->GetComponent<Label>();
        label->SetFamily(&FontFamily::BoxGlyphs());
        label->SetFontSize(20);  // characters are 10 wide
    }
    void Keys(std::initializer_list<KeyCode> keys, uint32_t modifiers = NoModifier) {
        for (const KeyCode key : keys) input.TypeKey(key, modifiers);
        app->RunFrame();
    }
    InputField* field;
    Label* label;
};

TEST_F(Fields, TakeWhatIsTypedWhileTheyAreActive) {
    input.Type("lost");
    app->RunFrame();
    EXPECT_EQ(field->Text(), "");
    Click({50, 15});
    EXPECT_TRUE(field->Active());
    input.Type("👍🏽好 <b>👍🏽");
    app->RunFrame();
    EXPECT_EQ(field->Text(), "👍🏽好 <b>👍🏽");
    EXPECT_FALSE(field->Owner().Find("Area/Hint")->Active());
    Keys({KeyCode::Backspace, KeyCode::Home, KeyCode::Delete});
    EXPECT_EQ(field->Text(), "好 <b>");
    // A press on the left half of the second character puts the caret before that character.
    Click({13, 15});
    EXPECT_EQ(field->CaretIndex(), 1);
    // Hebrew text ends on the left.
    field->SetText("שלום");
    Click({3, 15});
    EXPECT_EQ(field->CaretIndex(), 4);
    Click({300, 200});
    EXPECT_FALSE(field->Active());
}

TEST_F(Fields, SelectCopyAndPaste) {
    field->SetText("abcdef");
    Click({5, 15});
    Drag({11, 15}, {41, 15});
    EXPECT_EQ(field->SelectionAnchor(), 1);
    EXPECT_EQ(field->CaretIndex(), 4);
    Keys({KeyCode::X}, ShortcutKey);
    EXPECT_EQ(field->Text(), "aef");
    EXPECT_EQ(Clipboard::Get(), "bcd");
    Clipboard::Set("1\n2");
    Keys({KeyCode::End});
    Keys({KeyCode::LeftArrow}, ShiftKey);
    Keys({KeyCode::V}, ShortcutKey);
    EXPECT_EQ(field->Text(), "ae1 2");
    Keys({KeyCode::A}, ShortcutKey);
    input.Type("z");
    app->RunFrame();
    EXPECT_EQ(field->Text(), "z");
}

TEST_F(Fields, ShowWhatIsMarkedWhileTheCaretIsAway) {
    field->SetText("abc");
    field->ActivateInputField();
    for (int i = 0; i < 3; ++i) app->RunFrame(0.3);
    const auto drawn = field->Owner().Find("Area/Caret")->GetComponent<CanvasRenderer>();
    EXPECT_EQ(drawn->Tint(), Colour::Clear());
    Keys({KeyCode::A}, ShortcutKey);
    EXPECT_EQ(drawn->Tint(), Colour::White());
}

TEST_F(Fields, ScrollLongTextWithTheCaret) {
    field->SetText("abcdefghijklmnopqrstuvwxyz");
    field->ActivateInputField();
    field->MoveToEnd();
    app->RunFrame();
    const auto shift = [&] { return label->Rectangle().AnchoredPosition().x; };
    EXPECT_NEAR(shift(), -163, 0.01f);
    Keys({KeyCode::LeftArrow});
    EXPECT_NEAR(shift(), -163, 0.01f);
    Keys({KeyCode::Home});
    EXPECT_EQ(shift(), 0);
    Keys({KeyCode::End});
    for (const bool shown : {false, true}) field->Owner().SetActive(shown);
    EXPECT_EQ(shift(), 0) << "the next text may be a short one";
    // The caret goes where the text was pressed.
    Click({51, 15});
    EXPECT_EQ(field->CaretIndex(), 5);
    EXPECT_EQ(shift(), 0);
}

TEST_F(Widgets, ARobotUsesThemByName) {
    Add<Image>("Send", {0, 0, 100, 50});
    const auto button = canvas->Find("Send")->AddComponent<Button>();
    SceneObject* cover = Box("Cover", canvas, {0, 0, 400, 300});
    cover->AddComponent<Image>();
    int clicks = 0;
    button->onClick += [&] { ++clicks; };
    Robot robot("# a comment\n\nwait Send\npress Canvas/Send\npress Nobody\n");
    app->AddStep(FrameMoment::Devices, [&] { robot.Update(); });
    for (int i = 0; i < 20; ++i) app->RunFrame();
    // A covered button can't be pressed.
    EXPECT_EQ(clicks, 0);
    EXPECT_EQ(Robot::ListControls(), "Canvas/Send engine.ui.Button\n");
    cover->SetActive(false);
    for (int i = 0; i < 20; ++i) app->RunFrame();
    EXPECT_EQ(clicks, 1);
    EXPECT_TRUE(app->RunUntil([&] { return robot.Done(); }, 4000));
    EXPECT_EQ(robot.Failure(),
              "robot: line 5: press Nobody isn't possible: no object with this name is visible");
}

TEST_F(Widgets, ARobotPressesNothingThatIsHidden) {
    render::Start(*app);
    Add<Image>("Send", {0, 0, 100, 50});
    int clicks = 0;
    canvas->Find("Send")->AddComponent<Button>()->onClick += [&] { ++clicks; };
    // Pointers pass through the curtain, but it hides the button.
    const auto curtain = Add<Image>("Curtain", {0, 0, 400, 300});
    curtain->raycastTarget = false;
    app->RunFrame();
    const auto press = [&] {
        Robot robot("press Send");
        const auto step = [&] {
            robot.Update();
            return robot.Done();
        };
        EXPECT_TRUE(app->RunUntil(step, 4000));
        return robot.Failure();
    };
    EXPECT_EQ(press(), "robot: line 1: press Send isn't possible: Canvas/Curtain covers it");
    EXPECT_EQ(clicks, 0);
    curtain->SetColour({1, 1, 1, 0.5f});
    EXPECT_EQ(press(), "");
    app->RunFrame();
    EXPECT_EQ(clicks, 1);
    render::Stop();
}

TEST_F(Widgets, ARobotTouchesThingsInTheWorldAndHoldsWhatItPresses) {
    SceneObject* eye = SceneObject::Create("Eye");
    eye->SetTag("MainCamera");
    eye->AddComponent<Camera>();
    eye->AddComponent<PhysicsRayCaster>();
    const auto thing = [](const char* name, Vector3 place) {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(place);
        object->AddComponent<BoxCollider>();
        return object;
    };
    const auto lamp = thing("Lamp", {1, 1, 5})->AddComponent<PressTrigger>();
    SceneObject* wall = thing("Wall", {0.8f, 0.8f, 4});
    thing("Behind", {0, 0, -5});

    Lines log;
    const auto note = [&](const char* what) {
        return [&log, what, this](auto&...) {
            log.push_back(Format("{0} {1}", what, std::lround(app->clock.Time())));
        };
    };
    lamp->onDown += note("down");
    lamp->onUp += note("up");
    Vector2 moved;
    lamp->onUp += [&](PointerData& data) { moved = data.position - data.pressPosition; };
    Input& device = Input::Get();
    InputSource::SetCurrent(&device);
    Robot robot("press Lamp\nhold Lamp 40 -3 2\nkey W 3\nkey Space 0.5\npress Behind");
    app->AddStep(FrameMoment::Devices, [&] {
        robot.Update();
        device.BeginFrame();
        if (device.KeyWentDown(KeyCode('w')) || device.KeyWentDown(KeyCode::Space)) note("key down")();
        if (device.KeyWentUp(KeyCode('w'))) note("key up")();
    });
    for (int i = 0; i < 60; ++i) app->RunFrame();
    EXPECT_EQ(log, Lines()) << "a wall stands before it";
    wall->Destroy();
    app->RunUntil([&] { return robot.Done(); });
    EXPECT_EQ(log, (Lines{"down 1", "up 1", "down 1", "up 3", "key down 3", "key up 6", "key down 6"}));
    EXPECT_EQ(moved, (Vector2{40, -3}));
    EXPECT_EQ(robot.Failure(),
              "robot: line 5: press Behind isn't possible: no object with this name is visible");
}

TEST_F(Widgets, ARobotWithAHeadsetReachesOnlyWhatAnEyeSees) {
    SceneObject* eye = SceneObject::Create("Eye");
    eye->SetTag("MainCamera");
    eye->AddComponent<Camera>();
    for (const float x : {0.5f, 2.5f}) {
        SceneObject* thing = SceneObject::Create(x < 1 ? "Ahead" : "Aside");
        thing->Transform().SetPosition({x, 0, 5});
        thing->AddComponent<BoxCollider>();
    }
    const auto failure = [&] {
        Robot robot("press Ahead\npress Aside");
        const auto step = [&] {
            robot.Update();
            return robot.Done();
        };
        EXPECT_TRUE(app->RunUntil(step, 4000));
        return robot.Failure();
    };
    EXPECT_EQ(failure(), "");
    eye->AddComponent<StereoView>();
    EXPECT_EQ(failure(), "robot: line 2: press Aside isn't possible: no object with this name is visible");
}

TEST(Robot, RefusesWhatIsNoStep) {
    const std::pair<const char*, const char*> scripts[] = {
        {"wait A\nclick A", "robot: line 2: click A: there is no such step"},
        {"press", "robot: line 1: press: the name is missing"},
        {"hold W", "robot: line 1: hold W: a number is missing"},
        {"drag A 1 up", "robot: line 1: drag A 1 up: two numbers have to follow the name"}};
    for (const auto& [script, message] : scripts) {
        try {
            ui::Robot robot(script);
            ADD_FAILURE() << script;
        } catch (const InvalidArgumentError& error) {
            EXPECT_STREQ(error.what(), message);
        }
    }
}
