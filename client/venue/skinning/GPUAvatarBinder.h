#pragma once

#include <string>
#include <vector>

#include "client/venue/skinning/ECS_GPUAvatar.h"
#include "engine/scene/Scenes.h"

inline namespace OwnSymbols {

/// Puts a figure of the crowd together when it starts: its parts come from templates.
class GPUAvatarBinder : public engine::Component {
public:
    engine::Ref<ECS_GPUAnimator> animator;
    engine::Ref<ECS_GPUAvatar> avatar;
    /// Each has an ECS_GPUSkinMesh.
    std::vector<engine::Asset<engine::Template>> lists;
    /// The clip that it begins with; empty leaves that to others.
    std::string anim;

    /// Counts when it starts.
    void PlayAnim(const std::string& clip) { anim = clip; }

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(GPUAvatarBinder, (engine::Component), (animator, avatar, lists, anim), (), ())
};

/// One that sits down.
class TestAvatar : public GPUAvatarBinder {
public:
    TestAvatar() { anim = "sit_down_2"; }

    BOOST_DESCRIBE_CLASS(TestAvatar, (GPUAvatarBinder), (), (), ())
};

}  // namespace OwnSymbols
