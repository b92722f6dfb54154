#include "client/player/teleport/Assembly.h"

#include "client/player/teleport/MoveTeleport.h"
#include "client/player/teleport/TeleportArea.h"
#include "client/player/teleport/TeleportLaserAutoHide.h"
#include "client/player/teleport/TeleportLaserPointer.h"
#include "client/player/teleport/TeleportPoint.h"
#include "client/player/teleport/TeleportReflection.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::APPFramework::InputSDK {

void RegisterTeleportTypes() {
    using engine::ComponentType;
    ComponentType::Register<MoveTeleport>();
    ComponentType::Register<TeleportArc>();
    ComponentType::Register<TeleportLaserPointer>();
    ComponentType::Register<TeleportLaserAutoHide>();
    ComponentType::Register<TeleportArea>();
    ComponentType::Register<TeleportPoint>();
    ComponentType::Register<TeleportReflection>();
    ComponentType::Register<TeleportCameraMask>();
    ComponentType::Register<ClipPlayer>();
    ComponentType::Register<AllowTeleportWhileAttachedToHand>();
    ComponentType::Register<IgnoreTeleportTrace>();
}

}  // namespace Telvo::APPFramework::InputSDK
