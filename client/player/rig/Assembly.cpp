#include "client/player/rig/Assembly.h"

#include "client/player/gestures/CameraControllerByGyro.h"
#include "client/player/gestures/TouchPadEvent.h"
#include "client/player/laser/ControllerLaserPointer.h"
#include "client/player/laser/EventSystemGUIProvider.h"
#include "client/player/laser/LaserStretchable.h"
#include "client/player/laser/LaserThroughObject.h"
#include "client/player/laser/Reticle.h"
#include "client/player/laser/VRInputModule.h"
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

    ComponentType::Register<VRInputModule>();
    ComponentType::Register<VR::AddEventSystemGUI>();
    ComponentType::Register<ControllerLaserPointer>();
    ComponentType::Register<VR::PointerEvent>();
    ComponentType::Register<VR::Reticle>();
    ComponentType::Register<VR::ReticleCountDown>();
    ComponentType::Register<VR::LaserThroughObject>();
    ComponentType::Register<LaserDraggable>();
    ComponentType::Register<LaserStretchable>();
    ComponentType::Register<TouchPadEvent>();
    ComponentType::Register<CameraControllerByGyro>();

    ComponentType::Register<Teleport>();
    ComponentType::Register<Zuzi::QEL::MetaCore::Event::TeleportEventListener>();
    ComponentType::Register<IgnoreHovering>();
    ComponentType::Register<VR::Draggable>();
}

}  // namespace Telvo::APPFramework::InputSDK
