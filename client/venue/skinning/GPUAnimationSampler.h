#pragma once

#include <vector>

#include "engine/base/JsonMapping.h"
#include "engine/render/Renderer.h"

/// Sixteen numbers, column by column.
template <>
struct engine::JsonForm<engine::Matrix> {
    static void Read(const JsonData& json, Matrix& value, const JsonReading&) {
        detail::ReadFloats(json, value.m, std::size(value.m));
    }
    static JsonData Write(const Matrix& value) { return detail::WriteFloats(value.m, std::size(value.m)); }
};

namespace TelvoVR::Core::GPUAnimation {

/// Moves the meshes below it by bones that live in the scene, without a skinned renderer: hands their
/// matrices to each material in every frame. For materials with the shader "Telvo/GPUAnimation/Sampler".
class GPUAnimationSampler : public engine::Component {
public:
    std::vector<engine::Ref<engine::Transform>> bindBones;
    /// From the mesh to each bone, as it was bound.
    std::vector<engine::Matrix> bindPose;

    void RcordBoneOrder() {}

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(GPUAnimationSampler, (engine::Component), (bindBones, bindPose), (), ())

private:
    std::vector<engine::Matrix> matricesUniformBlock;
};

}  // namespace TelvoVR::Core::GPUAnimation
