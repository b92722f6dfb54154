#pragma once

#include <vector>

#include "engine/render/animation/AnimationPose.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::APPFramework::InputSDK {

/// Plays an animation clip on its object and the objects below it, until Stop() is called or the clip ends.
class ClipPlayer : public engine::Component {
public:
    std::vector<engine::Asset<engine::AnimationClip>> clips;

    /// Chooses the clip for Play() by its name, and stops the current one. If no clip has this name, Play()
    /// does nothing.
    void SetClip(const std::string& name);
    const engine::Asset<engine::AnimationClip>& Clip() const { return m_clip; }
    /// Plays the chosen clip from the beginning. Does nothing while it's already playing.
    void Play();
    /// Stops the clip. The objects keep their current pose.
    void Stop() { m_playing = false; }
    bool IsPlaying() const { return m_playing; }

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(ClipPlayer, (engine::Component), (clips), (), ())

private:
    engine::Asset<engine::AnimationClip> m_clip;
    engine::AnimationPose m_pose;
    bool m_playing = false;
    /// Time at which the clip began, in seconds.
    double m_startTime = 0;
};

}  // namespace Telvo::APPFramework::InputSDK
