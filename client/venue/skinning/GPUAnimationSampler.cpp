#include "client/venue/skinning/GPUAnimationSampler.h"

#include <algorithm>

namespace TelvoVR::Core::GPUAnimation {

/// Passes the current pose of the bones to the materials of all meshes, whose shader moves the vertices.
void GPUAnimationSampler::OnFrame() {
    // Calculate the bones' matrices relative to this object.
    matricesUniformBlock.resize(std::min(bindBones.size(), bindPose.size()));
    const engine::Matrix worldToLocal = Transform().WorldMatrix().Inverse();
    for (size_t i = 0; i < matricesUniformBlock.size(); ++i) {
        if (bindBones[i]) matricesUniformBlock[i] = worldToLocal * bindBones[i]->WorldMatrix() * bindPose[i];
    }

    // Pass them to all meshes.
    static const engine::PropertyName Matrices("_Materices");
    Owner().Walk(/*withInactive=*/false, [&](engine::SceneObject& part) {
        const auto renderer = part.GetComponent<engine::MeshRenderer>();
        const auto material = renderer ? renderer->OwnMaterial() : nullptr;
        if (material) material->SetMatrices(Matrices, matricesUniformBlock);
    });
}

}  // namespace TelvoVR::Core::GPUAnimation
