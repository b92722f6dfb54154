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

/// Each test starts with an empty canvas that covers the screen of 400 x 300 pixels. Positions are counted
/// from the lower left corner.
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
    /// Returns scene data for a rectangle of this size, in the lower left corner of its parent. With an `id`,
    /// other components can refer to it.
    static std::string RectangleData(const std::string& size, const std::string& id = "") {
        return (id.empty() ? "{" : R"({"id":")" + id + "\",") +
               R"("type":"engine.RectangleTransform","fields":{"anchorMin":[0,0],"anchorMax":[0,0],"pivot":[0,0],"sizeDelta":)" +
               size + "}}";
    }
    /// Adds a button of 100 x 50 pixels in the screen's lower left corner. `clicks` counts its clicks.
    Button* AddButton(const std::string& name) {
        Add<Image>(name, {0, 0, 100, 50});
        const auto button = canvas->Find(name)->AddComponent<Button>();
        button->onClick += [this] { ++clicks; };
        return button.Get();
    }

    int clicks = 0;
};

TEST_F(Widgets, ButtonTakesClicksOnlyWhileItAndItsGroupAreInteractable) {
    Button* button = AddButton("Button");
    Click({50, 25});
    input.TypeKey(KeyCode::Return);  // mustn't press the clicked button again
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

    // The button is interactable again, but its group isn't.
    button->SetInteractable(true);
    canvas->AddComponent<CanvasGroup>()->SetInteractable(false);
    EXPECT_EQ(button->State(), SelectionState::Disabled);
    Click({50, 25});
    EXPECT_EQ(clicks, 2);
}

TEST_F(Widgets, OnlyOneToggleOfGroupIsOn) {
    // Three toggles side by side, each 50 x 50 pixels large. `log` gets all changes that they report.
    const auto group = canvas->AddComponent<ToggleGroup>();
    std::vector<Toggle*> toggles;
    Lines log;
    for (size_t i = 0; i < 3; ++i) {
        const std::string name = "T" + std::to_string(i);
        Add<Image>(name, {static_cast<float>(i) * 50, 0, 50, 50});
        toggles.push_back(canvas->Find(name)->AddComponent<Toggle>());
        toggles[i]->SetGroup(group);
        toggles[i]->onValueChanged +=
            [&log, i](bool on) { log.push_back(std::to_string(i) + (on ? " on" : " off")); };
    }

    // A click on the second toggle turns off the first one. Another click changes nothing.
    toggles[0]->SetIsOn(true);
    Click({75, 25});
    EXPECT_EQ(log, (Lines{"0 on", "0 off", "1 on"}));
    Click({75, 25});
    EXPECT_TRUE(toggles[1]->IsOn());

    // The third one turns off the second one, but neither reports it.
    toggles[2]->SetIsOnWithoutNotify(true);
    EXPECT_FALSE(toggles[1]->IsOn());
    EXPECT_EQ(log.size(), 3u);

    // Without its group, a toggle can be turned off.
    toggles[2]->SetGroup(nullptr);
    toggles[2]->SetIsOn(false);
    EXPECT_FALSE(toggles[2]->IsOn());
}

TEST_F(Widgets, SliderFollowsPointerAndReportsItsValue) {
    // The whole numbers from 0 to 10 are spread over 200 pixels.
    Slider* slider = Build<Slider>(R"({"name":"Slider","components":[)" + RectangleData("[200,20]") +
                                   R"(,{"type":"engine.ui.Image"},
        {"type":"engine.ui.Slider","fields":{"maxValue":10,"wholeNumbers":true,"handle":{"ref":"h"},"fill":{"ref":"f"}}}],
        "children":[{"name":"Fill","components":[)" +
                                   RectangleData("[0,20]", "f") + R"(]},
        {"name":"Handle","components":[)" +
                                   RectangleData("[10,20]", "h") + "]}]}");
    float reportedValue = -1;
    slider->onValueChanged += [&](float value) { reportedValue = value; };

    // A click in the middle fills the left half.
    Click({101, 10});
    EXPECT_EQ(reportedValue, 5);
    EXPECT_EQ(slider->Owner().Find("Fill")->Transform().Position().x, 0);
    EXPECT_EQ(RectangleTransform::Of(*slider->Owner().Find("Fill"))->Size().x, 100);

    // Far beyond the end, the slider has its maximum value.
    Drag({101, 10}, {900, 10});
    EXPECT_EQ(slider->Value(), 10);

    // This is rounded, but not reported.
    slider->SetValueWithoutNotify(3.4f);
    EXPECT_EQ(slider->Value(), 3);
    EXPECT_EQ(reportedValue, 10);
}

TEST_F(Widgets, ScrollViewMovesContentUpToItsEdges) {
    // The view has 100 x 100 pixels. It shows the upper left corner of its content, which is 150 wide and 400
    // high.
    ScrollView* view = Build<ScrollView>(R"({"name":"View","components":[)" + RectangleData("[100,100]") +
                                         R"(,{"type":"engine.ui.Image"},{"type":"engine.ui.Clip"},
        {"type":"engine.ui.ScrollView","fields":{"horizontal":true,"inertia":false,"content":{"ref":"c"},"mark":{"ref":"m"}}}],
        "children":[{"name":"Mark","active":false,"components":[{"id":"m","type":"engine.RectangleTransform"}]},
        {"name":"Content","components":[{"id":"c","type":"engine.RectangleTransform","fields":
        {"anchorMin":[0,1],"anchorMax":[0,1],"pivot":[0,1],"sizeDelta":[150,400]}}]}]})");
    RectangleTransform& content = *view->Content();
    const RectangleTransform& scrollBar = *RectangleTransform::Of(*view->Owner().Find("Mark"));

    // The scroll bar shows that the uppermost quarter is in view.
    EXPECT_EQ(view->VerticalPosition(), 1);  // 1 is the top, 0 the bottom
    app->RunFrame();
    EXPECT_EQ(scrollBar.AnchorMin().y, 0.75f);
    EXPECT_EQ(scrollBar.AnchorMax().y, 1);

    // Drag the content up and to the left: first a little, then as far as it goes. It's 50 wider and 300
    // higher than the view.
    Drag({50, 20}, {50, 80});
    EXPECT_EQ(content.AnchoredPosition(), (Vector2{0, 60}));
    Drag({50, 20}, {20, 20});
    EXPECT_EQ(content.AnchoredPosition(), (Vector2{-30, 60}));
    for (int i = 0; i < 10; ++i) Drag({90, 5}, {5, 95});
    EXPECT_EQ(content.AnchoredPosition(), (Vector2{-50, 300}));
    EXPECT_EQ(view->VerticalPosition(), 0);

    // Code and the wheel scroll back.
    view->SetHorizontalPosition(0.5f);
    EXPECT_EQ(content.AnchoredPosition().x, -25);
    input.MoveMouse({50, 50});
    input.Wheel({0, 1});
    app->RunFrame();
    EXPECT_EQ(content.AnchoredPosition().y, 300 - view->wheelStep);

    // Content that fits into the view returns to the top, and needs no scroll bar.
    content.SetHeight(40);
    input.Wheel({0, 1});
    app->RunFrame();
    EXPECT_EQ(content.AnchoredPosition().y, 0);
    app->RunFrame();
    EXPECT_FALSE(scrollBar.Owner().Active());
}

/// Each test starts with an empty text field of 100 x 30 pixels in the screen's lower left corner. The field
/// isn't active, so it takes no keys. A click activates it.
class Fields : public Widgets {
protected:
    Fields() {
        field =
            Build<InputField>(R"({"name":"Field","components":[)" + RectangleData("[100,30]") +
                              R"(,{"type":"engine.ui.Image"},
            {"type":"engine.ui.InputField","fields":{"label":{"ref":"t"},"placeholder":{"ref":"p"}}}],"children":[
            {"name":"Area","components":[)" +
                              RectangleData("[100,30]") + R"(,{"type":"engine.ui.Clip"}],"children":[
            {"name":"Hint","id":"p","components":[)" +
                              RectangleData("[100,30]") + R"(]},
            {"name":"Text","components":[)" +
                              RectangleData("[100,30]") + R"(,{"id":"t","type":"engine.ui.Label"}]}]}]})");
        label = field->Owner().Find("Area/Text")->GetComponent<Label>();
        label->SetFamily(&FontFamily::BoxGlyphs());
        label->SetFontSize(20);  // characters are 10 wide
    }
    void PressKeys(std::initializer_list<KeyCode> keys, uint32_t modifiers = NoModifier) {
        for (const KeyCode key : keys) input.TypeKey(key, modifiers);
        app->RunFrame();
    }
    void Type(const char* text) {
        input.Type(text);
        app->RunFrame();
    }
    /// Fills the field with a text that is 260 wide, and puts the caret at its end.
    void ActivateAtEndOfLongText() {
        field->SetText("abcdefghijklmnopqrstuvwxyz");
        field->ActivateInputField();
        field->MoveToEnd();
        app->RunFrame();
    }
    /// Returns how far the text was scrolled: 0 shows its start, and negative numbers show what follows.
    float ReadScrollPosition() const { return label->Rectangle().AnchoredPosition().x; }

    InputField* field;
    Label* label;
};

TEST_F(Fields, FieldTakesTypedTextOnlyWhileActive) {
    Type("lost");
    EXPECT_EQ(field->Text(), "");

    Click({50, 15});
    EXPECT_TRUE(field->Active());
    Type("👍🏽好 <b>👍🏽");
    EXPECT_EQ(field->Text(), "👍🏽好 <b>👍🏽");
    EXPECT_FALSE(field->Owner().Find("Area/Hint")->Active());

    // A click elsewhere deactivates the field.
    Click({300, 200});
    EXPECT_FALSE(field->Active());
}

TEST_F(Fields, BackspaceAndDeleteRemoveWholeEmoji) {
    Click({50, 15});                  // activates the field
    Type("👍🏽好 <b>👍🏽");  // each emoji consists of two characters: a thumb and its skin tone
    PressKeys({KeyCode::Backspace, KeyCode::Home, KeyCode::Delete});
    EXPECT_EQ(field->Text(), "好 <b>");
}

TEST_F(Fields, ClickPutsCaretAtNearestEdgeOfCharacter) {
    Click({50, 15});  // activates the field
    Type("好 <b>");
    // Characters are 10 wide. This is the left half of the second character, so the caret goes before it.
    Click({13, 15});
    EXPECT_EQ(field->CaretIndex(), 1);

    // Hebrew text ends on the left.
    field->SetText("שלום");
    Click({3, 15});
    EXPECT_EQ(field->CaretIndex(), 4);
}

TEST_F(Fields, TextSelectedWithMouseIsCutToClipboard) {
    field->SetText("abcdef");
    Click({5, 15});
    Drag({11, 15}, {41, 15});  // from the "b" to the "e"
    EXPECT_EQ(field->SelectionAnchor(), 1);
    EXPECT_EQ(field->CaretIndex(), 4);

    PressKeys({KeyCode::X}, ShortcutKey);
    EXPECT_EQ(field->Text(), "aef");
    EXPECT_EQ(Clipboard::Get(), "bcd");
}

TEST_F(Fields, PastedLinesReplaceSelectionAndAreJoined) {
    field->SetText("aef");
    Click({5, 15});
    Clipboard::Set("1\n2");
    // Select the last character.
    PressKeys({KeyCode::End});
    PressKeys({KeyCode::LeftArrow}, ShiftKey);

    PressKeys({KeyCode::V}, ShortcutKey);
    EXPECT_EQ(field->Text(), "ae1 2");
}

TEST_F(Fields, TypedTextReplacesSelection) {
    field->SetText("ae1 2");
    Click({5, 15});
    PressKeys({KeyCode::A}, ShortcutKey);  // selects everything
    Type("z");
    EXPECT_EQ(field->Text(), "z");
}

TEST_F(Fields, SelectionIsVisibleEvenWhileCaretBlinks) {
    field->SetText("abc");
    field->ActivateInputField();
    // The caret is visible for 0.6 seconds and then invisible for as long. Stop after 0.9 seconds.
    for (int i = 0; i < 3; ++i) app->RunFrame(0.3);
    const auto caret = field->Owner().Find("Area/Caret")->GetComponent<CanvasRenderer>();
    EXPECT_EQ(caret->Tint(), Colour::Clear());

    // The same object draws the selection.
    PressKeys({KeyCode::A}, ShortcutKey);
    EXPECT_EQ(caret->Tint(), Colour::White());
}

TEST_F(Fields, LongTextScrollsOnlyIfCaretWouldLeaveField) {
    ActivateAtEndOfLongText();
    // The text is 260 wide and the caret 3, but the field only 100.
    EXPECT_NEAR(ReadScrollPosition(), -163, 0.01f);
    PressKeys({KeyCode::LeftArrow});
    EXPECT_NEAR(ReadScrollPosition(), -163, 0.01f);
    PressKeys({KeyCode::Home});
    EXPECT_EQ(ReadScrollPosition(), 0);
}

TEST_F(Fields, HiddenFieldScrollsBackToStart) {
    ActivateAtEndOfLongText();
    for (const bool shown : {false, true}) field->Owner().SetActive(shown);
    EXPECT_EQ(ReadScrollPosition(), 0);

    // A press activates the field again. The text must not scroll to the old caret first: then another
    // character would be under the pointer.
    Click({51, 15});
    EXPECT_EQ(field->CaretIndex(), 5);
    EXPECT_EQ(ReadScrollPosition(), 0);
}

/// Tests of scripts that use the client as a user would.
class Robots : public Widgets {
protected:
    /// Runs a script to its end. Returns the step that wasn't possible, or an empty text.
    std::string RunScript(const char* script) {
        Robot robot(script);
        const auto runStep = [&] {
            robot.Update();
            return robot.Done();
        };
        // The robot gives up after half a minute. That's 1800 frames.
        EXPECT_TRUE(app->RunUntil(runStep, 4000));
        return robot.Failure();
    }
    /// Adds the main camera. It's at the origin and looks along the z axis.
    static SceneObject* AddMainCamera() {
        SceneObject* eye = SceneObject::Create("Eye");
        eye->SetTag("MainCamera");
        eye->AddComponent<Camera>();
        return eye;
    }
    /// Adds a box to the world that pointers can hit.
    static SceneObject* AddBox(const char* name, Vector3 place) {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(place);
        object->AddComponent<BoxCollider>();
        return object;
    }
};

TEST_F(Robots, RobotPressesButtonAsSoonAsNothingCoversIt) {
    AddButton("Send");
    SceneObject* cover = Box("Cover", canvas, {0, 0, 400, 300});
    cover->AddComponent<Image>();
    Robot robot("# a comment\n\nwait Send\npress Canvas/Send\npress Nobody\n");
    app->AddStep(FrameMoment::Devices, [&] { robot.Update(); });
    for (int i = 0; i < 20; ++i) app->RunFrame();
    EXPECT_EQ(clicks, 0);

    cover->SetActive(false);
    for (int i = 0; i < 20; ++i) app->RunFrame();
    EXPECT_EQ(clicks, 1);

    // The last step is impossible, so the robot gives up after half a minute: 1800 frames.
    EXPECT_TRUE(app->RunUntil([&] { return robot.Done(); }, 4000));
    EXPECT_EQ(robot.Failure(),
              "robot: line 5: press Nobody isn't possible: no object with this name is visible");
}

TEST_F(Robots, ListOfControlsHasPathAndTypeOfEach) {
    AddButton("Send");
    Box("Cover", canvas, {0, 0, 400, 300})->AddComponent<Image>();  // images aren't controls
    app->RunFrame();
    EXPECT_EQ(Robot::ListControls(), "Canvas/Send engine.ui.Button\n");
}

TEST_F(Robots, RobotPressesButtonBehindTransparentImageButNotBehindOpaqueOne) {
    render::Start(*app);
    AddButton("Send");
    // Pointers pass through the curtain, but it hides the button.
    const auto curtain = Add<Image>("Curtain", {0, 0, 400, 300});
    curtain->raycastTarget = false;
    app->RunFrame();
    EXPECT_EQ(RunScript("press Send"), "robot: line 1: press Send isn't possible: Canvas/Curtain covers it");
    EXPECT_EQ(clicks, 0);

    curtain->SetColour({1, 1, 1, 0.5f});
    EXPECT_EQ(RunScript("press Send"), "");
    app->RunFrame();
    EXPECT_EQ(clicks, 1);
    render::Stop();
}

TEST_F(Robots, RobotPressesAndHoldsObjectInWorldAndKeys) {
    AddMainCamera()->AddComponent<PhysicsRayCaster>();
    const auto lamp = AddBox("Lamp", {1, 1, 5})->AddComponent<PressTrigger>();
    SceneObject* wall = AddBox("Wall", {0.8f, 0.8f, 4});  // hides the lamp
    AddBox("Behind", {0, 0, -5});                         // behind the camera

    // The log has the events with their time in seconds: "down 1".
    Lines log;
    const auto logAs = [&](const char* event) {
        return [&log, event, this](auto&...) {
            log.push_back(Format("{0} {1}", event, std::lround(app->clock.Time())));
        };
    };
    lamp->onDown += logAs("down");
    lamp->onUp += logAs("up");
    Vector2 dragged;  // from the last press to its release, in pixels
    lamp->onUp += [&](PointerData& data) { dragged = data.position - data.pressPosition; };

    // Press the lamp, then hold it for 2 seconds while dragging it by (40, -3). Hold W for 3 seconds, and the
    // space bar for half a second. The last step is impossible.
    Input& device = Input::Get();
    InputSource::SetCurrent(&device);
    Robot robot("press Lamp\nhold Lamp 40 -3 2\nkey W 3\nkey Space 0.5\npress Behind");
    app->AddStep(FrameMoment::Devices, [&] {
        robot.Update();
        device.BeginFrame();
        if (device.KeyWentDown(KeyCode('w')) || device.KeyWentDown(KeyCode::Space)) logAs("key down")();
        if (device.KeyWentUp(KeyCode('w'))) logAs("key up")();
    });

    // For a second, the wall is in the way.
    for (int i = 0; i < 60; ++i) app->RunFrame();
    EXPECT_EQ(log, Lines());

    wall->Destroy();
    app->RunUntil([&] { return robot.Done(); });
    EXPECT_EQ(log, (Lines{"down 1", "up 1",          // press Lamp
                          "down 1", "up 3",          // hold Lamp
                          "key down 3", "key up 6",  // key W
                          "key down 6"}));           // key Space
    EXPECT_EQ(dragged, (Vector2{40, -3}));
    EXPECT_EQ(robot.Failure(),
              "robot: line 5: press Behind isn't possible: no object with this name is visible");
}

TEST_F(Robots, RobotWithHeadsetReachesOnlyWhatOneEyeSees) {
    SceneObject* eye = AddMainCamera();
    AddBox("Ahead", {0.5f, 0, 5});
    AddBox("Aside", {2.5f, 0, 5});  // visible on the wide screen, but not in the narrower view of an eye
    EXPECT_EQ(RunScript("press Ahead\npress Aside"), "");

    eye->AddComponent<StereoView>();
    EXPECT_EQ(RunScript("press Ahead\npress Aside"),
              "robot: line 2: press Aside isn't possible: no object with this name is visible");
}

TEST(Robot, InvalidStepIsRefusedWithLineAndReason) {
    const std::pair<const char*, const char*> scripts[] = {
        {"wait A\nclick A", "robot: line 2: click A: there is no such step"},
        {"press", "robot: line 1: press: the name is missing"},
        {"hold W", "robot: line 1: hold W: a number is missing"},
        {"drag A 1 up", "robot: line 1: drag A 1 up: two numbers have to follow the name"}};
    for (const auto& [script, message] : scripts) {
        try {
            ui::Robot robot(script);
            ADD_FAILURE() << "no error for: " << script;
        } catch (const InvalidArgumentError& error) {
            EXPECT_STREQ(error.what(), message);
        }
    }
}
