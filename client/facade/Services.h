#pragma once

#include <memory>

#include "client/core/WorldSDK.h"
#include "client/facade/Records.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/world/FriendService.h"
#include "client/world/MessageService.h"
#include "client/world/PhoneService.h"
#include "client/world/WorldService.h"

namespace QELBase::Compatibility {

/// Gives scripts access to the implementation of a service, which has more functions than the interface.
template <typename Service, typename Interface>
class ServiceAccess {
public:
    /// Returns the client's service, or null if another class than `Service` implements it.
    static std::shared_ptr<Service> Instance() {
        if (!s_service)
            s_service =
                std::dynamic_pointer_cast<Service>(Telvo::APPFramework::ServiceManager::Get<Interface>());
        return s_service;
    }

private:
    inline static std::shared_ptr<Service> s_service;
};

namespace World = Telvo::Zuzi::QEL::World;

struct FriendSDK : ServiceAccess<World::FriendService, World::Protocol::IFriendService> {};
struct MessageSDK : ServiceAccess<World::MessageService, World::Protocol::IMessageService> {};
struct PhoneSDK : ServiceAccess<World::PhoneService, World::Protocol::IPhoneService> {};
struct WorldSDK : ServiceAccess<World::WorldService, World::Protocol::IWorldService> {
    /// For scripts only: the client neither raises this event nor subscribes to it.
    decltype(QELBase::Plugin::WorldSDK::WorldEvent) WorldEvent;
};

}  // namespace QELBase::Compatibility

namespace Telvo::VR::Vask::Utils {

/// Writes to the client's log. Scripts can't turn the log on or off, so SetLogEnabled() does nothing.
class LoggerUtils {
    using Core = APPFramework::Utility::LoggerUtils;

public:
    using Colour = Core::Colour;

    static void SetLogEnabled(bool /*isEnable*/) {}
    static void SetFilterLogType(engine::Severity type) { Core::SetFilterLogType(type); }
    static void Log(std::string_view msg, std::string_view tag = "", Colour color = Core::white) {
        Core::Log(msg, tag, color);
    }
    static void LogWarning(std::string_view msg, std::string_view tag = "", Colour color = Core::white) {
        Core::LogWarning(msg, tag, color);
    }
    static void LogError(std::string_view msg, std::string_view tag = "", Colour color = Core::white) {
        Core::LogError(msg, tag, color);
    }
};

}  // namespace Telvo::VR::Vask::Utils
