#include "engine/render/StereoView.h"

#include "engine/render/CameraListener.h"
#include "engine/scene/Lifecycle.h"

namespace engine {

void StereoView::Draw(const Camera& camera) const {
    Lifecycle::NotifyListeners(camera.Owner(), &CameraListener::OnBeforeCulling);
    Lifecycle::NotifyListeners(camera.Owner(), &CameraListener::OnBeforeDrawing);

    // The left eye draws into the left half of the viewport, the right eye into the right half.
    float halvesToSkip = 0;
    for (const Ref<Camera>& eye : {left, right}) {
        if (eye) {
            eye->CopyFrom(camera);
            const Rectangle& whole = camera.viewport;
            eye->viewport = {whole.x + halvesToSkip * whole.width / 2, whole.y, whole.width / 2,
                             whole.height};
            eye->Render();
        }
        halvesToSkip = 1;
    }

    Lifecycle::NotifyListeners(camera.Owner(), &CameraListener::OnAfterDrawing);
}

}  // namespace engine
