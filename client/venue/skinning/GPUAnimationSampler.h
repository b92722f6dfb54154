#pragma once

#include <vector>

#include "engine/render/Renderer.h"

namespace TelvoVR::Core::GPUAnimation {

/// Moves the meshes below it by bones that live in the scene, without a skinned renderer: hands their
/// matrices to each material in every frame.
class GPUAnimationSampler : public engine::Component {
public:
    std::vector<engine::Ref<engine::Transform>> bindBones;
    /// From the mesh to each bone, as it was bound.
    std::vector<engine::Matrix> bindPose;

    void RcordBoneOrder() {}

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(GPUAnimationSampler, (engine::Component), (bindBones), (), ())

private:
    std::vector<engine::Matrix> matricesUniformBlock;
    std::vector<engine::Asset<engine::Material>> materialParts;
};

}  // namespace TelvoVR::Core::GPUAnimation
