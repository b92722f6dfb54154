#include "engine/render/StereoView.h"

namespace engine {

void StereoView::Draw(const Camera& camera) const {
    float side = 0;
    for (const Ref<Camera>& eye : {left, right}) {
        if (eye) {
            eye->CopyFrom(camera);
            const Rectangle& whole = camera.viewport;
            eye->viewport = {whole.x + side * whole.width / 2, whole.y, whole.width / 2, whole.height};
            eye->Render();
        }
        side = 1;
    }
}

}  // namespace engine
