#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/render/animation/AnimatedValue.h"
#include "engine/render/animation/AnimationClip.h"

namespace engine {

/// What an animator's clips make of the objects below it: the pose of one clip, or a blend into it.
///
/// Objects are found by name, and anew when something there was added or taken away. A value that the clip
/// leaves out returns to where it stood before any clip moved it, and is then free for others.
class AnimationPose {
public:
    /// The next clip. Show() blends into it from what is shown by now.
    void Begin(Asset<AnimationClip> clip);
    /// Both clips after playing for so long, in seconds; `part` is the share of the present one, from 0 to 1.
    void Show(SceneObject& root, double time, double formerTime, float part);

private:
    /// One value of one object that some clip moves.
    struct Channel {
        AnimationClip::Target name;
        /// What has it; none while there is no such thing.
        Ref<Component> holder;
        /// Outlasts the holder.
        const AnimatedValue* value = nullptr;
        /// As it stood before clips moved it, where a blend begins, and what was shown last.
        Vector4 rest, from, to;
        /// Clips move it. Otherwise it is free for others.
        bool held = false;
        /// The log knows that there is no such thing.
        bool missed = false;

        void Show(const Vector4& numbers) const {
            if (Component* target = holder.Get()) value->write(*target, numbers);
        }
    };
    struct Source {
        Asset<AnimationClip> clip;
        /// The place in `m_channels` of each of the clip's targets.
        std::vector<uint32_t> channels;
    };
    enum class Shown { Nothing, Clip, Blend };

    uint32_t ChannelOf(const AnimationClip::Target& name, size_t guess);
    void FindHolders(SceneObject& root);
    void Hold(Channel& channel, SceneObject* object);
    void Sample(const Source& source, double time, Vector4 Channel::*end);
    void Blend(double time, double formerTime, float part);

    Source m_present;
    /// Goes on while the blend lasts. Without a clip the blend begins at a pose that stands still.
    Source m_former;
    Shown m_shown = Shown::Nothing;
    std::vector<Channel> m_channels;
    /// The root's, when the holders were last looked for.
    std::optional<uint32_t> m_branch;
};

}  // namespace engine
