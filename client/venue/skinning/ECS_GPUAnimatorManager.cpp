#include "client/venue/skinning/ECS_GPUAnimatorManager.h"

#include <algorithm>
#include <span>
#include <stdexcept>

#include "client/venue/skinning/ECS_GPUAnimator.h"
#include "engine/base/Log.h"

using engine::Texture;

namespace {

/// Size of a texel with four 16-bit floats.
constexpr size_t TexelBytes = 8;

/// Returns a texture whose texels the shaders read as numbers, without interpolation.
engine::Asset<Texture> MakeDataTexture(int32_t size, const char* name) {
    auto texture = engine::Asset<Texture>::Make(size, size, engine::TextureFormat::RgbaHalf);
    texture->name = name;
    texture->filter = engine::TextureFilter::Point;
    texture->wrap = engine::TextureWrap::Clamp;
    return texture;
}

}  // namespace

/// Creates the scale texture. Each row contains the scales of one figure's bones.
void ECS_GPUAnimatorManager::Init() {
    if (scaleTexture) return;
    scaleTexture = MakeDataTexture(MAX_BONE_SCALE, "GPUSkinningScaleTexture");

    // Row 0 is for all figures without bone scales of their own.
    const std::vector<engine::Colour> unchanged(MAX_BONE_SCALE, engine::Colour::White());
    RefreshBoneScale(0, unchanged);
}

void ECS_GPUAnimatorManager::Register(ECS_GPUAnimator& animator) {
    if (!animator.animationData) return engine::LogError("{0} has no animations", animator.Owner().Name());
    animators.emplace_back(&animator);
    animationData.emplace(animator.animationData->animationNameHash, animator.animationData);
}

void ECS_GPUAnimatorManager::UnRegister(ECS_GPUAnimator& animator) {
    std::erase(animators, engine::Ref<ECS_GPUAnimator>(&animator));
}

engine::Asset<Texture> ECS_GPUAnimatorManager::GetAnimationTexture(int32_t hash) {
    if (const auto known = animationTextures.find(hash); known != animationTextures.end())
        return known->second;
    const auto data = animationData.find(hash);
    if (data == animationData.end() || !data->second) throw std::runtime_error("no this animation in client");

    // Create the texture, then release the texels and the data: all later calls return the same texture.
    const std::string texels = std::exchange(data->second->textureAsset, {});
    const engine::Asset<Texture> texture = CreateTexture2D(data->second->textureSize, texels);
    animationTextures[hash] = texture;
    data->second = nullptr;
    return texture;
}

engine::Asset<Texture> ECS_GPUAnimatorManager::CreateTexture2D(int32_t size,
                                                               const std::string& textureRawData) {
    const size_t texels = size > 0 ? static_cast<size_t>(size) * static_cast<size_t>(size) : 0;
    if (texels == 0 || textureRawData.size() != texels * TexelBytes) {
        engine::LogError("An animation texture has {0} bytes, which doesn't match its size of {1}",
                         textureRawData.size(), size);
        return nullptr;
    }
    auto texture = MakeDataTexture(size, "GPUSkinningTextureMatrix");
    texture->SetBytes(std::as_bytes(std::span(textureRawData)));
    return texture;
}

int32_t ECS_GPUAnimatorManager::GetFreeBoneIndex() {
    // Skip row 0, which is for all figures without bone scales of their own.
    const auto free = std::find(m_usedRows.begin() + 1, m_usedRows.end(), false);
    if (free != m_usedRows.end()) return static_cast<int32_t>(free - m_usedRows.begin());
    // The text means "Can't get a free scale parameter".
    engine::LogError("【GPU Skinning Error】： 获取空闲缩放参数失败");
    return -1;
}

int32_t ECS_GPUAnimatorManager::WriteBoneScale(const std::vector<engine::Colour>& colours) {
    if (colours.size() > MAX_BONE_SCALE) {
        engine::LogError("There can be at most {0} bone scales, not {1}", MAX_BONE_SCALE, colours.size());
        return -1;
    }
    const int32_t row = GetFreeBoneIndex();
    if (row < 0) return row;
    RefreshBoneScale(row, colours);
    m_usedRows[static_cast<size_t>(row)] = true;
    return row;
}

void ECS_GPUAnimatorManager::RefreshBoneScale(int32_t row, const std::vector<engine::Colour>& colours) {
    if (row < 0 || row >= MAX_BONE_SCALE || colours.size() > MAX_BONE_SCALE) return;
    const int width = static_cast<int>(colours.size());
    scaleTexture->SetPixels(/*x=*/0, row, width, /*height=*/1, colours);
}

void ECS_GPUAnimatorManager::ReleaseBoneScale(int32_t row) {
    if (row > 0 && row < MAX_BONE_SCALE) m_usedRows[static_cast<size_t>(row)] = false;
}
