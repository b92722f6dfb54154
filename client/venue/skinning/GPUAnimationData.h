#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Describe.h"

/// How a clip ends.
enum class GPUWrapMode : int32_t { Once = 1, Loop = 2 };

struct ECS_GPUAniamtionClip_Data {
    std::string clipName;
    int32_t clipNameHash = 0;
    int32_t totalFrame = 0;
    /// Frames are numbered through all clips of the set.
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

/// All that figures with one kind of skeleton can do, worked out ahead: for each frame and bone three texels
/// with the rows of its matrix, which the vertex shader reads.
///
/// A file of the kind "animationset" begins with a line of JSON, these members by name. The texels follow:
/// row by row, four half floats each.
struct ECS_GPUAnimation_Data {
    std::string animationName;
    int32_t animationNameHash = 0;
    /// Texels a side of the square texture.
    int32_t textureSize = 0;
    /// Bones in each frame.
    int32_t boneLength = 0;
    /// In rising order of their hashes.
    std::vector<ECS_GPUAniamtionClip_Data> clips;
    std::vector<std::string> transformPath;

    /// Given away when the texture is made.
    std::string textureAsset;

    /// Throws a JsonError or an InvalidArgumentError.
    static engine::Asset<ECS_GPUAnimation_Data> Load(std::string bytes);
    std::string ToFile() const;
};
BOOST_DESCRIBE_STRUCT(ECS_GPUAnimation_Data, (),
                      (animationName, animationNameHash, textureSize, boneLength, clips, transformPath))

/// By which clips and sets are found.
int32_t GPUAnimationHash(std::string_view name);
