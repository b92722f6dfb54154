#pragma once

#include <array>
#include <unordered_map>
#include <vector>

#include "client/framework/Singleton.h"
#include "client/venue/skinning/GPUAnimationData.h"
#include "engine/render/Texture.h"
#include "engine/scene/SceneObject.h"

class ECS_GPUAnimator;

/// Keeps one texture for each set of animations, and rows of bone sizes.
class ECS_GPUAnimatorManager : public Telvo::VR::SingletonDontDestroy<ECS_GPUAnimatorManager> {
public:
    static constexpr int32_t MAX_BONE_SCALE = 256;

    /// An animator without data stays out.
    void Register(ECS_GPUAnimator& animator);
    void UnRegister(ECS_GPUAnimator& animator);
    const std::vector<engine::Ref<ECS_GPUAnimator>>& Animators() const { return animators; }

    /// Throws for a set that no animator ever had. None when its texels are missing.
    engine::Asset<engine::Texture> GetAnimationTexture(int32_t hash);
    static engine::Asset<engine::Texture> CreateTexture2D(int32_t size, const std::string& textureRawData);

    const engine::Asset<engine::Texture>& GetScaleTexture() const { return scaleTexture; }
    /// Takes a free row for a set of sizes, one for each bone; -1 when there is none or they don't fit.
    int32_t WriteBoneScale(const std::vector<engine::Colour>& colours);
    int32_t GetFreeBoneIndex();
    void RefreshBoneScale(int32_t row, const std::vector<engine::Colour>& colours);
    void ReleaseBoneScale(int32_t row);

    void OnCreated() override { Init(); }

    BOOST_DESCRIBE_CLASS(ECS_GPUAnimatorManager, (Telvo::VR::SingletonDontDestroy<ECS_GPUAnimatorManager>),
                         (), (), ())

private:
    void Init();

    /// Row 0 leaves bones as they are and is never given away.
    std::array<bool, MAX_BONE_SCALE> BoneScalePool{};
    std::vector<engine::Ref<ECS_GPUAnimator>> animators;
    std::unordered_map<int32_t, engine::Asset<engine::Texture>> animationTextures;
    std::unordered_map<int32_t, engine::Asset<ECS_GPUAnimation_Data>> animationData;
    engine::Asset<engine::Texture> scaleTexture;
};
