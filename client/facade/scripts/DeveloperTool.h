#pragma once

#include <set>

#include "client/facade/NetworkAvatar.h"
#include "client/facade/ScriptSingleton.h"
#include "client/player/control/AbstractJoystick.h"
#include "client/ui/ChooseScene.h"

// Classes that developers' tools use in place of the client's classes with the same names.

namespace Telvo::VR::Vask::DeveloperTool {

/// An entry in ChooseScene, the list from which the user chooses a space.
class ChooseSceneItem : public Zuzi::QEL::MetaEntrance::ChooseSceneItem {
    BOOST_DESCRIBE_CLASS(ChooseSceneItem, (Zuzi::QEL::MetaEntrance::ChooseSceneItem), (), (), ())
};
class ChooseScene : public ScriptSingleton<ChooseScene, Zuzi::QEL::MetaEntrance::ChooseScene> {
    BOOST_DESCRIBE_CLASS(ChooseScene, (Zuzi::QEL::MetaEntrance::ChooseScene), (), (), ())
};

/// Stores settings for the user's walking, but doesn't move the player.
class PlayerJoystickController : public engine::Component {
public:
    enum class UserInteractionOperationSet : int32_t { MOVE, LOOK, ZOOM };

    engine::Ref<Zuzi::QEL::MetaCore::AbstractJoystick> moveJoystick;
    float moveSpeed = 5, moveJoystickLimit = 0.01f, offset = 2, PixelScalingFactor = 5;
    float rotateSpeed = 200, rotSpeed = 10, headRotationLimit = 90;
    bool needFixGroundPos = true, needCheckWall = true;
    uint32_t groundLayer = 0, wallLayer = 0;
    float fixPlayerPosYOffset = 0.5f, fixPlayerPosYMaxDist = 20;
    bool useGravity = true;
    float gravityAccel = 9.8f;
    std::set<UserInteractionOperationSet> opSet;

    NetworkAvatar* NetAvatar();
    void SetNetAvatar(NetworkAvatar* value) { _netAvatar = value; }
    /// Returns the transform that was set with SetPlayerTrans(). If none was set, returns the transform that
    /// moves the user.
    engine::Transform* playerTrans();
    void SetPlayerTrans(engine::Transform* value) { _playerTrans = value; }

    bool IsContainOperationSet(UserInteractionOperationSet opt) const { return opSet.contains(opt); }
    void SetMoveElevatorOnly() {}
    void SetMoveAll() {}
    void SetPlayerMoveAndRotateState(int32_t /*moveState*/, int32_t /*lookState*/) {}
    void CheckPlayerSwitchStop() {}

    BOOST_DESCRIBE_CLASS(PlayerJoystickController, (engine::Component),
                         (moveJoystick, moveSpeed, moveJoystickLimit, offset, PixelScalingFactor, rotateSpeed,
                          rotSpeed, headRotationLimit, needFixGroundPos, needCheckWall, groundLayer,
                          wallLayer, fixPlayerPosYOffset, fixPlayerPosYMaxDist, useGravity, gravityAccel),
                         (), ())

private:
    engine::Ref<NetworkAvatar> _netAvatar;
    engine::Ref<engine::Transform> _playerTrans;
};

}  // namespace Telvo::VR::Vask::DeveloperTool
