#include "client/player/Assembly.h"

#include "client/player/BodyIK.h"
#include "client/player/camera/PlayerThirdCamera.h"
#include "client/player/control/FixedJoystick.h"
#include "client/player/control/FloatingJoysticks.h"
#include "client/player/control/GesturePanel.h"
#include "client/player/control/PlayerJoystickController.h"
#include "client/player/control/VrPhysicalJoystick.h"
#include "client/player/rig/Assembly.h"
#include "client/player/teleport/Assembly.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void RegisterPlayerTypes() {
    using engine::ComponentType;
    ComponentType::Register<PlayerThirdCamera>();
    ComponentType::Register<TransparentControl>();
    ComponentType::Register<PlayerJoystickController>();
    ComponentType::Register<FixedJoystick>();
    ComponentType::Register<FloatingJoystick>();
    ComponentType::Register<DynamicJoystick>();
    ComponentType::Register<VariableJoystick>();
    ComponentType::Register<VrPhysicalJoystick>();
    ComponentType::Register<BodyIK>();
    ComponentType::Register<MetaEntrance::GesturePanel>();
    ComponentType::Register<MetaEntrance::GestureArea>();
    APPFramework::InputSDK::RegisterRigTypes();
    APPFramework::InputSDK::RegisterTeleportTypes();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
