#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/player/Assembly.h"
#include "client/player/control/FixedJoystick.h"
#include "client/player/control/FloatingJoysticks.h"
#include "engine/assets/Content.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/Ui.h"

namespace Telvo::Zuzi::QEL::MetaCore {
namespace {

using engine::SceneObject;
using engine::Vector2;
using engine::ui::PointerData;

/// Fixture for a joystick with a width of 200 pixels, in the middle of the screen.
class JoystickTest : public testing::Test {
protected:
    JoystickTest() {
        app.clock.SetManual();
        engine::assets::Start(app);
        engine::ui::Start(app);
        static const bool registered = (RegisterPlayerTypes(), true);
        EXPECT_TRUE(registered);
    }
    /// Opens a scene with a joystick whose JSON has these additional fields, and stores it in `object`.
    template <typename T>
    T& CreateJoystick(const std::string& fields = "") {
        const std::string type = engine::TypeName<T>();
        const std::string scene = R"({"children":[{"name":"Canvas","components":[
            {"type":"engine.RectangleTransform"}, {"type":"engine.ui.Canvas"}],
            "children":[{"name":"Joystick","components":[
                {"type":"engine.RectangleTransform","fields":{"sizeDelta":[400,400]}}, {"type":"engine.ui.Image"},
                {"type":")" + type +
                                  R"(","fields":{"background":{"ref":"base"},"handle":{"ref":"knob"},
                    "direction":{"ref":"arrow"})" +
                                  (fields.empty() ? "" : "," + fields) + R"(}}],
              "children":[{"name":"Arrow","id":"arrow"},
                {"name":"Base","id":"base","components":[{"type":"engine.RectangleTransform","fields":{"sizeDelta":[200,200]}}],
                 "children":[{"name":"Knob","id":"knob","components":[{"type":"engine.RectangleTransform"}]}]}]}]}]})";
        engine::Scenes::Get().Open("Test", engine::JsonData::Parse(scene), engine::SceneMode::Single);
        app.RunFrame();
        object = engine::Scenes::Get().Find("Canvas/Joystick").Get();
        return *object->GetComponent<T>();
    }
    /// Returns a finger at this offset from the middle of the screen, in pixels.
    static PointerData FingerAt(Vector2 offset) {
        PointerData finger;
        finger.position = engine::ui::ScreenSize() * 0.5f + offset;
        return finger;
    }
    /// Returns the position of a part of the joystick, in pixels from the middle of its parent.
    Vector2 PositionOf(const char* part) {
        return engine::RectangleTransform::Of(*object->Find(part))->AnchoredPosition();
    }
    bool IsShown(const char* part) { return object->Find(part)->ActiveInHierarchy(); }

    engine::Application app;
    SceneObject* object = nullptr;
};

TEST_F(JoystickTest, DirectionFollowsFingerAsFieldsAllow) {
    // The base has a radius of 100 pixels, so a finger 50 pixels beside its middle gives 0.5. A snapping axis
    // only has the values -1, 0 and 1.
    constexpr struct {
        const char *name, *fields;
        Vector2 finger, direction;
    } Cases[] = {{"within the base", "", {50, -25}, {0.5f, -0.25f}},
                 {"outside the base", "", {300, 0}, {1, 0}},
                 {"within the dead zone", R"("deadZone":0.2)", {10, 0}, {0, 0}},
                 {"a negative dead zone counts as positive", R"("deadZone":-0.2)", {10, 0}, {0, 0}},
                 {"only one axis", R"("axisOptions":"Vertical")", {60, 40}, {0, 0.4f}},
                 {"almost vertical, so x snaps to 0", R"("snapX":true)", {30, 90}, {0, 0.9f}},
                 {"almost horizontal, so x snaps to 1", R"("snapX":true)", {90, 30}, {1, 0.3f}},
                 {"diagonal, so both axes snap to -1", R"("snapX":true,"snapY":true)", {-60, -60}, {-1, -1}},
                 {"even a slight push snaps a single axis",
                  R"("snapY":true,"axisOptions":"Vertical")",
                  {90, -2},
                  {0, -1}}};
    for (const auto& one : Cases) {
        auto& stick = CreateJoystick<FixedJoystick>(one.fields);
        PointerData finger = FingerAt(one.finger);
        stick.OnPointerDown(finger);
        EXPECT_LT((stick.Direction() - one.direction).Length(), 1e-4f) << one.name;
        // The knob stays within the base.
        EXPECT_LE(PositionOf("Base/Knob").Length(), 100.01f) << one.name;
    }
}

TEST_F(JoystickTest, FixedJoystickShowsKnobAndArrowWhilePressed) {
    auto& stick = CreateJoystick<FixedJoystick>();
    stick.pointerDown = [] { throw std::runtime_error("a listener's error"); };  // has no effect
    EXPECT_FALSE(IsShown("Base/Knob"));

    PointerData finger = FingerAt({0, 80});
    stick.OnPointerDown(finger);
    app.RunFrame();
    EXPECT_TRUE(IsShown("Base/Knob"));
    EXPECT_TRUE(IsShown("Arrow"));
    // The finger is straight above the middle. The arrow's picture is slanted to the left by 26 degrees, so
    // it's turned right by as much.
    EXPECT_NEAR(object->Find("Arrow")->Transform().LocalEuler().z, 360 - 26, 0.01f);
}

TEST_F(JoystickTest, LostFocusOrHiddenJoystickEndsPush) {
    auto& stick = CreateJoystick<FixedJoystick>();
    int releases = 0;
    stick.pointerUp = [&] { ++releases; };
    PointerData finger = FingerAt({0, 80});
    stick.OnPointerDown(finger);
    app.RunFrame();

    // The application loses the focus while the finger is down.
    app.SetFocus(false);
    EXPECT_EQ(releases, 1);
    EXPECT_EQ(stick.Direction(), Vector2());
    EXPECT_FALSE(IsShown("Base/Knob"));
    EXPECT_FALSE(IsShown("Arrow"));

    // The finger has no effect until it presses the joystick again.
    stick.OnDrag(finger);
    EXPECT_EQ(stick.Direction(), Vector2());
    stick.OnPointerDown(finger);
    EXPECT_GT(stick.Vertical(), 0.7f);

    object->SetActive(false);
    EXPECT_EQ(stick.Direction(), Vector2());
}

TEST_F(JoystickTest, FloatingJoysticksAppearAtFinger) {
    // The finger goes down, and then moves 150 pixels to the right, out of the base with its radius of 100.
    PointerData finger = FingerAt({120, 60}), away = FingerAt({270, 60});
    // A DynamicJoystick follows the finger, so that it stays on the rim; a FloatingJoystick doesn't.
    for (const bool follows : {false, true}) {
        Joystick& stick = follows ? static_cast<Joystick&>(CreateJoystick<DynamicJoystick>())
                                  : CreateJoystick<FloatingJoystick>();
        EXPECT_FALSE(object->Find("Base")->Active());
        stick.OnPointerDown(finger);
        EXPECT_TRUE(object->Find("Base")->Active());
        EXPECT_EQ(PositionOf("Base"), (Vector2{120, 60}));
        EXPECT_EQ(stick.Direction(), Vector2());

        stick.OnDrag(away);
        EXPECT_EQ(stick.Direction(), (Vector2{1, 0}));
        EXPECT_EQ(PositionOf("Base"), (Vector2{follows ? 170.f : 120.f, 60}));

        stick.OnPointerUp(away);
        EXPECT_FALSE(object->Find("Base")->Active());
    }
}

TEST_F(JoystickTest, VariableJoystickMovesToFingerOnlyWhileFloating) {
    PointerData finger = FingerAt({120, 60});
    auto& stick = CreateJoystick<VariableJoystick>();
    // It's fixed at first.
    stick.OnPointerDown(finger);
    EXPECT_EQ(PositionOf("Base"), Vector2());

    stick.SetMode(JoystickType::Floating);
    stick.OnPointerDown(finger);
    EXPECT_EQ(PositionOf("Base"), (Vector2{120, 60}));

    stick.SetMode(JoystickType::Fixed);
    EXPECT_EQ(PositionOf("Base"), Vector2());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
