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

TEST(Input, WentDownHoldsForExactlyOneFrame) {
    Input input;
    input.SetKey(KeyCode::Space, true);
    EXPECT_FALSE(input.KeyWentDown(KeyCode::Space)) << "what it is told counts from the next frame";
    input.BeginFrame();
    EXPECT_TRUE(input.KeyWentDown(KeyCode::Space) && input.KeyHeld(KeyCode::Space));
    input.SetKey(KeyCode::Space, true);  // a held key repeats
    input.BeginFrame();
    EXPECT_FALSE(input.KeyWentDown(KeyCode::Space));
    EXPECT_TRUE(input.KeyHeld(KeyCode::Space));
    input.SetKey(KeyCode::Space, false);
    input.BeginFrame();
    EXPECT_TRUE(input.KeyWentUp(KeyCode::Space));
    EXPECT_FALSE(input.KeyHeld(KeyCode::Space));
    input.BeginFrame();
    EXPECT_FALSE(input.KeyWentUp(KeyCode::Space));
}

TEST(Input, AShortTapIsSeen) {
    Input input;
    for (int frame = 0; frame < 2; ++frame) {
        input.SetNamedButton("SelectLeft", true);
        input.SetNamedButton("SelectLeft", false);
        input.BeginFrame();
        EXPECT_TRUE(input.NamedButtonWentDown("SelectLeft") && input.NamedButtonHeld("SelectLeft") &&
                    input.NamedButtonWentUp("SelectLeft"));
    }
    input.BeginFrame();
    EXPECT_FALSE(input.NamedButtonHeld("SelectLeft") || input.NamedButtonWentDown("SelectLeft") ||
                 input.NamedButtonWentUp("SelectLeft"));
}

TEST(Input, AxesAndTracking) {
    Input input;
    input.SetAxis("ThumbstickXLeft", 3);
    input.SetPose(TrackedNode::LeftHand, TrackedPose{{1, 2, 3}, {}});
    input.MoveMouse({100, 100});
    input.BeginFrame();
    input.MoveMouse({120, 60});
    input.Wheel({0, 2});
    input.BeginFrame();
    EXPECT_EQ(input.Axis("ThumbstickXLeft"), 1);
    EXPECT_EQ(input.Axis("unknown"), 0);
    EXPECT_FLOAT_EQ(input.Axis("Mouse X"), 1);
    EXPECT_FLOAT_EQ(input.Axis("Mouse Y"), -2);
    EXPECT_FLOAT_EQ(input.Axis("Mouse ScrollWheel"), 0.2f);
    EXPECT_EQ(input.PoseOf(TrackedNode::LeftHand)->position.z, 3);
    EXPECT_FALSE(input.PoseOf(TrackedNode::Head));
}

/// For each case, lists what happened at the window during one slow frame, and which events the next frames
/// get.
TEST(Input, SlowFramesMoveNoClicksAndLoseNone) {
    SDL_InitSubSystem(SDL_INIT_EVENTS);
    Application application;
    const auto button = [](bool down) {
        SDL_Event event{.type = down ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP};
        event.button.button = SDL_BUTTON_LEFT;
        return event;
    };
    const auto move = [](int x) {
        SDL_Event event{.type = SDL_MOUSEMOTION};
        event.motion.x = x;
        return event;
    };
    const auto finger = [](SDL_EventType type, float x) {
        SDL_Event event{.type = type};
        event.tfinger.fingerId = 7;
        event.tfinger.x = x;
        return event;
    };
    SDL_Event away{.type = SDL_WINDOWEVENT};
    away.window.event = SDL_WINDOWEVENT_FOCUS_LOST;
    const auto key = [](SDL_Keycode code = SDLK_a) {
        SDL_Event event{.type = SDL_KEYDOWN};
        event.key.keysym.sym = code;
        return event;
    };
    const struct {
        const char* what;
        std::vector<SDL_Event> events;
        std::vector<std::string> frames;
    } cases[] = {
        {"a click, and on", {move(1), button(true), button(false), move(5)}, {"1 down", "1 up", "5"}},
        {"a slider is let go", {button(true), move(3), button(false), move(9)}, {"5 down", "3 up", "9"}},
        {"a quick drag", {move(1), button(true), move(2), move(8), button(false)}, {"1 down", "8 up"}},
        {"two clicks",
         {button(true), button(false), button(true), button(false)},
         {"8 down", "8 up", "8 down", "8 up"}},
        {"let go and pressed again",
         {button(true), move(8), button(false), button(true), button(false)},
         {"8 down", "8 up", "8 down", "8 up"}},
        {"let go where another window hears it", {button(true), away}, {"8 down", "8 up"}},
        {"a key keeps its turn", {button(true), move(2), key(), button(false)}, {"8 down", "2 key up"}},
        {"a click after typing",
         {key(SDLK_b), move(2), button(true), button(false)},
         {"2", "2 down", "2 up"}},
        {"a finger that taps",
         {finger(SDL_FINGERDOWN, 0.5f), finger(SDL_FINGERUP, 0.5f)},
         {"2 began at 0.5", "2 ended at 0.5"}},
        {"a finger that wipes",
         {finger(SDL_FINGERDOWN, 0.25f), finger(SDL_FINGERMOTION, 0.5f), finger(SDL_FINGERUP, 0.75f)},
         {"2 began at 0.25", "2 ended at 0.75"}},
    };
    constexpr const char* Phases[] = {"began", "moved", "stays", "ended", "cancelled"};
    Input input;
    const Vector2 screen = render::ScreenSize();
    for (const auto& [what, events, frames] : cases) {
        for (SDL_Event event : events) SDL_PushEvent(&event);
        std::vector<std::string> heard;
        for (size_t i = 0; i < frames.size(); ++i) {
            ReadQueuedEvents(application, input);
            input.BeginFrame();
            std::string& frame = heard.emplace_back(ToText(input.MousePosition().x));
            if (input.KeyWentDown(KeyCode('a'))) frame += " key";
            if (input.ButtonWentDown(0)) frame += " down";
            if (input.ButtonWentUp(0)) frame += " up";
            for (const ui::TouchPoint& touch : input.Touches())
                frame += Format(" {0} at {1}", Phases[static_cast<int>(touch.phase)],
                                touch.position.x / screen.x);
        }
        EXPECT_THAT(heard, testing::ElementsAreArray(frames)) << what;
        EXPECT_FALSE(SDL_PollEvent(nullptr)) << what;
    }
}

/// Sends the same events as a Cyrillic keyboard.
TEST(Input, WithoutLatinLettersKeysCountByTheirPlace) {
    SDL_InitSubSystem(SDL_INIT_EVENTS);
    if (SDL_GetScancodeFromKey(SDLK_v)) GTEST_SKIP() << "A window has brought its keyboard";
    Application application;
    Input input;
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
    std::string heard;
    for (const ui::KeyEvent& event : static_cast<ui::InputSource&>(input).Keys())
        heard += event.character ? "м" : event.modifiers ? "paste " : "V ";
    EXPECT_EQ(heard, "paste V м");
    EXPECT_TRUE(input.KeyHeld(KeyCode::V));
}

/// An input method takes letters before the client gets them, even those for walking. So it may be active
/// only while a text is edited.
TEST(Input, AnInputMethodWorksWhileATextIsEdited) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "dummy");
    ASSERT_EQ(SDL_InitSubSystem(SDL_INIT_VIDEO), 0) << SDL_GetError();
    Application application;
    ui::EventSystem* events = SceneObject::Create("Events")->AddComponent<ui::EventSystem>();
    SceneObject* field = SceneObject::Create("Field");
    field->AddComponent<ui::InputField>();
    UpdateInputMethod();
    EXPECT_FALSE(SDL_IsTextInputActive());
    SDL_Event press{.type = SDL_MOUSEBUTTONDOWN};
    press.button.button = SDL_BUTTON_LEFT;
    SDL_PushEvent(&press);
    EXPECT_TRUE(SDL_IsTextInputActive())
        << "in a slow frame the first letters are there before the field knows";
    events->SetSelected(field);
    UpdateInputMethod();
    EXPECT_TRUE(SDL_IsTextInputActive());
    events->SetSelected(nullptr);
    UpdateInputMethod();
    EXPECT_FALSE(SDL_IsTextInputActive());
    SDL_FlushEvents(SDL_FIRSTEVENT, SDL_LASTEVENT);

    Input input;
    SDL_Event key{.type = SDL_KEYDOWN}, text{.type = SDL_TEXTINPUT};
    key.key.keysym = {.scancode = SDL_SCANCODE_V, .sym = SDLK_v, .mod = KMOD_CTRL};
    std::strcpy(text.text.text, "vi");
    SDL_PushEvent(&key);
    SDL_PushEvent(&text);
    ReadQueuedEvents(application, input);
    input.BeginFrame();
    EXPECT_EQ(static_cast<ui::InputSource&>(input).Keys().size(), 3u) << "a shortcut ends what was composed";
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
}

/// A user of the headset profile who has only a mouse and a keyboard. The machine draws eight frames per
/// second.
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
        MoveTo(0.5f);
    }
    ~ScriptedHeadsetTest() override {
        app.reset();
        Settings::Get() = {};
    }

    void MoveTo(float x) {
        input.MoveMouse(render::ScreenSize() * Vector2{x, 0.5f});
        Frame();
    }
    void Frame() { app->RunFrame(0.125); }
    /// Returns the direction in which the right hand points, relative to the rig.
    Vector3 Pointed() const { return input.PoseOf(TrackedNode::RightHand)->rotation * Vector3::Forward(); }

    Input& input = Input::Get();
    std::optional<Application> app;
    SceneObject* rig = nullptr;
};

TEST_F(ScriptedHeadsetTest, TheHandFollowsTheMouseAlsoAfterATurn) {
    const Vector3 ahead = Pointed();
    const auto turn = [&](float angle) {
        rig->Transform().SetPositionAndRotation({angle, 0, 5}, Quaternion::Euler({0, angle, 0}));
        Frame();
    };
    turn(90);
    EXPECT_LT(Distance(Pointed(), ahead), 1e-3f);
    // If a script aims the hand at a point, the hand keeps pointing there when the rig turns.
    SimulatedHeadset::Current()->Aim(TrackedNode::RightHand, {0, 0, 1000});
    turn(180);
    EXPECT_LT(Pointed().z, -0.9f);
    MoveTo(0.51f);
    EXPECT_GT(Pointed().z, 0.9f);
}

TEST_F(ScriptedHeadsetTest, TheHeadTurnsAlsoInTheFrameOfTheRelease) {
    input.PressButton(1);
    Frame();
    input.MoveMouse(input.MousePosition() + Vector2{100, 0});
    input.ReleaseButton(1);
    Frame();
    EXPECT_NEAR(input.PoseOf(TrackedNode::Head)->rotation.EulerAngles().y, 20, 0.01f);
}

TEST_F(ScriptedHeadsetTest, AShortTapOnAKeyIsAPressAtTheTouchpadsEdge) {
    input.SetKey(KeyCode('a'), true);
    input.SetKey(KeyCode('a'), false);
    Frame();
    // The next key is pressed at once, and held.
    input.SetKey(KeyCode('d'), true);
    std::string pressed;
    for (int i = 0; i < 6; ++i) {
        Frame();
        if (input.NamedButtonHeld("TouchpadPressedRight"))
            pressed += ToText(input.Axis("TouchpadXRight")) + " ";
    }
    EXPECT_EQ(pressed, "-1 0 1 1 1 ");
}

}  // namespace engine::test
