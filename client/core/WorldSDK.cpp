#include "client/core/WorldSDK.h"

#include "client/framework/ServiceManager.h"
#include "client/world/PhoneService.h"
#include "client/world/WorldService.h"

namespace QELBase::Plugin {

using Telvo::APPFramework::ServiceManager;
namespace World = Telvo::Zuzi::QEL::World;

std::shared_ptr<World::WorldService> WorldSDK::Instance() {
    return std::dynamic_pointer_cast<World::WorldService>(
        ServiceManager::Get<World::Protocol::IWorldService>());
}

std::shared_ptr<World::PhoneService> PhoneSDK::Instance() {
    return std::dynamic_pointer_cast<World::PhoneService>(
        ServiceManager::Get<World::Protocol::IPhoneService>());
}

}  // namespace QELBase::Plugin
