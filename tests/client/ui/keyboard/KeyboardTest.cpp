#include "client/ui/keyboard/VRKeyboard.h"

#include "client/ui/keyboard/editing/VrInputField.h"
#include "client/ui/keyboard/input/InputMethod.h"
#include "client/ui/keyboard/input/Library.h"
#include "client/ui/keyboard/keys/SimpleKey.h"
#include "engine/assets/Resources.h"
#include "engine/ui/Clipboard.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::VR::IME::Keyboard {
namespace {

using engine::SceneObject;
using testing::Contains;
using testing::HasSubstr;

/// Fixture with the shipped keyboard and two text fields, for a user with a headset.
class KeyboardTest : public Zuzi::QEL::UI::UiTest {
protected:
    KeyboardTest() : UiTest("headset") {
        engine::Settings::Get().libraries = BUILD_FOLDER "/bin";
        field = MakeField();
        other = MakeField();
    }

    static VrInputField* MakeField() {
        const engine::Template source(engine::JsonData::Parse(R"({"name":"Field",
            "components":[{"type":"engine.RectangleTransform","fields":{"sizeDelta":[900,400]}},
                {"type":"Telvo.VR.IME.VrInputField","fields":{"_textComponent":{"ref":"text"},"_lineType":"MultiLine"}}],
            "children":[{"name":"Text","components":[{"type":"engine.RectangleTransform","fields":{"sizeDelta":[900,400]}},
                {"type":"engine.ui.Label","id":"text"}]}]})"),
                                      "test");
        return engine::Instantiate(source.Root(), &Layer("Interactive"))->GetComponent<VrInputField>();
    }

    static VRKeyboard& Board() { return *VRKeyboard::Instance; }
    /// Returns the visible key with this name; null if there's none.
    static SimpleKey* Key(const std::string& name) {
        for (SimpleKey* key : Board().Owner().GetComponentsBelow<SimpleKey>()) {
            if (key->Owner().Name() == name) return key;
        }
        return nullptr;
    }
    static void Press(const std::string& name) {
        SimpleKey* key = Key(name);
        ASSERT_TRUE(key) << name;
        engine::ui::PointerData data;
        engine::ui::Send<engine::ui::ClickHandler>(&key->Owner(), data);
    }
    static void Type(const std::vector<std::string>& keys) {
        for (const std::string& key : keys) Press(key);
    }
    static std::string Label(const std::string& key) {
        return Key(key)->Owner().GetComponentBelow<engine::ui::TextGraphic>()->Text();
    }

    engine::Ref<VrInputField> field, other;
};

/// Fixture in which the pinyin engine is running and `field` has the focus. `WordStrip()` shows the words
/// that the engine suggests for the typed letters.
class PinyinTest : public KeyboardTest {
protected:
    PinyinTest() {
        EXPECT_TRUE(app->RunUntil([] { return InputMethod::IsReady(); }));
        app->RunFrame();
        field->ActivateInputField();
        app->RunFrame();
    }
    static SceneObject& WordStrip() { return *Board().Owner().Find("Canvas/Strip"); }
};

TEST_F(PinyinTest, LettersWaitForAWordUntilAnotherKeyTypesThem) {
    struct Case {
        std::vector<std::string> keys;
        std::string textInField;
        bool suggestsWords;
    };
    std::vector<std::string> tooManyLetters(21, "a");
    tooManyLetters.push_back("Return");
    const Case cases[] = {
        {{"n", "i"}, "", true},
        // Backspace first deletes letters that wait, and then typed characters.
        {{"n", "i", "Backspace"}, "", true},
        {{"n", "i", "Backspace", "Backspace"}, "", false},
        {{"n", "i", "Comma", "Backspace", "Backspace"}, "n", false},
        // Other keys type the letters. The first Return does nothing else.
        {{"n", "i", "Comma"}, "ni，", false},
        {{"n", "i", "Return"}, "ni", false},
        {{"n", "i", "Return", "Return", "n", "Space"}, "ni\nn ", false},
        {{"CapsLock", "n", "CapsLock", "i", "Return"}, "Ni", false},
        // At most 20 letters can wait.
        {tooManyLetters, std::string(20, 'a'), false},
        // In English, letters don't wait.
        {{"n", "i", "Language", "n"}, "nin", false},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(engine::Join(each.keys, " "));
        Board().ClearInput();
        Type(each.keys);
        EXPECT_EQ(field->TextValue(), each.textInField);
        EXPECT_EQ(WordStrip().ActiveInHierarchy(), each.suggestsWords);
    }
}

TEST_F(PinyinTest, ChosenWordIsTypedAndNextWordsAreSuggested) {
    const auto chooseFirstWord = [&] {
        const auto line = WordStrip().Find("Window/Lines/Line");
        ASSERT_TRUE(line && line->ChildCount() > 0);
        engine::ui::PointerData data;
        engine::ui::Send<engine::ui::ClickHandler>(&line->Child(0), data);
    };
    Type({"w", "o", "m", "e", "n"});
    app->RunFrame();

    chooseFirstWord();
    EXPECT_EQ(field->TextValue(), "我们");
    EXPECT_TRUE(WordStrip().ActiveInHierarchy());

    chooseFirstWord();
    EXPECT_GT(field->TextValue().size(), std::string("我们").size());
}

TEST_F(PinyinTest, InputEndsWithTheDoneKeyOrWhenTheFieldLosesTheFocus) {
    // Another field gets the focus. The letters that wait for a word still go to the first one.
    Type({"n", "i"});
    other->ActivateInputField();
    EXPECT_EQ(field->TextValue(), "ni");
    EXPECT_EQ(other->TextValue(), "");
    EXPECT_FALSE(field->IsInteractive());

    // The "Done" key reports the text and hides the keyboard.
    std::vector<std::string> reports;
    Board().OnEndInput += [&](const std::string& text) { reports.push_back("keyboard: " + text); };
    other->onEndInput += [&](const std::string& text) { reports.push_back("field: " + text); };
    Type({"h", "a", "o", "Done"});
    EXPECT_EQ(reports, (std::vector<std::string>{"keyboard: hao", "field: hao"}));
    EXPECT_FALSE(Board().IsKeyboardVisible());
    EXPECT_FALSE(other->IsInteractive());
    EXPECT_FALSE(Board().WasCanceled());

    // If the field loses the focus without "Done", the input counts as cancelled.
    field->ActivateInputField();
    EXPECT_TRUE(Board().IsKeyboardVisible());
    field->DeactivateInputField();
    app->RunFrame();
    EXPECT_FALSE(Board().IsKeyboardVisible());
    EXPECT_TRUE(Board().WasCanceled());
}

TEST_F(PinyinTest, SwitchKeysChangeTheVisibleKeys) {
    using testing::ElementsAre;
    const auto findVisible = [](const std::vector<std::string>& keys) {
        std::vector<std::string> visible;
        std::ranges::copy_if(keys, std::back_inserter(visible), [](const auto& key) { return Key(key); });
        return visible;
    };

    // Chinese: from letters to digits with Chinese punctuation, then to further symbols.
    Press("NumSwitch");
    EXPECT_THAT(findVisible({"1", "；", "q", ";"}), ElementsAre("1", "；"));
    EXPECT_EQ(Label("NumSwitch"), "拼音");
    Press("MoreSymbols");
    EXPECT_THAT(findVisible({"《", "1", "；"}), ElementsAre("《"));
    Press("^_^");
    EXPECT_EQ(field->TextValue(), "^_^");

    // English: from letters to digits with English punctuation, then back to letters.
    Press("Language");
    EXPECT_THAT(findVisible({"q", "1", "《", "Comma"}), ElementsAre("q"));
    Press("NumSwitch");
    EXPECT_THAT(findVisible({"1", ";", "；"}), ElementsAre("1", ";"));
    EXPECT_EQ(Label("NumSwitch"), "ABC");
    Press("NumSwitch");
    EXPECT_THAT(findVisible({"q", "1", ";"}), ElementsAre("q"));
}

/// Fixture in which the pinyin engine can't start, as if its dictionary were damaged. `field` has the focus.
class WithoutEngineTest : public KeyboardTest {
protected:
    WithoutEngineTest() {
        Library::session_open = [](const char*) -> int32_t { return 1; };
        const auto failed = [this] {
            return std::ranges::any_of(log, [](const std::string& line) {
                return line.find("input method engine initialization fail.") != line.npos;
            });
        };
        EXPECT_TRUE(app->RunUntil(failed));
        field->ActivateInputField();
        app->RunFrame();
    }
    ~WithoutEngineTest() override { Library::session_open = nullptr; }
};

TEST_F(WithoutEngineTest, LanguageKeyIsGreyAndEnglishStaysSelected) {
    Press("Language");
    EXPECT_EQ(Board().GetCurrentInputMethod(), SupportedInputMethod::ENGLISH);
    Press("h");
    EXPECT_EQ(field->TextValue(), "h");

    const engine::Colour grey = NormalColor * 0.7f;
    EXPECT_EQ(Key("Language")->Owner().GetComponentBelow<engine::ui::TextGraphic>()->Colour(), grey);
}

TEST_F(WithoutEngineTest, KeyboardBeginsWithSmallLettersWhenShownAgain) {
    Type({"h", "CapsLock", "h"});
    EXPECT_EQ(field->TextValue(), "hH");
    EXPECT_EQ(Label("q"), "Q");

    field->ActivateInputField();
    Board().SetActive(true);
    EXPECT_EQ(Label("q"), "q");
}

TEST_F(WithoutEngineTest, TextIsCopiedCutAndPasted) {
    Type({"a", "b", "SelectAll", "Copy", "Right", "Paste"});
    EXPECT_EQ(field->TextValue(), "abab");

    Type({"Left", "Backspace"});
    EXPECT_EQ(field->TextValue(), "abb");

    Type({"SelectAll", "Cut"});
    EXPECT_EQ(field->TextValue(), "");
    EXPECT_EQ(engine::ui::Clipboard::Get(), "abb");
}

TEST_F(WithoutEngineTest, KeyboardStandsBelowTheUiAndFacesTheUser) {
    using engine::Vector3;
    struct Case {
        Vector3 eyes;
        float degreesToTheRight;  // how far the user has turned
        Vector3 keyboard;
    };
    for (const Case& each :
         {Case{{0, 1.6f, 0}, 0, {0, 0.547f, 2.106f}}, Case{{10, 1.6f, 5}, 90, {12.106f, 0.547f, 5}},
          Case{{10, 1.6f, 5}, 110, {11.979f, 0.547f, 4.28f}},
          Case{{10, 1.6f, 5}, 270, {7.894f, 0.547f, 5}}}) {
        SCOPED_TRACE(each.degreesToTheRight);
        // The user looks down by 20 degrees. That has no effect.
        const auto rotation = engine::Quaternion::Euler({20, each.degreesToTheRight, 0});
        engine::Input::Get().SetPose(engine::TrackedNode::Head, engine::TrackedPose{each.eyes, rotation});
        for (int i = 0; i < 2; ++i) app->RunFrame();
        // The first window that opens places the UI and the keyboard.
        Root().CloseAllUI();
        Root().Open(CreateView("Window"));

        const engine::Transform& keyboard = Board().Transform();
        EXPECT_LT(Distance(keyboard.Position(), each.keyboard), 0.01f);
        EXPECT_LT(keyboard.Position().y, Root().Transform().Position().y - 1);
        EXPECT_GT(Dot((each.keyboard - each.eyes).Normalised(), keyboard.Forward()), 0.999f);
        EXPECT_NEAR(keyboard.Right().y, 0, 0.01f);  // isn't tilted sideways
    }
}

TEST_F(WithoutEngineTest, SecondKeyboardDestroysItself) {
    const engine::Ref<VRKeyboard> first = VRKeyboard::Instance;
    const auto keyboard = engine::Resources::Load<engine::Template>("mobile/UI/Keyboard");
    const engine::Ref<SceneObject> second = engine::Instantiate(keyboard->Root());
    EXPECT_FALSE(second);
    EXPECT_EQ(VRKeyboard::Instance, first);
    EXPECT_THAT(log, Contains(HasSubstr("VRKeyboard already exists.")));
}

}  // namespace
}  // namespace Telvo::VR::IME::Keyboard
