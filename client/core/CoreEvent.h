#pragma once

#include <cstdint>
#include <string>

#include "client/core/MessageNames.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Zuzi::QEL::MetaCore::Message {

/// Payload of the topics Type::CoreEvent and Type::InternalCoreEvent. Post it with
/// GlobalData::SendCoreEvent().
struct CoreEvent {
    /// The event's name: one of those in CoreEventType.
    std::string type;
    engine::Payload data;
};

struct AccountInfo {
    bool isLogin = false;
    std::string name;
    std::string icon;
};

/// The world and the space that the user has just entered.
struct WorldSpaceInfo {
    std::string world;
    std::string space;
    uint64_t spaceId = 0;
    std::string playerCG;
    std::string resourceName;
    std::string resourceDir;
    /// "EnterWorld" if the world has changed, "SwitchScene" if only the space has.
    std::string message;
    bool downloadFailed = false;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore::Message
