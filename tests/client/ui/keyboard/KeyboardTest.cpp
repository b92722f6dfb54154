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
using engine::ui::KeyCode;
using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

/// Fixture with the shipped keyboard and two text fields, for a user with a headset.
class KeyboardTest : public Zuzi::QEL::UI::UiTest {
protected:
    KeyboardTest() : UiTest("headset") {
        engine::Settings::Get().libraries = BUILD_FOLDER "/bin";
        field = MakeField();
        other = MakeField();
        field->onEndInput += [this](std::string text) { ended = std::move(text); };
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
    std::string ended;
};

/// Fixture in which the pinyin engine is running and `field` has the focus. `Strip()` shows the words that
/// the engine suggests for the typed letters.
class PinyinTest : public KeyboardTest {
protected:
    PinyinTest() {
        EXPECT_TRUE(app->RunUntil([] { return InputMethod::IsReady(); }));
        app->RunFrame();
        field->ActivateInputField();
        app->RunFrame();
    }
    static SceneObject& Strip() { return *Board().Owner().Find("Canvas/Strip"); }
};

TEST_F(PinyinTest, LettersWaitForAWordUntilAnotherKeyTypesThem) {
    // `text`: what the field contains afterwards. `words`: whether words are suggested.
    struct Case {
        std::vector<std::string> keys;
        std::string text;
        bool words;
    };
    const Case cases[] = {
        {{"n", "i"}, "", true},
        {{"n", "i", "Backspace"}, "", true},
        {{"n", "i", "Backspace", "Backspace"}, "", false},
        {{"n", "i", "Comma"}, "ni，", false},
        {{"n", "i", "Comma", "Backspace", "Backspace"}, "n", false},
        // The first Return only types the letters.
        {{"n", "i", "Return"}, "ni", false},
        {{"n", "i", "Return", "Return", "n", "Space"}, "ni\nn ", false},
        // In English, letters don't wait.
        {{"n", "i", "Language", "n"}, "nin", false},
        {{"CapsLock", "n", "CapsLock", "i", "Return"}, "Ni", false},
    };
    for (const Case& now : cases) {
        Board().ClearInput();
        Type(now.keys);
        EXPECT_EQ(field->TextValue(), now.text) << engine::Join(now.keys, " ");
        EXPECT_EQ(Strip().ActiveInHierarchy(), now.words) << engine::Join(now.keys, " ");
        if (Board().GetCurrentInputMethod() == SupportedInputMethod::ENGLISH) Press("Language");
    }

    // At most 20 letters can wait. Further ones are ignored.
    const std::vector<std::string> tooMany(21, "a");
    Board().ClearInput();
    Type(tooMany);
    Press("Return");
    EXPECT_EQ(field->TextValue(), std::string(20, 'a'));
}

TEST_F(PinyinTest, ChosenWordIsTypedAndNextWordsAreSuggested) {
    Type({"w", "o", "m", "e", "n"});
    app->RunFrame();
    const auto chooseFirstWord = [&] {
        const auto line = Strip().Find("Window/Lines/Line");
        ASSERT_TRUE(line && line->ChildCount() > 0);
        SceneObject* word = &line->Child(0);
        engine::ui::PointerData data;
        engine::ui::Send<engine::ui::ClickHandler>(word, data);
    };

    chooseFirstWord();
    EXPECT_EQ(field->TextValue(), "我们");
    EXPECT_TRUE(Strip().ActiveInHierarchy());

    chooseFirstWord();
    EXPECT_GT(field->TextValue().size(), std::string("我们").size());
}

TEST_F(PinyinTest, KeyboardFinishesInputBeforeItLeavesAField) {
    // When another field gets the focus, the first one gets the letters that still wait for a word.
    Type({"n", "i"});
    other->ActivateInputField();
    EXPECT_EQ(field->TextValue(), "ni");
    EXPECT_EQ(other->TextValue(), "");
    EXPECT_FALSE(field->IsInteractive());

    // The "Done" key types the letters, reports the text and hides the keyboard.
    std::vector<std::string> told;
    Board().OnEndInput += [&](const std::string& text) { told.push_back("keyboard " + text); };
    other->onEndInput += [&](const std::string& text) { told.push_back("field " + text); };
    Type({"h", "a", "o", "Done"});
    EXPECT_EQ(told, (std::vector<std::string>{"keyboard hao", "field hao"}));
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
    const auto visibleOf = [](const std::vector<std::string>& keys) {
        std::vector<std::string> visible;
        std::ranges::copy_if(keys, std::back_inserter(visible), [](const auto& key) { return Key(key); });
        return visible;
    };

    // Chinese: digits with Chinese punctuation, then further symbols.
    Press("NumSwitch");
    EXPECT_THAT(visibleOf({"1", "；", "q", ";"}), ElementsAre("1", "；"));
    EXPECT_EQ(Label("NumSwitch"), "拼音");
    Press("MoreSymbols");
    EXPECT_THAT(visibleOf({"《", "1", "；"}), ElementsAre("《"));
    Press("^_^");
    EXPECT_EQ(field->TextValue(), "^_^");

    // English: letters, digits with English punctuation, and letters again.
    Press("Language");
    EXPECT_THAT(visibleOf({"q", "1", "《", "Comma"}), ElementsAre("q"));
    Press("NumSwitch");
    EXPECT_THAT(visibleOf({"1", ";", "；"}), ElementsAre("1", ";"));
    EXPECT_EQ(Label("NumSwitch"), "ABC");
    Press("NumSwitch");
    EXPECT_THAT(visibleOf({"q", "1", ";"}), ElementsAre("q"));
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

TEST_F(WithoutEngineTest, OnlyEnglishCanBeTyped) {
    Type({"h", "CapsLock", "h"});
    EXPECT_EQ(Label("q"), "Q");

    // The key for the language is grey and has no effect.
    Press("Language");
    EXPECT_EQ(Board().GetCurrentInputMethod(), SupportedInputMethod::ENGLISH);
    EXPECT_EQ(field->TextValue(), "hH");
    const engine::Colour grey =
        Key("Language")->Owner().GetComponentBelow<engine::ui::TextGraphic>()->Colour();
    EXPECT_EQ(grey, NormalColor * 0.7f);

    // When the keyboard is shown for a field again, it begins with small letters.
    field->ActivateInputField();
    Board().SetActive(true);
    EXPECT_EQ(Label("q"), "q");
}

TEST_F(WithoutEngineTest, TextIsCopiedCutAndPasted) {
    // Pasting makes "abab", and the third letter is deleted.
    Type({"a", "b", "SelectAll", "Copy", "Right", "Paste", "Left", "Backspace"});
    EXPECT_EQ(field->TextValue(), "abb");

    Type({"SelectAll", "Cut"});
    EXPECT_EQ(field->TextValue(), "");
    EXPECT_EQ(engine::ui::Clipboard::Get(), "abb");
}

TEST_F(WithoutEngineTest, KeyboardStandsBelowTheUiAndFacesTheUser) {
    // `right`: how far the head is turned to the right, in degrees.
    struct Case {
        engine::Vector3 eyes;
        float right;
    };
    for (const Case& now : {Case{{0, 1.6f, 0}, 0}, Case{{10, 1.6f, 5}, 90}, Case{{10, 1.6f, 5}, 110},
                            Case{{10, 1.6f, 5}, 270}}) {
        engine::Input::Get().SetPose(
            engine::TrackedNode::Head,
            engine::TrackedPose{now.eyes, engine::Quaternion::Euler({20, now.right, 0})});
        for (int i = 0; i < 2; ++i) app->RunFrame();
        // The first window that opens places the UI and the keyboard.
        Root().CloseAllUI();
        Root().Open(CreateView("Window"));

        const engine::Vector3 keyboard = Board().Transform().Position(), ui = Root().Transform().Position();
        const engine::Vector3 toKeyboard = keyboard - now.eyes, toUi = ui - now.eyes;
        // 1 m nearer than the point 1.5 m below the UI, which is 3 m away.
        EXPECT_NEAR(toKeyboard.Length(), 2.354f, 0.01f);
        EXPECT_GT(Dot(toKeyboard.Normalised(), Board().Transform().Forward()), 0.999f);
        // In the same direction as the UI, parallel to it, and lower.
        EXPECT_GT(Dot(toKeyboard, toUi), 6);
        EXPECT_NEAR(Dot(Board().Transform().Right(), toUi), 0, 0.01f);
        EXPECT_LT(keyboard.y, ui.y - 1);
    }
}

TEST_F(WithoutEngineTest, SecondKeyboardDestroysItself) {
    const engine::Ref<VRKeyboard> first = VRKeyboard::Instance;
    const auto prefab = engine::Resources::Load<engine::Template>("mobile/UI/Keyboard");
    const engine::Ref<SceneObject> second = engine::Instantiate(prefab->Root());
    EXPECT_FALSE(second);
    EXPECT_EQ(VRKeyboard::Instance, first);
    EXPECT_THAT(log, Contains(HasSubstr("VRKeyboard already exists.")));
}

}  // namespace
}  // namespace Telvo::VR::IME::Keyboard
