#include "client/facade/scripts/DeveloperTool.h"

#include "client/player/rig/Player.h"

namespace Telvo::VR::Vask::DeveloperTool {

NetworkAvatar* PlayerJoystickController::NetAvatar() {
    if (!_netAvatar) _netAvatar = Owner().GetComponentBelow<NetworkAvatar>();
    return _netAvatar.Get();
}

engine::Transform* PlayerJoystickController::playerTrans() {
    using APPFramework::InputSDK::Player;
    if (!_playerTrans && Player::IsInstanceValid())
        _playerTrans = Player::Instance()->trackingOriginTransform;
    return _playerTrans.Get();
}

}  // namespace Telvo::VR::Vask::DeveloperTool
