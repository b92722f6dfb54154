#pragma once

#include "engine/base/Vector.h"
#include "engine/scene/MessageBus.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR::Vask {

/// Messages about the assistant, the character who answers the user's questions. Scene scripts can subscribe
/// to them.
struct AssistantMessages {
    /// Posted once a second while the assistant is in the space, with her current scene object. She gets a
    /// new object each time she changes her clothes.
    static constexpr engine::Topic<engine::Ref<engine::SceneObject>> AssistantIsHere{"AssistantIsHere"};
    /// Posted when the assistant turns to a position in the world and points at it.
    static constexpr engine::Topic<engine::Vector3> AssistantPointsAt{"AssistantPointsAt"};
};

}  // namespace Telvo::VR::Vask
