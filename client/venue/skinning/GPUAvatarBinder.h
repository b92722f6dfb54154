#pragma once

#include <string>
#include <vector>

#include "client/venue/skinning/ECS_GPUAvatar.h"
#include "engine/scene/Scenes.h"

inline namespace OwnSymbols {

/// Builds a figure of the crowd from the templates of its parts when this component starts.
class GPUAvatarBinder : public engine::Component {
public:
    engine::Ref<ECS_GPUAnimator> animator;
    engine::Ref<ECS_GPUAvatar> avatar;
    /// Templates of the parts. Each needs an ECS_GPUSkinMesh on its root object.
    std::vector<engine::Asset<engine::Template>> lists;
    /// Clip to play at the start. If it's empty, the animator's current clip goes on.
    std::string anim;

    /// Sets the clip to play at the start. Has no effect once the component has started.
    void PlayAnim(const std::string& clip) { anim = clip; }

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(GPUAvatarBinder, (engine::Component), (animator, avatar, lists, anim), (), ())
};

/// Builds a figure that sits from the start.
class TestAvatar : public GPUAvatarBinder {
public:
    TestAvatar() { anim = "sit_down_2"; }

    BOOST_DESCRIBE_CLASS(TestAvatar, (GPUAvatarBinder), (), (), ())
};

}  // namespace OwnSymbols
