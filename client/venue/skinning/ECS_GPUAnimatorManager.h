#pragma once

#include <array>
#include <unordered_map>
#include <vector>

#include "client/framework/Singleton.h"
#include "client/venue/skinning/GPUAnimationData.h"
#include "engine/render/Texture.h"
#include "engine/scene/SceneObject.h"

class ECS_GPUAnimator;

/// Owns the textures for animated crowds: one for each set of animations, and one whose rows contain the bone
/// scales of single figures.
class ECS_GPUAnimatorManager : public Telvo::VR::SingletonDontDestroy<ECS_GPUAnimatorManager> {
public:
    static constexpr int32_t MAX_BONE_SCALE = 256;

    /// Adds an animator. If it has no animation data, logs an error and ignores it.
    void Register(ECS_GPUAnimator& animator);
    void UnRegister(ECS_GPUAnimator& animator);
    const std::vector<engine::Ref<ECS_GPUAnimator>>& Animators() const { return animators; }

    /// Returns the texture for a set of animations. `hash` is the GPUAnimationHash() of the set's name.
    /// Returns null if the set's texels are invalid. Throws if no animator with that set has been registered.
    engine::Asset<engine::Texture> GetAnimationTexture(int32_t hash);
    /// Creates a square texture from its texels. `size`: its width and height. Returns null if the data has
    /// another size.
    static engine::Asset<engine::Texture> CreateTexture2D(int32_t size, const std::string& textureRawData);

    const engine::Asset<engine::Texture>& GetScaleTexture() const { return scaleTexture; }
    /// Writes the scales of a figure's bones to a free row of the scale texture, and returns the row's index.
    /// `colours`: a scale for each bone, where white is the original size. Returns -1 if no row is free or
    /// there are too many scales.
    int32_t WriteBoneScale(const std::vector<engine::Colour>& colours);
    /// Returns the index of a free row in the scale texture, or -1 if all are in use.
    int32_t GetFreeBoneIndex();
    void RefreshBoneScale(int32_t row, const std::vector<engine::Colour>& colours);
    void ReleaseBoneScale(int32_t row);

    void OnCreated() override { Init(); }

    BOOST_DESCRIBE_CLASS(ECS_GPUAnimatorManager, (Telvo::VR::SingletonDontDestroy<ECS_GPUAnimatorManager>),
                         (), (), ())

private:
    void Init();

    /// Whether each row of the scale texture is in use. Row 0 leaves bones unchanged and is never assigned.
    std::array<bool, MAX_BONE_SCALE> m_usedRows{};
    std::vector<engine::Ref<ECS_GPUAnimator>> animators;
    std::unordered_map<int32_t, engine::Asset<engine::Texture>> animationTextures;
    std::unordered_map<int32_t, engine::Asset<ECS_GPUAnimation_Data>> animationData;
    engine::Asset<engine::Texture> scaleTexture;
};
