#pragma once

#include "engine/base/Vector.h"
#include "engine/scene/MessageBus.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR::Vask {

/// What the session module's assistant lets everybody know on the bus.
struct AssistantMessages {
    /// Once a second, while she stands in the space. Her object changes with her clothes.
    static constexpr engine::Topic<engine::Ref<engine::SceneObject>> AssistantIsHere{"AssistantIsHere"};
    /// She turns to this place and points at it.
    static constexpr engine::Topic<engine::Vector3> AssistantPointsAt{"AssistantPointsAt"};
};

}  // namespace Telvo::VR::Vask
