#pragma once

#include <vector>

#include "engine/base/JsonMapping.h"
#include "engine/render/Renderer.h"

/// Stores a matrix as an array of 16 numbers, column by column.
template <>
struct engine::JsonForm<engine::Matrix> {
    static void Read(const JsonData& json, Matrix& value, const JsonReadOptions&) {
        detail::ReadFloats(json, value.m, std::size(value.m));
    }
    static JsonData Write(const Matrix& value) { return detail::WriteFloats(value.m, std::size(value.m)); }
};

namespace TelvoVR::Core::GPUAnimation {

/// Skins the meshes below this object in their shader, without a skinned renderer. The bones are objects in
/// the scene. In each frame, passes the bones' matrices to the materials of the meshes, which need the shader
/// "Telvo/GPUAnimation/Sampler".
class GPUAnimationSampler : public engine::Component {
public:
    std::vector<engine::Ref<engine::Transform>> bindBones;
    /// Bind poses: for each bone, the matrix from the mesh's space to the bone's.
    std::vector<engine::Matrix> bindPose;

    void RcordBoneOrder() {}

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(GPUAnimationSampler, (engine::Component), (bindBones, bindPose), (), ())

private:
    std::vector<engine::Matrix> matricesUniformBlock;
};

}  // namespace TelvoVR::Core::GPUAnimation
