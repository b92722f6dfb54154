#pragma once

#include <vector>

#include "client/player/rig/HeadController.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/MotionController.h"
#include "client/player/rig/Player.h"

namespace Telvo::APPFramework::InputSDK {

/// Completes the rig on its object when the client starts: finds the rig's parts by their names and kinds and
/// gives them an input controller and pointing markers.
///
/// The names are "Interlining" right below the rig, "Head" below that, and "LeftEye" and "RightEye" below the
/// head. What is missing is none.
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
