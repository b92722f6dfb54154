#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Describe.h"

/// What happens at the end of a clip.
enum class GPUWrapMode : int32_t { Once = 1, Loop = 2 };

struct ECS_GPUAniamtionClip_Data {
    std::string clipName;
    int32_t clipNameHash = 0;
    int32_t totalFrame = 0;
    /// Number of the clip's first frame, counted across all clips of the animation set.
    int32_t startFrame = 0;
    int32_t fps = 0;
    int32_t clipIndex = 0;
    int32_t textureIndex = 0;
    bool rootMotion = false;
    GPUWrapMode wrapMode = GPUWrapMode::Loop;
};
BOOST_DESCRIBE_STRUCT(ECS_GPUAniamtionClip_Data, (),
                      (clipName, clipNameHash, totalFrame, startFrame, fps, clipIndex, textureIndex,
                       rootMotion, wrapMode))

/// A set of precomputed animations for all figures with the same skeleton. For each frame and bone, a texture
/// has three texels with the rows of the bone's matrix, which the vertex shader reads.
///
/// A file of the kind "animationset" begins with a line of JSON, which contains the members listed in
/// BOOST_DESCRIBE_STRUCT below. The texels follow row by row, with four half floats each.
struct ECS_GPUAnimation_Data {
    std::string animationName;
    int32_t animationNameHash = 0;
    /// Width and height of the texture in texels.
    int32_t textureSize = 0;
    /// Number of bones in each frame.
    int32_t boneLength = 0;
    /// Sorted by `clipNameHash`, in ascending order.
    std::vector<ECS_GPUAniamtionClip_Data> clips;
    std::vector<std::string> transformPath;

    /// The texels. Empty once the texture has been created.
    std::string textureAsset;

    /// Reads a set of animations. Throws a JsonError or an InvalidArgumentError if the file is invalid.
    static engine::Asset<ECS_GPUAnimation_Data> Load(std::string bytes);
    std::string ToFile() const;
};
BOOST_DESCRIBE_STRUCT(ECS_GPUAnimation_Data, (),
                      (animationName, animationNameHash, textureSize, boneLength, clips, transformPath))

/// Returns the hash of a name. Clips and animation sets are found by the hashes of their names.
int32_t GPUAnimationHash(std::string_view name);
