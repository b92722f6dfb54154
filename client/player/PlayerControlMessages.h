#pragma once

#include "client/core/MessageNames.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Topics about the own player's walking and view.
struct PlayerControlMessages {
    using Type = Message::Type;

    /// After every step by the joystick; the second one follows at once.
    static constexpr engine::Topic<> UserJoyStickMove{"UserJoyStickMove"}, UserManualMove{"UserManualMove"};
    /// Once, when the user lets go.
    static constexpr engine::Topic<> UserJoyStickStop{"UserJoyStickStop"};
    static constexpr engine::Topic<> PlayerJumpStart{"PlayerJumpStart"}, PlayerJumpEnd{"PlayerJumpEnd"};
    /// Asks for a jump.
    static constexpr engine::Topic<> PlayerJump{"PlayerJump"};

    // --- Whether the user may walk
    static constexpr engine::Topic<> ConferenceEnableAWSD{"ConferenceEnableAWSD"},
        ConferenceDisableAWSD{"ConferenceDisableAWSD"};
    static constexpr engine::Topic<> UIEnablePlayerMove{"UIEnablePlayerMove"},
        UIDisablePlayerMove{"UIDisablePlayerMove"};
    static constexpr engine::Topic<> OnStartNavi{Type::OnStartNavi}, OnStopNavi{Type::OnStopNavi};
    /// Whether the player meets the ground and walls.
    static constexpr engine::Topic<bool> ControlPlayerCollider{Type::ControlPlayerCollider};

    // --- The third-person camera
    static constexpr engine::Topic<> SwitchFakeFirstPersonCamera{Type::SwitchFakeFirstPersonCamera},
        SwitchThirdPersonCamera{Type::SwitchThirdPersonCamera},
        SwitchChatChangeCamera{Type::SwitchChatChangeCamera};
    /// Brings the new offset from the head as a vector; anything else goes back to the usual one.
    static constexpr const char* SetPlayerCameraOffset = Type::SetPlayerCameraOffset;
    static constexpr engine::Topic<> ThirdCameraHidePlayer{"ThirdCameraHidePlayer"},
        ThirdCameraShowPlayer{"ThirdCameraShowPlayer"};
    static constexpr engine::Topic<> CameraResetPerspective{"CameraResetPerspective"};
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
