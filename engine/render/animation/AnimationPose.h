#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/render/animation/AnimatedValue.h"
#include "engine/render/animation/AnimationClip.h"

namespace engine {

/// The pose that an animator gives to its own object and those below it: the pose of one clip, or a blend
/// from the previous pose into that clip.
///
/// Objects are found by name, and looked up again after an object was added or removed below the animator. A
/// value that the new clip leaves out blends back to what it was before any clip changed it. After that
/// blend, other code may change it.
class AnimationPose {
public:
    /// Starts the next clip. Apply() blends into it from the current pose.
    void Begin(Asset<AnimationClip> clip);
    /// Applies the pose to `root` and the objects below it. `time`, `previousTime`: for how many seconds the
    /// current and the previous clip have played. `blendProgress`: how far the blend into the current clip
    /// has got, from 0 to 1.
    void Apply(SceneObject& root, double time, double previousTime, float blendProgress);

private:
    /// One value of one object that the clips change.
    struct Channel {
        AnimationClip::Target target;
        /// The component that has the value; null while there is no such object or component.
        Ref<Component> holder;
        /// How to read and write the value. Stays set after `holder` was destroyed.
        const AnimatedValue* value = nullptr;
        /// `original`: the value before any clip changed it. `from`: the value from which the pose blends to
        /// the new clip; it still changes if the previous clip plays on. `to`: the value that was shown last.
        Vector4 original, from, to;
        /// True while clips control the value; false while other code may change it.
        bool isAnimated = false;
        /// True once a warning was logged that the object has no such value.
        bool hasWarned = false;

        void WriteValue(const Vector4& numbers) const {
            if (Component* component = holder.Get()) value->write(*component, numbers);
        }
    };
    struct Source {
        Asset<AnimationClip> clip;
        /// For each of the clip's targets, its index in `m_channels`.
        std::vector<uint32_t> channels;
    };
    /// What Apply() shows: nothing until its first call, then a single clip, or a blend into one.
    enum class Shown { Nothing, Clip, Blend };

    uint32_t FindOrAddChannel(const AnimationClip::Target& target, size_t guess);
    void FindHolders(SceneObject& root);
    void SetHolder(Channel& channel, SceneObject* object);
    void Sample(const Source& source, double time, Vector4 Channel::*destination);
    void Blend(double time, double previousTime, float blendProgress);

    Source m_current;
    /// The previous clip, which plays on during the blend. If its `clip` is null, the blend starts from a
    /// fixed pose.
    Source m_previous;
    Shown m_shown = Shown::Nothing;
    std::vector<Channel> m_channels;
    /// The root's BranchVersion() when FindHolders() last ran; empty to run it again.
    std::optional<uint32_t> m_branchVersion;
};

}  // namespace engine
