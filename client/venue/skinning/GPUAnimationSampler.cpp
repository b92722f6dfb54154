#include "client/venue/skinning/GPUAnimationSampler.h"

#include <algorithm>

namespace TelvoVR::Core::GPUAnimation {

void GPUAnimationSampler::OnFrame() {
    matricesUniformBlock.resize(std::min(bindBones.size(), bindPose.size()));
    const engine::Matrix own = Transform().WorldMatrix().Inverse();
    for (size_t i = 0; i < matricesUniformBlock.size(); ++i) {
        if (bindBones[i]) matricesUniformBlock[i] = own * bindBones[i]->WorldMatrix() * bindPose[i];
    }
    static const engine::PropertyName Matrices("_Materices");
    Owner().Walk(false, [&](engine::SceneObject& part) {
        const auto renderer = part.GetComponent<engine::MeshRenderer>();
        const auto material = renderer ? renderer->OwnMaterial() : nullptr;
        if (material) material->SetMatrices(Matrices, matricesUniformBlock);
    });
}

}  // namespace TelvoVR::Core::GPUAnimation
