#pragma once

#include <cstdint>
#include <string>

#include "client/core/MessageNames.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Zuzi::QEL::MetaCore::Message {

/// What travels on the topics Type::CoreEvent and Type::InternalCoreEvent; see GlobalData::SendCoreEvent.
struct CoreEvent {
    /// One of CoreEventType.
    std::string type;
    engine::Payload data;
};

struct AccountInfo {
    bool isLogin = false;
    std::string name;
    std::string icon;
};

/// The world and space just entered.
struct WorldSpaceInfo {
    std::string world;
    std::string space;
    uint64_t spaceId = 0;
    std::string playerCG;
    std::string resourceName;
    std::string resourceDir;
    /// "EnterWorld" for a new world, "SwitchScene" for another space of the same one.
    std::string message;
    bool downloadFailed = false;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore::Message
