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
        Button* button = Add<Image>(name, {0, 0, 100, 50})->Owner().AddComponent<Button>();
        button->onClick += [this] { ++clicks; };
        return button;
    }
    /// Adds a slider of 200 x 20 pixels in the screen's lower left corner, for whole numbers from 0 to 10.
    Slider* AddSlider() {
        return Build<Slider>(R"({"name":"Slider","components":[)" + RectangleData("[200,20]") +
                             R"(,{"type":"engine.ui.Image"},
        {"type":"engine.ui.Slider","fields":{"maxValue":10,"wholeNumbers":true,"handle":{"ref":"h"},"fill":{"ref":"f"}}}],
        "children":[{"name":"Fill","components":[)" +
                             RectangleData("[0,20]", "f") + R"(]},
        {"name":"Handle","components":[)" +
                             RectangleData("[10,20]", "h") + "]}]}");
    }
    /// Adds a view of 100 x 100 pixels in the screen's lower left corner, with a scroll bar. Its content is
    /// 150 wide and 400 high.
    ScrollView* AddScrollView() {
        return Build<ScrollView>(R"({"name":"View","components":[)" + RectangleData("[100,100]") +
                                 R"(,{"type":"engine.ui.Image"},{"type":"engine.ui.Clip"},
        {"type":"engine.ui.ScrollView","fields":{"horizontal":true,"inertia":false,"content":{"ref":"c"},"mark":{"ref":"m"}}}],
        "children":[{"name":"Scroll bar","active":false,"components":[{"id":"m","type":"engine.RectangleTransform"}]},
        {"name":"Content","components":[{"id":"c","type":"engine.RectangleTransform","fields":
        {"anchorMin":[0,1],"anchorMax":[0,1],"pivot":[0,1],"sizeDelta":[150,400]}}]}]})");
    }

    static constexpr Vector2 OnButton{50, 25};
    int clicks = 0;
};

TEST_F(Widgets, ButtonTakesClicksOnlyWhileItAndItsGroupAreInteractable) {
    Button* button = AddButton("Button");
    Click(OnButton);
    EXPECT_EQ(clicks, 1);
    EXPECT_EQ(button->State(), SelectionState::Selected);
    input.TypeKey(KeyCode::Return);  // doesn't click the selected button
    app->RunFrame();
    EXPECT_EQ(clicks, 1);

    button->SetInteractable(false);
    EXPECT_EQ(button->State(), SelectionState::Disabled);
    Click(OnButton);
    EXPECT_EQ(clicks, 1);
    button->onClick.Raise();  // code can still do this
    EXPECT_EQ(clicks, 2);

    button->SetInteractable(true);
    canvas->AddComponent<CanvasGroup>()->SetInteractable(false);
    EXPECT_EQ(button->State(), SelectionState::Disabled);
    Click(OnButton);
    EXPECT_EQ(clicks, 2);
}

TEST_F(Widgets, OnlyOneToggleOfGroupIsOn) {
    const auto group = canvas->AddComponent<ToggleGroup>();
    std::vector<Toggle*> toggles;  // side by side, each 50 pixels wide
    Lines log;
    for (size_t i = 0; i < 3; ++i) {
        Image* image = Add<Image>("Toggle", {static_cast<float>(i) * 50, 0, 50, 50});
        toggles.push_back(image->Owner().AddComponent<Toggle>());
        toggles[i]->SetGroup(group);
        toggles[i]->onValueChanged +=
            [&log, i](bool on) { log.push_back(std::to_string(i) + (on ? " on" : " off")); };
    }

    constexpr Vector2 OnSecondToggle{75, 25};
    toggles[0]->SetIsOn(true);
    Click(OnSecondToggle);
    EXPECT_EQ(log, (Lines{"0 on", "0 off", "1 on"}));

    // In a group, a click can't turn a toggle off.
    Click(OnSecondToggle);
    EXPECT_TRUE(toggles[1]->IsOn());

    toggles[2]->SetIsOnWithoutNotify(true);
    EXPECT_FALSE(toggles[1]->IsOn());
    EXPECT_EQ(log.size(), 3u);

    // Without its group, a toggle can be turned off.
    toggles[2]->SetGroup(nullptr);
    toggles[2]->SetIsOn(false);
    EXPECT_FALSE(toggles[2]->IsOn());
}

TEST_F(Widgets, SliderFollowsPointerAndReportsItsValue) {
    Slider* slider = AddSlider();  // 200 pixels wide, for whole numbers from 0 to 10
    float reportedValue = -1;
    slider->onValueChanged += [&](float value) { reportedValue = value; };

    // A click in the middle fills the left half.
    Click({101, 10});
    EXPECT_EQ(reportedValue, 5);
    EXPECT_EQ(slider->Owner().Find("Fill")->Transform().Position().x, 0);
    EXPECT_EQ(RectangleTransform::Of(*slider->Owner().Find("Fill"))->Size().x, 100);

    Drag({101, 10}, {900, 10});  // far beyond the slider's end
    EXPECT_EQ(slider->Value(), 10);
    EXPECT_EQ(reportedValue, 10);

    slider->SetValueWithoutNotify(3.4f);
    EXPECT_EQ(slider->Value(), 3);
    EXPECT_EQ(reportedValue, 10);
}

TEST_F(Widgets, ScrollViewMovesContentUpToItsEdges) {
    // The view is 100 x 100 units large, and its content is 150 wide and 400 high.
    ScrollView* view = AddScrollView();
    RectangleTransform& content = *view->Content();
    const RectangleTransform& scrollBar = *RectangleTransform::Of(*view->Owner().Find("Scroll bar"));

    // At first, the uppermost quarter is in view. 1 stands for the top, and 0 for the bottom.
    EXPECT_EQ(view->VerticalPosition(), 1);
    app->RunFrame();
    EXPECT_EQ(scrollBar.AnchorMin().y, 0.75f);
    EXPECT_EQ(scrollBar.AnchorMax().y, 1);

    Drag({50, 20}, {50, 80});
    EXPECT_EQ(content.AnchoredPosition(), (Vector2{0, 60}));
    Drag({50, 20}, {20, 20});
    EXPECT_EQ(content.AnchoredPosition(), (Vector2{-30, 60}));
    for (int i = 0; i < 10; ++i) Drag({90, 5}, {5, 95});  // as far as it goes
    EXPECT_EQ(content.AnchoredPosition(), (Vector2{100 - 150, 400 - 100}));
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
        SetFontOf10x20(*label);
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
    Type("好 <b>");
    EXPECT_EQ(field->Text(), "好 <b>");
    EXPECT_FALSE(field->Owner().Find("Area/Hint")->Active());

    Click({300, 200});  // beside the field
    EXPECT_FALSE(field->Active());
}

TEST_F(Fields, BackspaceAndDeleteRemoveWholeEmoji) {
    Click({50, 15});              // activates the field
    Type("👍🏽好👍🏽");  // each emoji consists of two characters: a thumb and its skin tone
    EXPECT_EQ(field->Text(), "👍🏽好👍🏽");
    PressKeys({KeyCode::Backspace, KeyCode::Home, KeyCode::Delete});
    EXPECT_EQ(field->Text(), "好");
}

TEST_F(Fields, ClickPutsCaretAtNearestEdgeOfCharacter) {
    Click({50, 15});  // activates the field
    field->SetText("abcd");
    Click({13, 15});  // on the left half of the "b", since characters are 10 wide
    EXPECT_EQ(field->CaretIndex(), 1);

    field->SetText("שלום");  // Hebrew text ends on the left
    Click({3, 15});
    EXPECT_EQ(field->CaretIndex(), 4);
}

TEST_F(Fields, TextSelectedWithMouseIsCutToClipboard) {
    field->SetText("abcdef");
    Click({50, 15});           // activates the field
    Drag({11, 15}, {41, 15});  // from the "b" to the "e", since characters are 10 wide
    EXPECT_EQ(field->SelectionAnchor(), 1);
    EXPECT_EQ(field->CaretIndex(), 4);

    PressKeys({KeyCode::X}, ShortcutKey);
    EXPECT_EQ(field->Text(), "aef");
    EXPECT_EQ(Clipboard::Get(), "bcd");
}

TEST_F(Fields, PastedOrTypedTextReplacesSelection) {
    field->SetText("abc");
    Click({50, 15});  // activates the field
    PressKeys({KeyCode::End});
    PressKeys({KeyCode::LeftArrow}, ShiftKey);  // selects the "c"
    Clipboard::Set("1\n2");
    PressKeys({KeyCode::V}, ShortcutKey);
    EXPECT_EQ(field->Text(), "ab1 2");  // the field has only one line

    PressKeys({KeyCode::A}, ShortcutKey);  // selects everything
    Type("z");
    EXPECT_EQ(field->Text(), "z");
}

TEST_F(Fields, SelectionIsVisibleEvenWhileCaretBlinks) {
    field->SetText("abc");
    field->ActivateInputField();
    // The caret is visible for 0.6 seconds and then invisible for as long. Stop after 0.9 seconds.
    for (int i = 0; i < 3; ++i) app->RunFrame(/*seconds=*/0.3);
    const auto caret = field->Owner().Find("Area/Caret")->GetComponent<CanvasRenderer>();
    EXPECT_EQ(caret->Tint(), Colour::Clear());

    // The same object draws the selection.
    PressKeys({KeyCode::A}, ShortcutKey);
    EXPECT_EQ(caret->Tint(), Colour::White());
}

TEST_F(Fields, LongTextScrollsOnlyIfCaretWouldLeaveField) {
    ActivateAtEndOfLongText();
    constexpr float Field = 100, Text = 260, Caret = 3;  // widths
    EXPECT_NEAR(ReadScrollPosition(), Field - Text - Caret, 0.01f);
    PressKeys({KeyCode::LeftArrow});
    EXPECT_NEAR(ReadScrollPosition(), Field - Text - Caret, 0.01f);
    PressKeys({KeyCode::Home});
    EXPECT_EQ(ReadScrollPosition(), 0);
}

TEST_F(Fields, HiddenFieldScrollsBackToStart) {
    ActivateAtEndOfLongText();
    field->Owner().SetActive(false);
    field->Owner().SetActive(true);
    EXPECT_EQ(ReadScrollPosition(), 0);

    // A click activates the field again, without scrolling to the old caret.
    Click({51, 15});  // after the fifth character, since characters are 10 wide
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
        EXPECT_TRUE(app->RunUntil(runStep, /*frames=*/4000));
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
    Robot robot("wait Send\npress Canvas/Send");
    app->AddStep(FrameMoment::Devices, [&] { robot.Update(); });
    for (int i = 0; i < 20; ++i) app->RunFrame();
    EXPECT_EQ(clicks, 0);

    cover->SetActive(false);
    for (int i = 0; i < 20; ++i) app->RunFrame();
    EXPECT_EQ(clicks, 1);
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

    Lines log;  // events with their time in seconds, such as "lamp down 1"
    const auto logAs = [&](const char* event) {
        return [&log, event, this](auto&...) {
            log.push_back(Format("{0} {1}", event, std::lround(app->clock.Time())));
        };
    };
    lamp->onDown += logAs("lamp down");
    lamp->onUp += logAs("lamp up");
    Vector2 dragged;  // from the last press to its release, in pixels
    lamp->onUp += [&](PointerData& data) { dragged = data.position - data.pressPosition; };

    Input& device = Input::Get();
    InputSource::SetCurrent(&device);
    Robot robot("press Lamp\nhold Lamp 40 -3 2\nkey W 3\nkey Space 0.5");
    app->AddStep(FrameMoment::Devices, [&] {
        robot.Update();
        device.BeginFrame();
        if (device.KeyWentDown(KeyCode('w'))) logAs("W down")();
        if (device.KeyWentUp(KeyCode('w'))) logAs("W up")();
        if (device.KeyWentDown(KeyCode::Space)) logAs("space down")();
    });

    for (int i = 0; i < 60; ++i) app->RunFrame();  // a second
    EXPECT_EQ(log, Lines());

    wall->Destroy();
    app->RunUntil([&] { return robot.Done(); });
    EXPECT_EQ(log, (Lines{"lamp down 1", "lamp up 1",  // press Lamp
                          "lamp down 1", "lamp up 3",  // hold Lamp 40 -3 2
                          "W down 3", "W up 6",        // key W 3
                          "space down 6"}));           // key Space 0.5
    EXPECT_EQ(dragged, (Vector2{40, -3}));
    EXPECT_EQ(robot.Failure(), "");
}

TEST_F(Robots, RobotPressesOnlyWhatCameraOrEyeOfHeadsetSees) {
    SceneObject* eye = AddMainCamera();
    AddBox("Ahead", {0.5f, 0, 5});
    AddBox("Aside", {2.5f, 0, 5});
    AddBox("Behind", {0, 0, -5});
    EXPECT_EQ(RunScript("press Ahead\npress Aside\npress Behind"),
              "robot: line 3: press Behind isn't possible: no object with this name is visible");

    // The eye of a headset has a narrower view than the screen.
    eye->AddComponent<StereoView>();
    EXPECT_EQ(RunScript("press Ahead\npress Aside"),
              "robot: line 2: press Aside isn't possible: no object with this name is visible");
}

TEST(Robot, InvalidStepIsRefusedWithLineAndReason) {
    const std::pair<const char*, const char*> scripts[] = {
        {"# a comment\n\nwait A\nclick A", "robot: line 4: click A: there is no such step"},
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
