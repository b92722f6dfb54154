#pragma once

#include "client/framework/Singleton.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Sets the input mode, and the position of the rig, the object that represents the user. Used by the code
/// that starts the client and loads spaces.
///
/// Phones and desktops use touch input. Headsets use the hand controllers. While no controller is connected,
/// the user presses an object by looking at it for a while.
///
/// Created when first used; survives scene loads.
class PlayerSetting : public VR::Singleton2<PlayerSetting> {
public:
    /// Chooses the input mode for this device. With a headset, the mode also depends on whether a hand
    /// controller is connected. `needHand` is ignored: loading screens pass true, but also work without
    /// hands.
    static void inputMode(bool needHand);
    void SetPosition(engine::Vector3 value);
    /// Sets the rig's rotation as Euler angles in degrees.
    void SetRotation(engine::Vector3 value);
    static void SetPlayerFeetAndLookDir(engine::Vector3 feet, engine::Vector3 look);

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(PlayerSetting, (VR::Singleton2<PlayerSetting>), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
