#include <random>

#include "client/ui/keyboard/editing/WebPageField.h"
#include "engine/ui/widgets/Image.h"
#include "tests/client/ui/keyboard/editing/FieldStage.h"
#include "tests/engine/media/web/FakeBrowser.h"

namespace Telvo::VR::IME {

using testing::ElementsAre;

namespace {

/// Fake keyboard. Remembers whether it's shown, and for which field.
class TestKeyboard : public Component, public IKeyboard {
public:
    bool IsActive() const override { return shown; }
    void SetActive(bool active) override { shown = active; }
    bool IsDone() const override { return false; }
    bool WasCanceled() const override { return false; }
    void FinishInput(FinishAction) override {}
    void ProcessKeyDown(KeyCode code, char32_t c, uint32_t modifiers) override {
        field->ProcessEvent({code, c, modifiers});
    }
    void SetInputField(IVrInputField* inputField) override {
        if (field && !(field == Ref<IVrInputField>(inputField))) field->DeactivateInputField();
        field = inputField;
    }
    IVrInputField* GetInputField() const override { return field.Get(); }
    bool IsCapsLock() const override { return false; }
    void ClearInput() override {}
    SupportedInputMethod GetCurrentInputMethod() const override { return SupportedInputMethod::NONE; }
    void InputSequence(const std::string&) override {}

    bool shown = false;
    Ref<IVrInputField> field;
};

class Fields : public FieldStage {
protected:
    Fields() {
        keyboard = SceneObject::Create("Keyboard")->AddComponent<TestKeyboard>();
        AbstractInputField::Keyboard = keyboard;
    }
    ~Fields() override { AbstractInputField::Keyboard = nullptr; }

    /// Expects that no line is cut off, and that the caret is visible and at the same place as in a layout of
    /// the whole text.
    void ExpectCaretInSight(const std::string& after) {
        Label& label = LabelOf(*lines);
        TextLayout whole;
        whole.Populate(lines->TextValue(), label.Settings(label.Rectangle().Size()));
        const int caret = CaretOf(*lines).GetIndex();
        const auto& place = whole.Characters()[static_cast<size_t>(caret)];
        const TextLayout& shown = label.ShownLayout();
        ASSERT_LE(shown.Lines().size(), 3u) << after;
        // The visible part begins with one of the whole text's lines. Find that line, and compare the caret's
        // place relative to it.
        for (size_t first = 0; first < whole.Lines().size(); ++first) {
            const auto start = static_cast<size_t>(whole.Lines()[first].start);
            if (whole.Text().compare(start, shown.Text().size(), shown.Text()) != 0) continue;
            const int local = caret - static_cast<int>(start);
            if (local < 0 || local > shown.CharacterCount()) continue;
            const auto& seen = shown.Characters()[static_cast<size_t>(local)];
            const float down = whole.Lines()[first].top - place.y;
            if (std::abs(seen.x - place.x) < 0.01f && std::abs(shown.Lines()[0].top - seen.y - down) < 0.01f)
                return;
        }
        ADD_FAILURE() << after << ": the caret is out of sight in \"" << lines->TextValue() << "\" at "
                      << caret << ", shown is \"" << label.Text() << "\"";
    }

    TestKeyboard* keyboard;
};

}  // namespace

TEST_F(Fields, FieldTakesTextAfterAPressHasShownTheKeyboard) {
    std::vector<std::string> endedTexts, setTexts;
    line->onEndInput += [&](const std::string& text) { endedTexts.push_back(text); };
    line->onValueChanged += [&](const std::string& text) { setTexts.push_back(text); };
    Type(*line, "lost");
    EXPECT_EQ(line->TextValue(), "");

    Click({60, 20});
    EXPECT_TRUE(line->IsInteractive());
    EXPECT_TRUE(keyboard->shown);
    EXPECT_EQ(keyboard->GetInputField(), line);

    // Keys of the device's own keyboard have no effect on the field, but they don't make the player walk
    // either.
    input.Type("wasd");
    app->RunFrame();
    Type(*line, "<b>你好");
    EXPECT_EQ(Shown(*line), "<b>你好");
    EXPECT_FALSE(line->Owner().Find("Area/Hint")->Active());

    // Typing raises no onValueChanged, only SetTextValue() does. That also selects the text, so the next
    // letter replaces it.
    line->FinishInput();
    EXPECT_TRUE(setTexts.empty());
    line->SetTextValue("hello");
    Type(*line, "q");
    EXPECT_EQ(line->TextValue(), "q");
    EXPECT_THAT(setTexts, ElementsAre("hello"));
    EXPECT_THAT(endedTexts, ElementsAre("<b>你好"));
}

TEST_F(Fields, FieldTakesNoTextWithoutFocusOrWhileDisabled) {
    // A press on another field takes the focus away, and so does Escape.
    Click({60, 20});
    ASSERT_TRUE(line->IsInteractive());
    Click({60, 150});
    EXPECT_FALSE(line->IsInteractive());
    EXPECT_TRUE(lines->IsInteractive());
    Press(*lines, KeyCode::Escape);
    EXPECT_FALSE(lines->IsInteractive());

    // A field that is disabled loses the focus, and a press doesn't bring it back.
    Click({60, 150});
    lines->SetInteractable(false);
    Type(*lines, "lost");
    Click({60, 150});
    Type(*lines, "lost");
    EXPECT_EQ(lines->TextValue(), "");
}

TEST_F(Fields, SingleLineShowsThePartAroundTheCaret) {
    // Nine characters fit.
    line->ActivateInputField();
    Type(*line, "abcdefghijkl");
    EXPECT_EQ(Shown(*line), "defghijkl");

    // The text only scrolls once the caret would leave the visible part.
    for (int i = 0; i < 9; ++i) Press(*line, KeyCode::LeftArrow);
    EXPECT_EQ(Shown(*line), "defghijkl");
    Press(*line, KeyCode::LeftArrow);
    EXPECT_EQ(Shown(*line), "cdefghijk");
    Press(*line, KeyCode::Home);
    EXPECT_EQ(Shown(*line), "abcdefghi");

    // Because of zero-width characters, the visible part has more characters than the text that is pasted
    // next. The field must still show the end of the pasted text.
    SetState(*line, "|\u200B\u200B\u200B\u200Babcdefghijkl");
    Clipboard::Set("1234567890");
    Press(*line, KeyCode::V, ShortcutKey);
    EXPECT_EQ(Shown(*line), "234567890");

    // At this width, the field has no room for text.
    RectangleTransform& place = *RectangleTransform::Of(line->Owner());
    place.SetWidth(60);
    app->RunFrame();
    line->UpdateText();
    EXPECT_EQ(Shown(*line), "");
    // The text appears as soon as there's room for it.
    place.SetWidth(110);
    app->RunFrame();
    EXPECT_EQ(Shown(*line), "7890");
}

TEST_F(Fields, LongFieldScrollsToTheCaret) {
    // Four lines of up to ten characters. Three fit.
    lines->ActivateInputField();
    Type(*lines, "一二三四五六七八九十甲乙丙丁戊己庚辛壬癸子丑寅卯辰巳午未申酉戌亥");
    EXPECT_EQ(Shown(*lines), "甲乙丙丁戊己庚辛壬癸子丑寅卯辰巳午未申酉戌亥");
    Press(*lines, KeyCode::Home);
    EXPECT_EQ(Shown(*lines), "一二三四五六七八九十甲乙丙丁戊己庚辛壬癸子丑寅卯辰巳午未申酉");

    // The caret also stays in sight after random keys and texts.
    std::mt19937 random(18);
    const KeyCode keys[] = {KeyCode::UpArrow,   KeyCode::UpArrow,   KeyCode::DownArrow,
                            KeyCode::LeftArrow, KeyCode::Backspace, KeyCode::RightArrow,
                            KeyCode::Delete,    KeyCode::End,       KeyCode::Home};
    const char* typed[] = {"\n", "你", "好", "a", "word ", "。", "\n\n"};
    for (int i = 0; i < 3000 && !HasFailure(); ++i) {
        const size_t action = random() % 20;
        if (action < std::size(keys))
            Press(*lines, keys[action], random() % 4 ? NoModifier : ShiftKey);
        else
            Type(*lines, typed[random() % std::size(typed)]);
        // Begin with an empty field again from time to time.
        if (i % 500 == 499) lines->SetTextValue("");
        ExpectCaretInSight("step " + std::to_string(i));
    }
}

TEST_F(Fields, SelectionIsDrawnBehindItsVisibleCharacters) {
    // Positions are relative to the middle of the text's rectangle. The first character of a line begins at
    // -50, and each is 10 wide and 20 high.
    line->ActivateInputField();
    SetState(*line, "ab[cd|ef");
    app->RunFrame();
    EXPECT_THAT(Covered(*line), ElementsAre(Rectangle{-30, -10, 20, 20}));

    // A selection over three lines.
    lines->ActivateInputField();
    SetState(*lines, "a[b\n一二三四五六七八九十cd|e");
    app->RunFrame();
    const Rectangle three[] = {{-40, 10, 10, 20}, {-50, -10, 100, 20}, {-50, -30, 20, 20}};
    EXPECT_THAT(Covered(*lines), testing::ElementsAreArray(three));

    // Now the selection begins two lines above the visible part. Only the visible lines are drawn.
    SetState(*lines, "1[\n2\n3\n4\n5|6");
    app->RunFrame();
    const Rectangle rest[] = {{-50, 10, 10, 20}, {-50, -10, 10, 20}, {-50, -30, 10, 20}};
    EXPECT_THAT(Covered(*lines), testing::ElementsAreArray(rest));
}

TEST_F(Fields, CaretBlinksAtTheSameSpeedAtAnyFrameRate) {
    for (const int rate : {20, 60, 144}) {
        line->DeactivateInputField();
        app->RunFrame();
        EXPECT_TRUE(Covered(*line).empty());

        // Note when the caret appears and disappears within 3 s.
        line->ActivateInputField();
        std::vector<double> changes;
        bool seen = false;
        for (int frame = 0; frame < 3 * rate; ++frame) {
            line->ActivateInputField();  // a second call must not make the caret blink faster
            app->RunFrame(1.0 / rate);
            if (Covered(*line).empty() == seen) changes.push_back((frame + 1.0) / rate);
            seen = !Covered(*line).empty();
        }

        // The caret follows a sine wave that advances by 0.08 radians 60 times a second. It changes after
        // each half of the wave, which takes 0.65 s.
        const double half = 3.14159265 / 0.08 / 60;
        ASSERT_EQ(changes.size(), 4u) << rate;
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(changes[static_cast<size_t>(i)], half * (i + 1), 1.5 / rate);
    }
}

TEST_F(Fields, SelectionDoesNotBlink) {
    line->ActivateInputField();
    app->RunFrame();
    // SetTextValue() selects the whole text.
    line->SetTextValue("ab");
    for (int frame = 0; frame < 120; ++frame) {
        app->RunFrame();
        ASSERT_FALSE(Covered(*line).empty()) << frame;
    }

    line->SetTextValue("");
    line->DeactivateInputField();
    app->RunFrame();
    EXPECT_TRUE(Covered(*line).empty());
}

TEST_F(Fields, PointerPlacesCaretAndSelectsText) {
    // The text begins at x = 30, and each character is 10 wide.
    line->ActivateInputField();
    Type(*line, "abcdefghijkl");  // "defghijkl" is visible
    Click({30 + 24, 38});         // above the letters
    EXPECT_EQ(State(*line), "abcde|fghijkl");
    Drag({30 + 12, 20}, {30 + 38, 20});
    EXPECT_EQ(State(*line), "abcd[efg|hijkl");

    // While the pointer is beyond the field's edge, the selection grows by one character with each event.
    input.MoveMouse({42, 20});
    app->RunFrame();
    input.PressButton();
    app->RunFrame();
    for (float x = 20; x > 15; --x) {
        input.MoveMouse({x, 20});
        app->RunFrame();
    }
    input.ReleaseButton();
    app->RunFrame();
    EXPECT_EQ(State(*line), "|abcd[efghijkl");
    EXPECT_EQ(Shown(*line), "abcdefghi");

    // The field with several lines: its text begins at y = 120, and each line is 20 high.
    lines->ActivateInputField();
    Type(*lines, "1\n2\n345\n6\n7890");  // the last three lines are visible
    Click({30 + 12, 120 + 50});
    EXPECT_EQ(State(*lines), "1\n2\n3|45\n6\n7890");
    Click({30 + 80, 120 + 30});
    EXPECT_EQ(State(*lines), "1\n2\n345\n6|\n7890");
    // A drag beyond the upper edge also selects the line above.
    Drag({30 + 12, 120 + 50}, {30 + 12, 120 + 70});
    EXPECT_EQ(State(*lines), "1\n2|\n3[45\n6\n7890");
}

TEST_F(Fields, CopiedFieldHasItsOwnCaretAndText) {
    line->ActivateInputField();
    Type(*line, "abc");
    SceneObject* copy = Instantiate(line->Owner(), canvas);
    app->RunFrame();
    const auto field = copy->GetComponent<VrInputField>();
    EXPECT_EQ(copy->GetComponentsBelow<DefaultCaret>(true).size(), 1u);

    field->ActivateInputField();
    Type(*field, "d");
    EXPECT_EQ(field->TextValue(), "d");
    EXPECT_EQ(State(*line), "abc|");

    // The keyboard forgets a field that is gone.
    copy->Destroy();
    EXPECT_EQ(keyboard->GetInputField(), nullptr);
    app->RunFrame();
}

TEST_F(Fields, ClearButtonIsVisibleWhileThereIsText) {
    const Template built(JsonData::Parse(R"({"name":"F","components":[{"type":"engine.RectangleTransform"},
        {"type":"Telvo.VR.IME.VrInputFieldCustom","fields":{"_textComponent":{"ref":"t"},"_deleteButton":{"ref":"b"}}}],
        "children":[{"name":"Area","components":[{"type":"engine.RectangleTransform"}],"children":[
            {"name":"Text","components":[{"type":"engine.RectangleTransform"},{"type":"engine.ui.Label","id":"t"}]}]},
            {"name":"Clear","components":[{"type":"engine.RectangleTransform"},{"type":"engine.ui.Button","id":"b"}]}]})"),
                         "test");
    const auto field = Instantiate(built.Root(), canvas)->GetComponent<VrInputFieldCustom>();
    SceneObject& clear = *field->Owner().Find("Clear");
    app->RunFrame();
    EXPECT_FALSE(clear.Active());

    field->ActivateInputField();
    Type(*field, "abc");
    app->RunFrame();
    EXPECT_TRUE(clear.Active());

    clear.GetComponent<Button>()->Press();
    app->RunFrame();
    EXPECT_EQ(field->TextValue(), "");
    EXPECT_FALSE(clear.Active());
}

TEST_F(Fields, KeyboardTypesIntoWebPageAfterAPressOnItsText) {
    FakeBrowser browser;
    web::Start(*app);
    SceneObject& object = Add<RawImage>("Page", {200, 100, 100, 50})->Owner();
    object.AddComponent<WebPage>();
    const auto field = object.AddComponent<WebPageField>();
    // The page has the focus in one of its text fields, but the user hasn't pressed anything yet.
    browser.PageAt(0)->editing = true;
    app->RunFrame();
    EXPECT_FALSE(keyboard->shown);

    Click({250, 120});
    EXPECT_TRUE(keyboard->shown);
    EXPECT_EQ(keyboard->GetInputField(), field);

    // Discard the calls for the click.
    browser.Calls();
    keyboard->ProcessKeyDown(KeyCode::None, U'你', NoModifier);
    field->FinishInput();
    EXPECT_THAT(browser.Calls(), ElementsAre("type 你"));
    // The page gets a line break as the Return key, whose code is 13.
    keyboard->ProcessKeyDown(KeyCode::None, U'\n', NoModifier);
    EXPECT_THAT(browser.Calls(), ElementsAre("key 13"));

    object.Destroy();
    app->RunFrame();
}

}  // namespace Telvo::VR::IME
