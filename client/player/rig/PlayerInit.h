#pragma once

#include <vector>

#include "client/player/rig/HeadController.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/MotionController.h"
#include "client/player/rig/Player.h"

namespace Telvo::APPFramework::InputSDK {

/// Add this to the rig, the object that represents the user. When the client starts, it finds the rig's
/// parts, adds an input controller, and adds markers that show where the hands point.
///
/// The parts are found by component type or by name: "Interlining" directly below the rig, "Head" below
/// "Interlining", "LeftEye" and "RightEye" below "Head". The functions return null for missing parts.
class PlayerInit : public engine::Component {
public:
    engine::Maybe<Player> GetPlayer() const;
    engine::Maybe<engine::SceneObject> GetInterlining() const;
    engine::Maybe<engine::SceneObject> GetHead() const;
    engine::Maybe<engine::SceneObject> GetLeftEye() const;
    engine::Maybe<engine::SceneObject> GetRightEye() const;
    engine::Maybe<HeadController> GetHeadController() const;
    engine::Maybe<MotionController> GetMotionController() const;
    std::vector<Hand*> GetHands() const;
    engine::Maybe<Hand> GetHand(Teleport::GazeType gazeType) const;
    engine::Maybe<InputManager> GetInputManager() const;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(PlayerInit, (engine::Component), (), (), ())

private:
    void ShowBothEyes();
};

}  // namespace Telvo::APPFramework::InputSDK
