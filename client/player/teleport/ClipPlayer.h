#pragma once

#include <vector>

#include "engine/render/animation/AnimationPose.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::APPFramework::InputSDK {

/// Plays one of its clips on its own object and those below it, for as long as it is told to.
class ClipPlayer : public engine::Component {
public:
    std::vector<engine::Asset<engine::AnimationClip>> clips;

    /// By the clip's name. One that isn't there leaves it without a clip.
    void SetClip(const std::string& name);
    const engine::Asset<engine::AnimationClip>& Clip() const { return m_clip; }
    /// From the beginning, unless it plays already.
    void Play();
    /// The pose stays as it is.
    void Stop() { m_playing = false; }
    bool IsPlaying() const { return m_playing; }

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(ClipPlayer, (engine::Component), (clips), (), ())

private:
    engine::Asset<engine::AnimationClip> m_clip;
    engine::AnimationPose m_pose;
    bool m_playing = false;
    double m_since = 0;
};

}  // namespace Telvo::APPFramework::InputSDK
