#include "client/player/rig/Assembly.h"

#include "client/player/rig/CameraCtrl.h"
#include "client/player/rig/ControllerStick.h"
#include "client/player/rig/Draggable.h"
#include "client/player/rig/IgnoreHovering.h"
#include "client/player/rig/InputController_KeyCode.h"
#include "client/player/rig/InputController_KeyName.h"
#include "client/player/rig/PlayerInit.h"
#include "client/player/rig/TeleportEventListener.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::APPFramework::InputSDK {

void RegisterRigTypes() {
    using engine::ComponentType;
    ComponentType::Register<Player>();
    ComponentType::Register<VR::Player>();
    ComponentType::Register<PlayerInit>();
    ComponentType::Register<InputManager>();
    ComponentType::Register<HeadController>();
    ComponentType::Register<MotionController>();
    ComponentType::Register<Hand>();
    ComponentType::Register<VR::LaserPointer>();
    ComponentType::Register<InputController_KeyCode>();
    ComponentType::Register<InputController_KeyName>();
    ComponentType::Register<CameraCtrl>();
    ComponentType::Register<ControllerStick>();

    ComponentType::Register<Teleport>();
    ComponentType::Register<Zuzi::QEL::MetaCore::Event::TeleportEventListener>();
    ComponentType::Register<IgnoreHovering>();
    ComponentType::Register<VR::Draggable>();
}

}  // namespace Telvo::APPFramework::InputSDK
