#include "client/player/PlayerBinderFactory.h"

#include "client/core/GlobalData.h"
#include "client/player/OtherPlayerBinder.h"

namespace Telvo::Zuzi::QEL::MetaCore {

engine::Component* PlayerBinderFactory::AddOtherPlayerBinder(engine::SceneObject* Avatar,
                                                             EnumPlatformType Type) {
    if (!Avatar) return nullptr;
    if (Type == EnumPlatformType::VR && EnableVR) return Avatar->AddComponent<OtherPlayerBinder_VR>();
    return Avatar->AddComponent<OtherPlayerBinder_MobilePhone>();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
