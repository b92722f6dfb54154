#pragma once

#include <span>
#include <string>
#include <vector>

#include "client/core/objects/NetworkAvatar.h"
#include "client/venue/skinning/ECS_GPUAnimator.h"
#include "engine/render/Renderer.h"

BOOST_DEFINE_ENUM_CLASS(Gender, Female, Male)
enum class Stature : int32_t { Special = 0, Three = 3, Five = 5, Seven = 7 };
BOOST_DESCRIBE_ENUM(Stature, Special, Three, Five, Seven)

/// A spectator with precomputed animations, see ECS_GPUAnimator.
class Adam_Player_NPC : public engine::Component {
public:
    static constexpr auto SIT_ANI = "sit_down_2";

    int32_t currentCloth = 1;
    Gender gender = Gender::Female;
    Stature stature = Stature::Five;
    /// The two versions of the body. `NormalAnimation` is animated with a skeleton, `GpuSkinning` in the
    /// vertex shader.
    engine::Ref<engine::SceneObject> NormalAnimation, GpuSkinning;
    engine::Ref<ECS_GPUAnimator> GpuAnimator;

    bool IsSit() const { return isSit; }
    /// Plays an animation. If the figure doesn't have it, logs an error, and the previous animation goes on.
    /// The result of IsSit() only depends on the requested `name`.
    void PlayAnimation(const std::string& name);
    /// Finds the bones of the renderer `renderers[index]` in another skeleton. Returns, for each bone, the
    /// first transform with the same name at or below `otherRoot`. If there is none, logs an error and
    /// returns an empty Ref for that bone.
    std::vector<engine::Ref<engine::Transform>> SkinningMesh(
        size_t index, engine::Transform& otherRoot,
        std::span<const engine::Ref<engine::SkinnedMeshRenderer>> renderers);

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(Adam_Player_NPC, (engine::Component),
                         (currentCloth, gender, stature, NormalAnimation, GpuSkinning, GpuAnimator), (), ())

private:
    engine::Ref<Telvo::Zuzi::QEL::MetaCore::NetworkAvatar> m_avatar;
    std::string m_currentAnimation;
    bool isSit = false;
};
