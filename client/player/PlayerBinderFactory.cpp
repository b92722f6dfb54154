#include "client/player/PlayerBinderFactory.h"

#include "client/core/GlobalData.h"
#include "client/player/OtherPlayerBinder.h"
#include "client/player/SelfPlayerBinder_MobilePhone.h"
#include "client/player/SelfPlayerBinder_VR.h"

namespace Telvo::Zuzi::QEL::MetaCore {

engine::Component* PlayerBinderFactory::AddSelfPlayerBinder(engine::SceneObject* Player,
                                                            EnumPlatformType Type) {
    if (!Player) return nullptr;
    if (Type == EnumPlatformType::VR && EnableVR) return Player->AddComponent<SelfPlayerBinder_VR>();
    return Player->AddComponent<SelfPlayerBinder_MobilePhone>();
}

engine::Component* PlayerBinderFactory::AddOtherPlayerBinder(engine::SceneObject* Avatar,
                                                             EnumPlatformType Type) {
    if (!Avatar) return nullptr;
    if (Type == EnumPlatformType::VR && EnableVR) return Avatar->AddComponent<OtherPlayerBinder_VR>();
    return Avatar->AddComponent<OtherPlayerBinder_MobilePhone>();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
