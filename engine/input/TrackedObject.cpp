#include "engine/input/TrackedObject.h"

namespace engine {

void TrackedObject::OnFrame() {
    const auto pose = Input::Get().PoseOf(node);
    if (pose) Transform().SetLocalPose(pose->position, pose->rotation, Transform().LocalScale());
}

}  // namespace engine
