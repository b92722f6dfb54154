#include "client/player/control/PlayerSetting.h"
#include "client/player/control/VrPhysicalJoystick.h"
#include "engine/ui/events/EventSystem.h"
#include "tests/client/player/rig/RigTest.h"

namespace Telvo::APPFramework::InputSDK {

using Zuzi::QEL::MetaCore::PlayerSetting;
using Zuzi::QEL::MetaCore::VrPhysicalJoystick;

class SettingTest : public RigTest {};

TEST_F(SettingTest, LeftTouchpadMovesJoystickUnlessHandsAreFrozen) {
    // The user has a controller in the left hand.
    Input::Get().SetControllers({"Orb Left"});
    Input::Get().SetPose(TrackedNode::LeftHand, {{{}, {}}});
    InputManager::Instance()->SetCurMode(InputManager::Mode::Hand);
    const auto stick = SceneObject::Create("Stick")->AddComponent<VrPhysicalJoystick>();

    Input::Get().SetAxis("TouchpadXLeft", 0.5f);
    Input::Get().SetAxis("TouchpadYLeft", -1);
    Run(0.2);
    EXPECT_EQ(stick->Horizontal(), 0.5f);
    EXPECT_EQ(stick->Vertical(), -1);

    MotionController::Instance()->SetFreezed(true);
    Run(0.1);
    EXPECT_EQ(stick->Vertical(), 0);
}

TEST_F(SettingTest, HeadsetUsesHandsIfConnectedAndGazeOtherwise) {
    PlayerSetting::Instance();  // creates the PlayerSetting, which chooses the input mode
    Run(0.1);
    // In this mode, the user presses things by looking at them for a while.
    EXPECT_EQ(InputManager::Instance()->CurMode(), InputManager::Mode::ReticleCountDown);

    Input::Get().SetControllers({"Orb Right"});
    Run(0.1);
    PlayerSetting::inputMode(/*needHand=*/false);  // the parameter has no effect
    EXPECT_EQ(InputManager::Instance()->CurMode(), InputManager::Mode::Hand);

    Input::Get().SetControllers({});
    Run(0.1);
    EXPECT_EQ(InputManager::Instance()->CurMode(), InputManager::Mode::ReticleCountDown);
}

class PhoneSettingTest : public RigTest {
protected:
    PhoneSettingTest() : RigTest("phone") {}
};

/// Stands for the input module of the lasers, which phones don't have.
class Lasers : public engine::ui::InputModule {
public:
    void Process() override {}
};

TEST_F(PhoneSettingTest, PhoneUsesTouchInputAndNoLasers) {
    const auto events = engine::ui::EventSystem::Current();
    const auto lasers = events->Owner().AddComponent<Lasers>();
    const auto setting = PlayerSetting::Instance();  // chooses the input
    Run(0.1);
    EXPECT_EQ(InputManager::Instance()->CurMode(), InputManager::Mode::Touch);
    EXPECT_FALSE(lasers->Enabled());
    EXPECT_TRUE(events->Owner().GetComponent<engine::ui::StandardInputModule>()->Enabled());
    EXPECT_TRUE(setting->Owner().SurvivesSceneLoads());
}

TEST_F(PhoneSettingTest, PlayerSettingPlacesAndTurnsRig) {
    const auto setting = PlayerSetting::Instance();
    Run(0.1);
    setting->SetPosition({1, 0, 2});
    setting->SetRotation({0, 90, 0});
    EXPECT_EQ(Round(Rig().Transform().Position()), "1 0 2");
    EXPECT_EQ(Round(Rig().Transform().Forward()), "1 0 0");

    // The height of the direction has no effect.
    PlayerSetting::SetPlayerFeetAndLookDir({3, 0, 0}, {0, 5, -1});
    EXPECT_EQ(Round(Rig().feetPositionGuess()), "3 0 0");
    EXPECT_EQ(Round(Rig().bodyDirectionGuess()), "0 0 -1");
}

}  // namespace Telvo::APPFramework::InputSDK
