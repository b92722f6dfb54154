#pragma once

#include "client/core/MessageNames.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Message bus topics about the movement of the local player and about the third-person camera.
struct PlayerControlMessages {
    using Type = Message::Type;

    /// Two topics, posted in this order in every frame in which the joystick or the keys move the player.
    static constexpr engine::Topic<> UserJoyStickMove{"UserJoyStickMove"}, UserManualMove{"UserManualMove"};
    /// Posted once when the user lets go of the joystick and keys, or isn't allowed to walk any more.
    static constexpr engine::Topic<> UserJoyStickStop{"UserJoyStickStop"};
    static constexpr engine::Topic<> PlayerJumpStart{"PlayerJumpStart"}, PlayerJumpEnd{"PlayerJumpEnd"};
    /// Post this topic to make the player jump. It has no effect while the player can't jump.
    static constexpr engine::Topic<> PlayerJump{"PlayerJump"};

    // --- Control of the player's movement
    static constexpr engine::Topic<> ConferenceEnableAWSD{"ConferenceEnableAWSD"},
        ConferenceDisableAWSD{"ConferenceDisableAWSD"};
    static constexpr engine::Topic<> UIEnablePlayerMove{"UIEnablePlayerMove"},
        UIDisablePlayerMove{"UIDisablePlayerMove"};
    static constexpr engine::Topic<> OnStartNavi{Type::OnStartNavi}, OnStopNavi{Type::OnStopNavi};
    /// Turns jumping and falling on or off. They are off while a space loads, since it may have no floor yet.
    static constexpr engine::Topic<bool> ControlPlayerCollider{Type::ControlPlayerCollider};

    // --- The third-person camera
    static constexpr engine::Topic<> SwitchFakeFirstPersonCamera{Type::SwitchFakeFirstPersonCamera},
        SwitchThirdPersonCamera{Type::SwitchThirdPersonCamera},
        SwitchChatChangeCamera{Type::SwitchChatChangeCamera};
    /// Sets the camera's offset from the head. The payload is a Vector3; any other payload restores the
    /// default offset.
    static constexpr const char* SetPlayerCameraOffset = Type::SetPlayerCameraOffset;
    static constexpr engine::Topic<> ThirdCameraHidePlayer{"ThirdCameraHidePlayer"},
        ThirdCameraShowPlayer{"ThirdCameraShowPlayer"};
    static constexpr engine::Topic<> CameraResetPerspective{"CameraResetPerspective"};
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
