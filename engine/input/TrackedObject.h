#pragma once

#include "engine/input/Input.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// Keeps its object where a tracked device is, relative to the object's parent. While the device isn't
/// tracked, the object stays as it is.
class TrackedObject : public Component {
public:
    TrackedNode node = TrackedNode::Head;

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(TrackedObject, (Component), (node), (), ())
};

}  // namespace engine
