#pragma once

#include "engine/input/Input.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// Moves its object with a tracked device, such as the user's head or hand. The device's pose is relative to
/// the object's parent. While the device isn't tracked, the object stays where it is.
class TrackedObject : public Component {
public:
    TrackedNode node = TrackedNode::Head;

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(TrackedObject, (Component), (node), (), ())
};

}  // namespace engine
