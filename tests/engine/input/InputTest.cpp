#include "engine/input/Input.h"

#include <SDL2/SDL.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "engine/base/Settings.h"
#include "engine/base/Text.h"
#include "engine/input/InputMethod.h"
#include "engine/input/SimulatedHeadset.h"
#include "engine/input/WindowEvents.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/scene/Application.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/widgets/InputField.h"

namespace engine::test {

using ui::KeyCode;

/// The two changes that SetKey() and SetNamedButton() can make.
constexpr bool Pressed = true, Released = false;

// --- The state of keys, buttons and axes

TEST(Input, KeyWentDownAndWentUpInOnlyOneFrame) {
    Input input;
    // What is set takes effect in the next frame.
    input.SetKey(KeyCode::Space, Pressed);
    EXPECT_FALSE(input.KeyWentDown(KeyCode::Space));
    input.BeginFrame();
    EXPECT_TRUE(input.KeyWentDown(KeyCode::Space));
    EXPECT_TRUE(input.KeyHeld(KeyCode::Space));

    // A held key repeats, but doesn't go down again.
    input.SetKey(KeyCode::Space, Pressed);
    input.BeginFrame();
    EXPECT_FALSE(input.KeyWentDown(KeyCode::Space));
    EXPECT_TRUE(input.KeyHeld(KeyCode::Space));

    input.SetKey(KeyCode::Space, Released);
    input.BeginFrame();
    EXPECT_TRUE(input.KeyWentUp(KeyCode::Space));
    EXPECT_FALSE(input.KeyHeld(KeyCode::Space));
    input.BeginFrame();
    EXPECT_FALSE(input.KeyWentUp(KeyCode::Space));
}

TEST(Input, ButtonTappedBetweenTwoFramesIsHeldForOneFrame) {
    Input input;
    for (int frame = 0; frame < 2; ++frame) {
        input.SetNamedButton("SelectLeft", Pressed);
        input.SetNamedButton("SelectLeft", Released);
        input.BeginFrame();
        EXPECT_TRUE(input.NamedButtonWentDown("SelectLeft"));
        EXPECT_TRUE(input.NamedButtonHeld("SelectLeft"));
        EXPECT_TRUE(input.NamedButtonWentUp("SelectLeft"));
    }

    input.BeginFrame();
    EXPECT_FALSE(input.NamedButtonHeld("SelectLeft"));
    EXPECT_FALSE(input.NamedButtonWentDown("SelectLeft"));
    EXPECT_FALSE(input.NamedButtonWentUp("SelectLeft"));
}

TEST(Input, AxisIsAtMostOneAndZeroIfUnknown) {
    Input input;
    input.SetAxis("ThumbstickXLeft", 3);
    for (int i = 0; i < 2; ++i) input.BeginFrame();  // the axis keeps its value in later frames
    EXPECT_EQ(input.Axis("ThumbstickXLeft"), 1);
    EXPECT_EQ(input.Axis("unknown"), 0);
}

TEST(Input, MouseMovementAndWheelAreAxes) {
    Input input;
    EXPECT_EQ(input.MousePosition().x, -1);  // outside the screen, until it has moved
    input.MoveMouse({100, 100});
    input.BeginFrame();
    input.MoveMouse({120, 60});
    input.Wheel({0, 2});
    input.BeginFrame();
    // A pixel counts as 0.05, and a step of the wheel as 0.1.
    EXPECT_FLOAT_EQ(input.Axis("Mouse X"), 1);
    EXPECT_FLOAT_EQ(input.Axis("Mouse Y"), -2);
    EXPECT_FLOAT_EQ(input.Axis("Mouse ScrollWheel"), 0.2f);
}

TEST(Input, OnlyTrackedDevicesHaveAPose) {
    Input input;
    input.SetPose(TrackedNode::LeftHand, TrackedPose{{1, 2, 3}, {}});
    for (int i = 0; i < 2; ++i) input.BeginFrame();  // the hand keeps its pose in later frames
    EXPECT_EQ(input.PoseOf(TrackedNode::LeftHand)->position.z, 3);
    EXPECT_FALSE(input.PoseOf(TrackedNode::Head));
}

// --- Events of the window

TEST(Input, EventsOfASlowFrameAreSpreadOverSeveralFrames) {
    // Each frame can report only one position of the mouse, and one press or release. Events that don't fit
    // in wait for the next frame.
    SDL_InitSubSystem(SDL_INIT_EVENTS);
    Application application;
    SDL_Event press{.type = SDL_MOUSEBUTTONDOWN}, release{.type = SDL_MOUSEBUTTONUP};
    press.button.button = release.button.button = SDL_BUTTON_LEFT;
    SDL_Event focusLost{.type = SDL_WINDOWEVENT};
    focusLost.window.event = SDL_WINDOWEVENT_FOCUS_LOST;
    const auto move = [](int x) {
        SDL_Event event{.type = SDL_MOUSEMOTION};
        event.motion.x = x;
        return event;
    };
    const auto key = [](SDL_Keycode code) {
        SDL_Event event{.type = SDL_KEYDOWN};
        event.key.keysym.sym = code;
        return event;
    };
    // `x`: as a share of the screen's width
    const auto finger = [](SDL_EventType type, float x) {
        SDL_Event event{.type = type};
        event.tfinger.fingerId = 7;
        event.tfinger.x = x;
        return event;
    };

    // In each case, the mouse is at 0 before the events. A frame has the position of the mouse; "key" if the
    // key A went down; "down" and "up" for the left button; and what a finger did.
    const struct {
        const char* what;
        std::vector<SDL_Event> events;
        std::vector<std::string> frames;
    } cases[] = {
        {"the mouse moves on after a click", {move(1), press, release, move(5)}, {"1 down", "1 up", "5"}},
        {"the mouse moves on after a drag", {press, move(3), release, move(9)}, {"0 down", "3 up", "9"}},
        {"a quick drag", {move(1), press, move(2), move(8), release}, {"1 down", "8 up"}},
        {"two clicks", {press, release, press, release}, {"0 down", "0 up", "0 down", "0 up"}},
        {"a click after a drag",
         {press, move(8), release, press, release},
         {"0 down", "8 up", "8 down", "8 up"}},
        {"losing the focus releases the button", {press, focusLost}, {"0 down", "0 up"}},
        {"a key during a drag", {press, move(2), key(SDLK_a), release}, {"0 down", "2 key up"}},
        // The click may select another text field, which must not get what was typed before.
        {"a click after typing", {key(SDLK_b), move(2), press, release}, {"2", "2 down", "2 up"}},
        {"a finger taps",
         {finger(SDL_FINGERDOWN, 0.5f), finger(SDL_FINGERUP, 0.5f)},
         {"0 began at 0.5", "0 ended at 0.5"}},
        {"a finger swipes",
         {finger(SDL_FINGERDOWN, 0.25f), finger(SDL_FINGERMOTION, 0.5f), finger(SDL_FINGERUP, 0.75f)},
         {"0 began at 0.25", "0 ended at 0.75"}},
    };
    // In the order of ui::TouchPhase
    constexpr const char* Phases[] = {"began", "moved", "stays", "ended", "cancelled"};
    const Vector2 screen = render::ScreenSize();
    Input input;
    for (const auto& each : cases) {
        input.MoveMouse({0, 0});
        for (SDL_Event event : each.events) SDL_PushEvent(&event);

        std::vector<std::string> reported;
        for (size_t i = 0; i < each.frames.size(); ++i) {
            ReadQueuedEvents(application, input);
            input.BeginFrame();
            std::string& frame = reported.emplace_back(ToText(input.MousePosition().x));
            if (input.KeyWentDown(KeyCode('a'))) frame += " key";
            if (input.ButtonWentDown(0)) frame += " down";
            if (input.ButtonWentUp(0)) frame += " up";
            for (const ui::TouchPoint& touch : input.Touches())
                frame +=
                    Format(" {0} at {1}", Phases[static_cast<int>(touch.phase)], touch.position.x / screen.x);
        }
        EXPECT_THAT(reported, testing::ElementsAreArray(each.frames)) << each.what;
        EXPECT_FALSE(SDL_PollEvent(nullptr)) << "events are left: " << each.what;
    }
}

TEST(Input, KeyOfACyrillicLayoutCountsAsTheLatinKeyInItsPlace) {
    SDL_InitSubSystem(SDL_INIT_EVENTS);
    // Without a window, SDL knows no layout, so no key has a Latin letter.
    if (SDL_GetScancodeFromKey(SDLK_v)) GTEST_SKIP() << "A window has brought its keyboard";
    Application application;
    Input input;

    // The key that types "м" is where other keyboards have the V. It's pressed with Ctrl, then alone. SDL
    // reports the text "м" both times.
    SDL_Event key{.type = SDL_KEYDOWN}, text{.type = SDL_TEXTINPUT};
    key.key.keysym = {.scancode = SDL_SCANCODE_V, .sym = U'м'};
    std::strcpy(text.text.text, "м");
    for (const int modifier : {KMOD_CTRL, KMOD_NONE}) {
        key.key.keysym.mod = static_cast<uint16_t>(modifier);
        SDL_PushEvent(&key);
        SDL_PushEvent(&text);
    }
    ReadQueuedEvents(application, input);
    input.BeginFrame();

    // Ctrl+V types no text. The key alone counts as V, and also types its own letter.
    const std::vector<ui::KeyEvent>& keys = static_cast<ui::InputSource&>(input).Keys();
    ASSERT_EQ(keys.size(), 3u);
    EXPECT_EQ(keys[0].code, KeyCode::V);
    EXPECT_EQ(keys[0].modifiers, ui::ControlKey);
    EXPECT_EQ(keys[0].character, 0u);
    EXPECT_EQ(keys[1].code, KeyCode::V);
    EXPECT_EQ(keys[1].modifiers, ui::NoModifier);
    EXPECT_EQ(keys[1].character, 0u);
    EXPECT_EQ(keys[2].character, U'м');
    EXPECT_TRUE(input.KeyHeld(KeyCode::V));
}

/// Before each test, SDL has a keyboard with a Latin layout, but no window.
class TextInputTest : public testing::Test {
protected:
    void SetUp() override {
        SDL_SetHint(SDL_HINT_VIDEODRIVER, "dummy");
        ASSERT_EQ(SDL_InitSubSystem(SDL_INIT_VIDEO), 0) << SDL_GetError();
        SDL_FlushEvents(SDL_FIRSTEVENT, SDL_LASTEVENT);
    }
    void TearDown() override {
        SDL_FlushEvents(SDL_FIRSTEVENT, SDL_LASTEVENT);
        SDL_QuitSubSystem(SDL_INIT_VIDEO);
    }

    Application application;
};

TEST_F(TextInputTest, TextInputIsOnFromAClickUntilNoTextFieldIsSelected) {
    ui::EventSystem* events = SceneObject::Create("Events")->AddComponent<ui::EventSystem>();
    SceneObject* field = SceneObject::Create("Field");
    field->AddComponent<ui::InputField>();
    UpdateInputMethod();
    EXPECT_FALSE(SDL_IsTextInputActive());

    // A click turns text input on at once, because it may select a field.
    SDL_Event press{.type = SDL_MOUSEBUTTONDOWN};
    press.button.button = SDL_BUTTON_LEFT;
    SDL_PushEvent(&press);
    EXPECT_TRUE(SDL_IsTextInputActive());

    events->SetSelected(field);
    UpdateInputMethod();
    EXPECT_TRUE(SDL_IsTextInputActive());

    events->SetSelected(nullptr);
    UpdateInputMethod();
    EXPECT_FALSE(SDL_IsTextInputActive());
}

TEST_F(TextInputTest, TextFromAnInputMethodAfterAShortcutIsKept) {
    SDL_Event shortcut{.type = SDL_KEYDOWN}, text{.type = SDL_TEXTINPUT};
    shortcut.key.keysym = {.scancode = SDL_SCANCODE_V, .sym = SDLK_v, .mod = KMOD_CTRL};
    std::strcpy(text.text.text, "vi");
    SDL_PushEvent(&shortcut);
    SDL_PushEvent(&text);

    Input input;
    ReadQueuedEvents(application, input);
    input.BeginFrame();
    EXPECT_EQ(static_cast<ui::InputSource&>(input).Keys().size(), 3u);  // Ctrl+V, "v" and "i"
}

// --- The headset that is simulated with mouse and keyboard

/// Before each test, the user has the headset profile, but only a mouse and a keyboard. The mouse is in the
/// middle of the screen, and the main camera is in a rig.
class ScriptedHeadsetTest : public testing::Test {
protected:
    ScriptedHeadsetTest() {
        Settings::Get().headless = true;
        Settings::Get().profile = "headset";
        input = {};
        app.emplace();
        app->clock.SetManual();
        physics::Start(*app);
        input::Start(*app);
        SimulatedHeadset::Start(*app);
        rig = SceneObject::Create("Rig");
        SceneObject* head = SceneObject::Create("Head", rig);
        head->SetTag("MainCamera");
        head->AddComponent<Camera>();
        MoveMouseTo(0.5f);
    }
    ~ScriptedHeadsetTest() override {
        app.reset();
        Settings::Get() = {};
    }

    /// Runs a frame of an eighth of a second.
    void RunFrame() { app->RunFrame(0.125); }
    /// Moves the mouse to this share of the screen's width, and runs a frame.
    void MoveMouseTo(float x) {
        input.MoveMouse(render::ScreenSize() * Vector2{x, 0.5f});
        RunFrame();
    }
    /// Moves the rig away, turns it to this angle, and runs a frame.
    void TurnRigTo(float angle) {
        rig->Transform().SetPositionAndRotation({angle, 0, 5}, Quaternion::Euler({0, angle, 0}));
        RunFrame();
    }
    /// Returns the direction in which the right hand points, relative to the rig.
    Vector3 HandDirection() const {
        return input.PoseOf(TrackedNode::RightHand)->rotation * Vector3::Forward();
    }

    Input& input = Input::Get();
    std::optional<Application> app;
    SceneObject* rig = nullptr;
};

TEST_F(ScriptedHeadsetTest, HandPointsAtTheMouseAlsoAfterTheRigHasTurned) {
    // The direction is relative to the rig, and the mouse stays in the middle of the screen.
    const Vector3 ahead = HandDirection();
    TurnRigTo(90);
    EXPECT_LT(Distance(HandDirection(), ahead), 1e-3f);
}

TEST_F(ScriptedHeadsetTest, HandAimedByAScriptKeepsItsTargetUntilTheMouseMoves) {
    // The target is far ahead, so after half a turn, it's behind the rig.
    SimulatedHeadset::Current()->Aim(TrackedNode::RightHand, {0, 0, 1000});
    TurnRigTo(180);
    EXPECT_LT(HandDirection().z, -0.9f);

    MoveMouseTo(0.51f);  // close to the middle of the screen, so ahead of the camera
    EXPECT_GT(HandDirection().z, 0.9f);
}

TEST_F(ScriptedHeadsetTest, HeadStillTurnsInTheFrameInWhichTheButtonIsReleased) {
    // While this button is held, the mouse turns the head.
    constexpr int RightButton = 1;
    input.PressButton(RightButton);
    RunFrame();

    // The head turns by 0.2 degrees per pixel.
    input.MoveMouse(input.MousePosition() + Vector2{100, 0});
    input.ReleaseButton(RightButton);
    RunFrame();
    EXPECT_NEAR(input.PoseOf(TrackedNode::Head)->rotation.EulerAngles().y, 20, 0.01f);
}

TEST_F(ScriptedHeadsetTest, TapOnAKeySwipesToTheEdgeOfTheTouchpad) {
    // The keys A and D swipe to the left and to the right. A is tapped, then D is held.
    input.SetKey(KeyCode('a'), Pressed);
    input.SetKey(KeyCode('a'), Released);
    RunFrame();
    input.SetKey(KeyCode('d'), Pressed);

    std::vector<std::string> positions;
    for (int i = 0; i < 6; ++i) {
        RunFrame();
        const bool isTouched = input.NamedButtonHeld("TouchpadPressedRight");
        positions.push_back(isTouched ? ToText(input.Axis("TouchpadXRight")) : "lifted");
    }
    // -1 is the left edge, 1 the right one. Before the finger is lifted, it returns to the middle.
    EXPECT_THAT(positions, testing::ElementsAre("-1", "0", "lifted", "1", "1", "1"));
}

}  // namespace engine::test
