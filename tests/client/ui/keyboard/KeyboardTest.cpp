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

/// Fixture with the shipped keyboard and two text fields.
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

/// Fixture in which the pinyin engine is running.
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
    struct Case {
        std::vector<std::string> keys;
        std::string text;
        bool words;
    };
    const std::vector<std::string> many(21, "a");
    const Case cases[] = {
        {{"n", "i"}, "", true},
        {{"n", "i", "Backspace"}, "", true},
        {{"n", "i", "Backspace", "Backspace"}, "", false},
        {{"n", "i", "Comma"}, "ni，", false},
        {{"n", "i", "Comma", "Backspace", "Backspace"}, "n", false},
        {{"n", "i", "Return"}, "ni", false},
        {{"n", "i", "Return", "Return", "n", "Space"}, "ni\nn ", false},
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
    Board().ClearInput();
    Type(many);
    Press("Return");
    EXPECT_EQ(field->TextValue(), std::string(20, 'a'));
}

TEST_F(PinyinTest, AChosenWordIsTypedAndOthersFollow) {
    Type({"w", "o", "m", "e", "n"});
    app->RunFrame();
    const auto choose = [&] {
        const auto line = Strip().Find("Window/Lines/Line");
        ASSERT_TRUE(line && line->ChildCount() > 0);
        SceneObject* word = &line->Child(0);
        engine::ui::PointerData data;
        engine::ui::Send<engine::ui::ClickHandler>(word, data);
    };
    choose();
    EXPECT_EQ(field->TextValue(), "我们");
    EXPECT_TRUE(Strip().ActiveInHierarchy());
    choose();
    EXPECT_GT(field->TextValue().size(), std::string("我们").size());
}

TEST_F(PinyinTest, WaitingLettersStayWithTheirField) {
    Type({"n", "i"});
    other->ActivateInputField();
    EXPECT_EQ(field->TextValue(), "ni");
    EXPECT_EQ(other->TextValue(), "");
    EXPECT_FALSE(field->IsInteractive());

    std::vector<std::string> told;
    Board().OnEndInput += [&](const std::string& text) { told.push_back("keyboard " + text); };
    other->onEndInput += [&](const std::string& text) { told.push_back("field " + text); };
    Type({"h", "a", "o", "Done"});
    EXPECT_EQ(told, (std::vector<std::string>{"keyboard hao", "field hao"}));
    EXPECT_FALSE(Board().IsKeyboardVisible());
    EXPECT_FALSE(other->IsInteractive());
    EXPECT_FALSE(Board().WasCanceled());

    field->ActivateInputField();
    EXPECT_TRUE(Board().IsKeyboardVisible());
    field->DeactivateInputField();
    app->RunFrame();
    EXPECT_FALSE(Board().IsKeyboardVisible());
    EXPECT_TRUE(Board().WasCanceled());
}

TEST_F(PinyinTest, KeySetsFollowTheSwitches) {
    const auto shows = [](const char* key) { return Key(key) != nullptr; };
    Press("NumSwitch");
    EXPECT_TRUE(shows("1") && shows("；") && !shows("q") && !shows(";"));
    EXPECT_EQ(Label("NumSwitch"), "拼音");
    Press("MoreSymbols");
    EXPECT_TRUE(shows("《") && !shows("1") && !shows("；"));
    Press("^_^");
    EXPECT_EQ(field->TextValue(), "^_^");

    Press("Language");
    EXPECT_TRUE(shows("q") && !shows("1") && !shows("《") && !shows("Comma"));
    Press("NumSwitch");
    EXPECT_TRUE(shows("1") && shows(";") && !shows("；"));
    EXPECT_EQ(Label("NumSwitch"), "ABC");
    Press("NumSwitch");
    EXPECT_TRUE(shows("q") && !shows("1") && !shows(";"));
}

/// Fixture in which the pinyin engine can't start, as if its dictionary were damaged.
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

TEST_F(WithoutEngineTest, EnglishIsTypedAndTheLanguageKeyIsGrey) {
    Type({"h", "CapsLock", "h"});
    EXPECT_EQ(Label("q"), "Q");
    Press("Language");
    EXPECT_EQ(Board().GetCurrentInputMethod(), SupportedInputMethod::ENGLISH);
    EXPECT_EQ(field->TextValue(), "hH");
    const engine::Colour grey =
        Key("Language")->Owner().GetComponentBelow<engine::ui::TextGraphic>()->Colour();
    EXPECT_EQ(grey, NormalColor * 0.7f);

    field->ActivateInputField();
    Board().SetActive(true);
    EXPECT_EQ(Label("q"), "q");
}

TEST_F(WithoutEngineTest, TextIsCopiedCutAndPasted) {
    Type({"a", "b", "SelectAll", "Copy", "Right", "Paste", "Left", "Backspace"});
    EXPECT_EQ(field->TextValue(), "abb");
    Type({"SelectAll", "Cut"});
    EXPECT_EQ(field->TextValue(), "");
    EXPECT_EQ(engine::ui::Clipboard::Get(), "abb");
}

TEST_F(WithoutEngineTest, ItStandsBelowTheUiAndFacesTheEyes) {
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
        Root().CloseAllUI();
        Root().Open(CreateView("Window"));

        const engine::Vector3 at = Board().Transform().Position(), wall = Root().Transform().Position();
        const engine::Vector3 sight = at - now.eyes;
        EXPECT_NEAR(sight.Length(), 2.354f, 0.01f);
        EXPECT_GT(Dot(sight.Normalised(), Board().Transform().Forward()), 0.999f);
        EXPECT_GT(Dot(sight, wall - now.eyes), 6) << "on the side where the UI is";
        EXPECT_NEAR(Dot(Board().Transform().Right(), wall - now.eyes), 0, 0.01f) << "after a small turn, too";
        EXPECT_LT(at.y, wall.y - 1);
    }
}

TEST_F(WithoutEngineTest, ThereIsOneKeyboard) {
    const engine::Ref<VRKeyboard> first = VRKeyboard::Instance;
    const auto prefab = engine::Resources::Load<engine::Template>("mobile/UI/Keyboard");
    const engine::Ref<SceneObject> second = engine::Instantiate(prefab->Root());
    EXPECT_FALSE(second);
    EXPECT_EQ(VRKeyboard::Instance, first);
    EXPECT_THAT(log, Contains(HasSubstr("VRKeyboard already exists.")));
}

}  // namespace
}  // namespace Telvo::VR::IME::Keyboard
