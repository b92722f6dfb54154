#pragma once

#include <memory>

#include "client/world/protocol/WorldEvent.h"

namespace Telvo::Zuzi::QEL::World {
class PhoneService;
class WorldService;
}  // namespace Telvo::Zuzi::QEL::World

namespace QELBase::Plugin {

/// The session with the world servers as the class that it is, with all it can do beyond its interface.
class WorldSDK {
public:
    /// None when somebody else provides the service.
    static std::shared_ptr<Telvo::Zuzi::QEL::World::WorldService> Instance();

    /// For session modules among themselves; the client neither raises nor hears it.
    engine::SharedEvent<Telvo::Zuzi::QEL::World::Protocol::Defines::WorldEventType,
                        Telvo::Zuzi::QEL::World::Protocol::Defines::WorldErrorCode, const engine::Payload&>
        WorldEvent;
};

/// The same for voice calls.
class PhoneSDK {
public:
    static std::shared_ptr<Telvo::Zuzi::QEL::World::PhoneService> Instance();
};

}  // namespace QELBase::Plugin
