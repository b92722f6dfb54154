#include <random>

#include "client/ui/keyboard/editing/WebPageField.h"
#include "engine/ui/widgets/Image.h"
#include "tests/client/ui/keyboard/editing/FieldStage.h"
#include "tests/engine/media/web/FakeBrowser.h"

namespace Telvo::VR::IME {

using testing::ElementsAre;
using testing::IsEmpty;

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
    /// Points on the two fields.
    static constexpr Vector2 OnSingleLine{60, 20}, OnMultiLine{60, 150};
    /// The next two functions return a point in the text of a field: so many characters from its left edge,
    /// and in the given line from the top.
    static constexpr Vector2 InSingleLine(float characters) { return {30 + 10 * characters, 20}; }
    static constexpr Vector2 InMultiLine(int line, float characters) {
        return {30 + 10 * characters, 170 - 20 * static_cast<float>(line)};
    }

    Fields() {
        keyboard = SceneObject::Create("Keyboard")->AddComponent<TestKeyboard>();
        AbstractInputField::Keyboard = keyboard;
    }
    ~Fields() override { AbstractInputField::Keyboard = nullptr; }

    VrInputFieldCustom& MakeFieldWithClearButton() {
        const Template source(
            JsonData::Parse(R"({"name":"Field","components":[{"type":"engine.RectangleTransform"},
            {"type":"Telvo.VR.IME.VrInputFieldCustom","fields":{"_textComponent":{"ref":"text"},"_deleteButton":{"ref":"button"}}}],
            "children":[{"name":"Area","components":[{"type":"engine.RectangleTransform"}],"children":[
                {"name":"Text","components":[{"type":"engine.RectangleTransform"},{"type":"engine.ui.Label","id":"text"}]}]},
                {"name":"Clear","components":[{"type":"engine.RectangleTransform"},{"type":"engine.ui.Button","id":"button"}]}]})"),
            "test");
        return *Instantiate(source.Root(), canvas)->GetComponent<VrInputFieldCustom>();
    }

    /// Expects that no line is cut off, and that the caret is visible and at the same place as in a layout of
    /// the whole text.
    void ExpectCaretInSight(const std::string& after) {
        Label& label = LabelOf(*multiLine);
        TextLayout whole;
        whole.Populate(multiLine->TextValue(), label.Settings(label.Rectangle().Size()));
        const int caret = CaretOf(*multiLine).GetIndex();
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
        ADD_FAILURE() << after << ": the caret is out of sight in \"" << multiLine->TextValue() << "\" at "
                      << caret << ", shown is \"" << label.Text() << "\"";
    }

    TestKeyboard* keyboard;
};

}  // namespace

TEST_F(Fields, FieldTakesTextOnlyAfterAPress) {
    Type(*singleLine, "lost");
    EXPECT_EQ(singleLine->TextValue(), "");

    Click(OnSingleLine);
    EXPECT_TRUE(singleLine->IsInteractive());
    EXPECT_TRUE(keyboard->shown);
    EXPECT_EQ(keyboard->GetInputField(), singleLine);

    // Only the on-screen keyboard types into the field, and not the keys of the device.
    input.Type("wasd");
    app->RunFrame();
    Type(*singleLine, "<b>你好");
    EXPECT_EQ(VisibleText(*singleLine), "<b>你好");
    EXPECT_FALSE(singleLine->Owner().Find("Area/Hint")->Active());
}

TEST_F(Fields, FinishedAndSetTextsAreReportedButTypedLettersAreNot) {
    std::vector<std::string> finishedTexts, setTexts;
    singleLine->onEndInput += [&](const std::string& text) { finishedTexts.push_back(text); };
    singleLine->onValueChanged += [&](const std::string& text) { setTexts.push_back(text); };

    singleLine->ActivateInputField();
    Type(*singleLine, "你好");
    singleLine->FinishInput();
    EXPECT_THAT(finishedTexts, ElementsAre("你好"));
    EXPECT_THAT(setTexts, IsEmpty());

    // SetTextValue() also selects the text, so the next letter replaces it.
    singleLine->SetTextValue("hello");
    Type(*singleLine, "q");
    EXPECT_EQ(singleLine->TextValue(), "q");
    EXPECT_THAT(setTexts, ElementsAre("hello"));
    EXPECT_THAT(finishedTexts, ElementsAre("你好"));
}

TEST_F(Fields, FocusEndsWithAPressOnAnotherFieldOrWithEscape) {
    Click(OnSingleLine);
    ASSERT_TRUE(singleLine->IsInteractive());

    Click(OnMultiLine);
    EXPECT_FALSE(singleLine->IsInteractive());
    EXPECT_TRUE(multiLine->IsInteractive());

    Press(*multiLine, KeyCode::Escape);
    EXPECT_FALSE(multiLine->IsInteractive());
}

TEST_F(Fields, DisabledFieldTakesNoTextEvenAfterAPress) {
    Click(OnMultiLine);
    multiLine->SetInteractable(false);
    Type(*multiLine, "lost");
    Click(OnMultiLine);
    Type(*multiLine, "lost");
    EXPECT_EQ(multiLine->TextValue(), "");
}

TEST_F(Fields, LongTextScrollsOnlyWhenTheCaretWouldLeaveTheField) {
    singleLine->ActivateInputField();
    Type(*singleLine, "abcdefghijkl");
    EXPECT_EQ(VisibleText(*singleLine), "defghijkl");

    for (int i = 0; i < 9; ++i) Press(*singleLine, KeyCode::LeftArrow);
    EXPECT_EQ(VisibleText(*singleLine), "defghijkl");
    Press(*singleLine, KeyCode::LeftArrow);
    EXPECT_EQ(VisibleText(*singleLine), "cdefghijk");
    Press(*singleLine, KeyCode::Home);
    EXPECT_EQ(VisibleText(*singleLine), "abcdefghi");

    // The field has room for nine visible characters, and for the four invisible ones in front of them.
    SetTextWithCaret(*singleLine, "|\u200B\u200B\u200B\u200Babcdefghijkl");
    Clipboard::Set("1234567890");
    Press(*singleLine, KeyCode::V, ShortcutKey);
    EXPECT_EQ(VisibleText(*singleLine), "234567890");
}

TEST_F(Fields, TextAppearsAsSoonAsTheFieldHasRoomForIt) {
    constexpr float WithoutRoom = 60, WithRoomForFourCharacters = 110;
    RectangleTransform& place = *RectangleTransform::Of(singleLine->Owner());
    singleLine->ActivateInputField();
    Type(*singleLine, "123456789");

    place.SetWidth(WithoutRoom);
    app->RunFrame();
    Type(*singleLine, "0");
    EXPECT_EQ(VisibleText(*singleLine), "");

    place.SetWidth(WithRoomForFourCharacters);
    app->RunFrame();
    EXPECT_EQ(VisibleText(*singleLine), "7890");
}

TEST_F(Fields, FieldWithSeveralLinesScrollsToTheCaret) {
    // These are four lines. Three fit.
    multiLine->ActivateInputField();
    Type(*multiLine, "一二三四五六七八九十甲乙丙丁戊己庚辛壬癸子丑寅卯辰巳午未申酉戌亥");
    EXPECT_EQ(VisibleText(*multiLine), "甲乙丙丁戊己庚辛壬癸子丑寅卯辰巳午未申酉戌亥");
    Press(*multiLine, KeyCode::Home);
    EXPECT_EQ(VisibleText(*multiLine), "一二三四五六七八九十甲乙丙丁戊己庚辛壬癸子丑寅卯辰巳午未申酉");

    // The caret also stays in sight after random keys and texts.
    std::mt19937 random(18);
    const KeyCode keys[] = {KeyCode::UpArrow,   KeyCode::UpArrow,   KeyCode::DownArrow,
                            KeyCode::LeftArrow, KeyCode::Backspace, KeyCode::RightArrow,
                            KeyCode::Delete,    KeyCode::End,       KeyCode::Home};
    const char* texts[] = {"\n", "你", "好", "a", "word ", "。", "\n\n"};

    for (int step = 0; step < 3000 && !HasFailure(); ++step) {
        const size_t action = random() % 20;
        if (action < std::size(keys))
            Press(*multiLine, keys[action], random() % 4 ? NoModifier : ShiftKey);
        else
            Type(*multiLine, texts[random() % std::size(texts)]);

        const bool startsAgain = step % 500 == 499;
        if (startsAgain) multiLine->SetTextValue("");
        ExpectCaretInSight("step " + std::to_string(step));
    }
}

TEST_F(Fields, SelectionIsDrawnBehindItsVisibleCharacters) {
    // In both fields, x is -50 where a line begins. A character is 10 wide and 20 high.
    singleLine->ActivateInputField();
    SetTextWithCaret(*singleLine, "ab[cd|ef");
    app->RunFrame();
    EXPECT_THAT(CaretOrSelection(*singleLine), ElementsAre(Rectangle{-30, -10, 20, 20}));

    // The lower edges of the three lines are at 10, -10 and -30.
    multiLine->ActivateInputField();
    SetTextWithCaret(*multiLine, "a[b\n一二三四五六七八九十cd|e");
    app->RunFrame();
    EXPECT_THAT(
        CaretOrSelection(*multiLine),
        ElementsAre(Rectangle{-40, 10, 10, 20}, Rectangle{-50, -10, 100, 20}, Rectangle{-50, -30, 20, 20}));

    // Only the last three lines of this text are visible.
    SetTextWithCaret(*multiLine, "1[\n2\n3\n4\n5|6");
    app->RunFrame();
    EXPECT_THAT(
        CaretOrSelection(*multiLine),
        ElementsAre(Rectangle{-50, 10, 10, 20}, Rectangle{-50, -10, 10, 20}, Rectangle{-50, -30, 10, 20}));
}

TEST_F(Fields, CaretBlinksAtTheSameSpeedAtAnyFrameRate) {
    for (const int framesPerSecond : {20, 60, 144}) {
        SCOPED_TRACE(framesPerSecond);
        singleLine->DeactivateInputField();
        app->RunFrame();
        EXPECT_THAT(CaretOrSelection(*singleLine), IsEmpty());

        // Note the times at which the caret appears or disappears within 3 s.
        std::vector<double> changes;
        bool wasVisible = false;
        for (int frame = 1; frame <= 3 * framesPerSecond; ++frame) {
            singleLine->ActivateInputField();  // repeated calls have no effect
            app->RunFrame(1.0 / framesPerSecond);
            const bool isVisible = !CaretOrSelection(*singleLine).empty();
            if (isVisible != wasVisible) changes.push_back(static_cast<double>(frame) / framesPerSecond);
            wasVisible = isVisible;
        }

        const auto around = [&](double seconds) {
            return testing::DoubleNear(seconds, 1.5 / framesPerSecond);
        };
        EXPECT_THAT(changes, ElementsAre(around(0.6545), around(1.309), around(1.9635), around(2.618)));
    }
}

TEST_F(Fields, SelectionDoesNotBlink) {
    singleLine->ActivateInputField();
    app->RunFrame();
    SetTextWithCaret(*singleLine, "[ab|");
    for (int frame = 0; frame < 120; ++frame) {
        app->RunFrame();
        ASSERT_FALSE(CaretOrSelection(*singleLine).empty()) << frame;
    }

    // Without a selection and without the focus, nothing is drawn.
    singleLine->SetTextValue("");
    singleLine->DeactivateInputField();
    app->RunFrame();
    EXPECT_THAT(CaretOrSelection(*singleLine), IsEmpty());
}

TEST_F(Fields, PointerPlacesCaretAndSelectsText) {
    singleLine->ActivateInputField();
    Type(*singleLine, "abcdefghijkl");
    ASSERT_EQ(VisibleText(*singleLine), "defghijkl");
    const Vector2 aboveTheLetters{0, 18};
    Click(InSingleLine(2.4f) + aboveTheLetters);
    EXPECT_EQ(TextWithCaret(*singleLine), "abcde|fghijkl");
    Drag(InSingleLine(1.2f), InSingleLine(3.8f));
    EXPECT_EQ(TextWithCaret(*singleLine), "abcd[efg|hijkl");

    multiLine->ActivateInputField();
    Type(*multiLine, "1\n2\n345\n6\n7890");
    ASSERT_EQ(VisibleText(*multiLine), "345\n6\n7890");
    Click(InMultiLine(/*line=*/0, 1.2f));
    EXPECT_EQ(TextWithCaret(*multiLine), "1\n2\n3|45\n6\n7890");
    Click(InMultiLine(/*line=*/1, 8));
    EXPECT_EQ(TextWithCaret(*multiLine), "1\n2\n345\n6|\n7890");
    Drag(InMultiLine(/*line=*/0, 1.2f), InMultiLine(/*line=*/-1, 1.2f));
    EXPECT_EQ(TextWithCaret(*multiLine), "1\n2|\n3[45\n6\n7890");
}

TEST_F(Fields, DragBesideTheFieldScrollsAndSelectsOneCharacterAtATime) {
    singleLine->ActivateInputField();
    Type(*singleLine, "abcdefghijkl");
    ASSERT_EQ(VisibleText(*singleLine), "defghijkl");

    // Press after the "d", and move the pointer five times to the left of the field.
    input.MoveMouse(InSingleLine(1.2f));
    app->RunFrame();
    input.PressButton();
    app->RunFrame();
    for (const float x : {20.0f, 19.0f, 18.0f, 17.0f, 16.0f}) {
        input.MoveMouse({x, 20});
        app->RunFrame();
    }
    input.ReleaseButton();
    app->RunFrame();
    EXPECT_EQ(TextWithCaret(*singleLine), "|abcd[efghijkl");
    EXPECT_EQ(VisibleText(*singleLine), "abcdefghi");
}

TEST_F(Fields, CopiedFieldHasItsOwnCaretAndText) {
    singleLine->ActivateInputField();
    Type(*singleLine, "abc");
    SceneObject* copy = Instantiate(singleLine->Owner(), canvas);
    app->RunFrame();
    const auto field = copy->GetComponent<VrInputField>();
    EXPECT_EQ(copy->GetComponentsBelow<DefaultCaret>(true).size(), 1u);

    field->ActivateInputField();
    Type(*field, "d");
    EXPECT_EQ(field->TextValue(), "d");
    EXPECT_EQ(TextWithCaret(*singleLine), "abc|");

    // The copy is destroyed while it has the focus.
    copy->Destroy();
    app->RunFrame();
    EXPECT_EQ(keyboard->GetInputField(), nullptr);
}

TEST_F(Fields, ClearButtonIsVisibleWhileThereIsText) {
    VrInputFieldCustom& field = MakeFieldWithClearButton();
    SceneObject& clearButton = *field.Owner().Find("Clear");
    app->RunFrame();
    EXPECT_FALSE(clearButton.Active());

    field.ActivateInputField();
    Type(field, "abc");
    app->RunFrame();
    EXPECT_TRUE(clearButton.Active());

    clearButton.GetComponent<Button>()->Press();
    app->RunFrame();
    EXPECT_EQ(field.TextValue(), "");
    EXPECT_FALSE(clearButton.Active());
}

TEST_F(Fields, KeyboardTypesIntoWebPageAfterAPress) {
    FakeBrowser browser;
    web::Start(*app);
    SceneObject& page = Add<RawImage>("Page", {200, 100, 100, 50})->Owner();
    page.AddComponent<WebPage>();
    const auto field = page.AddComponent<WebPageField>();
    // One of the page's text fields has the focus from the start. Only a press shows the keyboard.
    browser.PageAt(0)->editing = true;
    app->RunFrame();
    EXPECT_FALSE(keyboard->shown);
    Click({250, 120});
    EXPECT_TRUE(keyboard->shown);
    EXPECT_EQ(keyboard->GetInputField(), field);

    browser.TakeCalls();  // discards those for the click
    keyboard->ProcessKeyDown(KeyCode::None, U'你', NoModifier);
    field->FinishInput();
    EXPECT_THAT(browser.TakeCalls(), ElementsAre("type 你"));
    keyboard->ProcessKeyDown(KeyCode::None, U'\n', NoModifier);
    EXPECT_THAT(browser.TakeCalls(), ElementsAre("key 13"));  // the Return key

    page.Destroy();
    app->RunFrame();
}

}  // namespace Telvo::VR::IME
