#pragma once

#include "client/framework/Singleton.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// For start-up and loading code: has the rig work with fingers, or in a headset with what there is: hands, or
/// a gaze that presses by staying. Also places it.
///
/// Made on first use; survives scene loads.
class PlayerSetting : public VR::Singleton2<PlayerSetting> {
public:
    /// The device decides, with or without hands: a loading screen asks for both.
    static void inputMode(bool needHand);
    void SetPosition(engine::Vector3 value);
    /// Degrees.
    void SetRotation(engine::Vector3 value);
    static void SetPlayerFeetAndLookDir(engine::Vector3 feet, engine::Vector3 look);

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(PlayerSetting, (VR::Singleton2<PlayerSetting>), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
