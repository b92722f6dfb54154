#include "engine/render/StereoView.h"

#include "engine/render/CameraListener.h"
#include "engine/scene/Lifecycle.h"

namespace engine {

void StereoView::Draw(const Camera& camera) const {
    // Only the eyes' cameras draw, and that calls only their own listeners. So call those of `camera` here.
    Lifecycle::NotifyListeners(camera.Owner(), &CameraListener::OnBeforeCulling);
    Lifecycle::NotifyListeners(camera.Owner(), &CameraListener::OnBeforeDrawing);

    // The left eye draws into the left half of the viewport, the right eye into the right half. The eyes keep
    // their own positions; CopyFrom() copies the other settings.
    constexpr float LeftHalf = 0, RightHalf = 1;
    float half = LeftHalf;
    for (const Ref<Camera>& eye : {left, right}) {
        if (eye) {
            eye->CopyFrom(camera);
            const Rectangle& whole = camera.viewport;
            eye->viewport = {whole.x + half * whole.width / 2, whole.y, whole.width / 2, whole.height};
            eye->Render();
        }
        half = RightHalf;
    }

    Lifecycle::NotifyListeners(camera.Owner(), &CameraListener::OnAfterDrawing);
}

}  // namespace engine
