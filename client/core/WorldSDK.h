#pragma once

#include <memory>

#include "client/world/protocol/WorldEvent.h"

namespace Telvo::Zuzi::QEL::World {
class PhoneService;
class WorldService;
}  // namespace Telvo::Zuzi::QEL::World

namespace QELBase::Plugin {

/// Gives access to the class WorldService, for functions that its interface IWorldService doesn't have.
class WorldSDK {
public:
    /// Returns the world service. Null if another class implements IWorldService.
    static std::shared_ptr<Telvo::Zuzi::QEL::World::WorldService> Instance();

    /// Downloaded modules use this event among themselves. The client neither raises it nor subscribes to it.
    engine::SharedEvent<Telvo::Zuzi::QEL::World::Protocol::Defines::WorldEventType,
                        Telvo::Zuzi::QEL::World::Protocol::Defines::WorldErrorCode, const engine::Payload&>
        WorldEvent;
};

/// Gives access to the class PhoneService, for voice calls.
class PhoneSDK {
public:
    static std::shared_ptr<Telvo::Zuzi::QEL::World::PhoneService> Instance();
};

}  // namespace QELBase::Plugin
