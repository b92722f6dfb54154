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
    T& Make(const std::string& fields = "") {
        const std::string type = engine::TypeName<T>();
        const std::string scene = R"({"children":[{"name":"Canvas","components":[
            {"type":"engine.RectangleTransform"}, {"type":"engine.ui.Canvas"}],
            "children":[{"name":"Joystick","components":[
                {"type":"engine.RectangleTransform","fields":{"sizeDelta":[400,400]}}, {"type":"engine.ui.Image"},
                {"type":")" + type +
                                  R"(","fields":{"background":{"ref":"base"},"handle":{"ref":"knob"},
                    "direction":{"ref":"arrow"})" +
                                  fields + R"(}}],
              "children":[{"name":"Arrow","id":"arrow"},
                {"name":"Base","id":"base","components":[{"type":"engine.RectangleTransform","fields":{"sizeDelta":[200,200]}}],
                 "children":[{"name":"Knob","id":"knob","components":[{"type":"engine.RectangleTransform"}]}]}]}]}]})";
        engine::Scenes::Get().Open("Test", engine::JsonData::Parse(scene), engine::SceneMode::Single);
        app.RunFrame();
        object = engine::Scenes::Get().Find("Canvas/Joystick").Get();
        return *object->GetComponent<T>();
    }
    /// Returns a finger at this offset from the middle of the screen, in pixels.
    static PointerData At(Vector2 place) {
        PointerData finger;
        finger.position = engine::ui::ScreenSize() * 0.5f + place;
        return finger;
    }
    /// Returns the position of a part of the joystick.
    Vector2 Place(const char* part) {
        return engine::RectangleTransform::Of(*object->Find(part))->AnchoredPosition();
    }

    engine::Application app;
    SceneObject* object = nullptr;
};

TEST_F(JoystickTest, DirectionFollowsFingerAsFieldsAllow) {
    // The base has a radius of 100 pixels, so a finger 50 pixels beside its middle gives 0.5.
    constexpr struct {
        const char* fields;
        Vector2 finger, direction;
    } Cases[] = {{"", {50, -25}, {0.5f, -0.25f}},
                 {"", {300, 0}, {1, 0}},
                 {R"(,"deadZone":0.2)", {10, 0}, {0, 0}},
                 {R"(,"deadZone":-0.2)", {10, 0}, {0, 0}},
                 {R"(,"axisOptions":"Vertical")", {60, 40}, {0, 0.4f}},
                 {R"(,"snapX":true)", {30, 90}, {0, 0.9f}},
                 {R"(,"snapX":true)", {90, 30}, {1, 0.3f}},
                 {R"(,"snapX":true,"snapY":true)", {-60, -60}, {-1, -1}},
                 {R"(,"snapY":true,"axisOptions":"Vertical")", {90, -2}, {0, -1}}};
    for (const auto& one : Cases) {
        auto& stick = Make<FixedJoystick>(one.fields);
        PointerData finger = At(one.finger);
        stick.OnPointerDown(finger);
        EXPECT_LT((stick.Direction() - one.direction).Length(), 1e-4f)
            << one.fields << " at " << one.finger.x << " " << one.finger.y;
        // The knob stays within the base.
        EXPECT_LE(Place("Base/Knob").Length(), 100.01f);
    }
}

TEST_F(JoystickTest, LostFocusOrHiddenJoystickEndsPush) {
    auto& stick = Make<FixedJoystick>();
    int ups = 0;
    stick.pointerDown = [] { throw std::runtime_error("a listener's error"); };
    stick.pointerUp = [&] { ++ups; };
    const auto isShown = [&](const char* part) { return object->Find(part)->ActiveInHierarchy(); };
    EXPECT_FALSE(isShown("Base/Knob"));

    // The finger's press shows knob and arrow, although a listener throws.
    PointerData finger = At({0, 80});
    stick.OnPointerDown(finger);
    app.RunFrame();
    EXPECT_TRUE(isShown("Base/Knob"));
    EXPECT_TRUE(isShown("Arrow"));
    // The arrow's picture is slanted by 26 degrees.
    EXPECT_NEAR(object->Find("Arrow")->Transform().LocalEuler().z, 360 - 26, 0.01f);

    // The application loses the focus.
    app.SetFocus(false);
    EXPECT_EQ(stick.Direction(), Vector2());
    EXPECT_FALSE(isShown("Base/Knob"));
    EXPECT_FALSE(isShown("Arrow"));
    EXPECT_EQ(ups, 1);
    // After the application has lost the focus, the finger has no effect until it presses the joystick again.
    stick.OnDrag(finger);
    EXPECT_EQ(stick.Direction(), Vector2());
    stick.OnPointerDown(finger);
    EXPECT_GT(stick.Vertical(), 0.7f);

    object->SetActive(false);
    EXPECT_EQ(stick.Direction(), Vector2());
}

TEST_F(JoystickTest, FloatingJoysticksAppearAtFinger) {
    PointerData finger = At({120, 60}), away = At({270, 60});
    // A DynamicJoystick also follows the finger when it leaves the base; a FloatingJoystick stays.
    for (const bool follows : {false, true}) {
        Joystick& stick =
            follows ? static_cast<Joystick&>(Make<DynamicJoystick>()) : Make<FloatingJoystick>();
        EXPECT_FALSE(object->Find("Base")->Active());
        stick.OnPointerDown(finger);
        EXPECT_TRUE(object->Find("Base")->Active());
        EXPECT_EQ(Place("Base"), (Vector2{120, 60}));
        EXPECT_EQ(stick.Direction(), Vector2());

        stick.OnDrag(away);
        EXPECT_EQ(stick.Direction(), (Vector2{1, 0}));
        EXPECT_EQ(Place("Base"), (Vector2{follows ? 170.f : 120.f, 60}));

        stick.OnPointerUp(away);
        EXPECT_FALSE(object->Find("Base")->Active());
    }
}

TEST_F(JoystickTest, VariableJoystickMovesToFingerOnlyWhenFloating) {
    PointerData finger = At({120, 60});
    auto& changing = Make<VariableJoystick>();
    changing.OnPointerDown(finger);
    EXPECT_EQ(Place("Base"), Vector2());

    changing.SetMode(JoystickType::Floating);
    changing.OnPointerDown(finger);
    EXPECT_EQ(Place("Base"), (Vector2{120, 60}));

    changing.SetMode(JoystickType::Fixed);
    EXPECT_EQ(Place("Base"), Vector2());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
