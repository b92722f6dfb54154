#include "engine/render/animation/AnimationPose.h"

#include <unordered_map>

#include "engine/base/Log.h"

namespace engine {

void AnimationPose::Begin(Asset<AnimationClip> clip) {
    // A channel is one value of one object that clips change. The blend starts from its present value.
    for (Channel& channel : m_channels) {
        const Component* holder = channel.holder.Get();
        if (!holder) {
            // The component is gone, and may be replaced. So continue with the value that was shown last.
            channel.from = channel.to;
            continue;
        }
        channel.from = channel.value->read(*holder);
        // Clips that leave the value out blend back to the original one, which other code may change while no
        // clip uses it.
        if (!channel.isAnimated) channel.original = channel.from;
    }

    // The previous clip plays on while the pose blends away from it. But if that clip is itself still being
    // blended in, the new blend starts from the pose that was reached, which stays fixed.
    const bool previousPlaysOn = m_shown == Shown::Clip && m_current.clip;
    if (previousPlaysOn)
        std::swap(m_previous, m_current);
    else
        m_previous.clip = nullptr;
    if (m_shown == Shown::Clip) m_shown = Shown::Blend;

    m_current.clip = std::move(clip);
    m_current.channels.clear();
    if (!m_current.clip) return;
    for (const AnimationClip::Target& target : m_current.clip->Targets())
        m_current.channels.push_back(FindOrAddChannel(target, /*guess=*/m_current.channels.size()));
}

/// Returns the index of the channel for a value of an object. `guess`: the index to try first.
uint32_t AnimationPose::FindOrAddChannel(const AnimationClip::Target& target, size_t guess) {
    // Clips of the same character mostly have the same targets in the same order, so try the same index
    // first.
    size_t index = guess;
    const bool isGuessRight = guess < m_channels.size() && m_channels[guess].target == target;
    if (!isGuessRight) {
        index = 0;
        while (index < m_channels.size() && m_channels[index].target != target) ++index;
    }

    const bool isNew = index == m_channels.size();
    if (isNew) {
        m_channels.emplace_back().target = target;
        // Makes Apply() look for the new channel's component.
        m_branchVersion.reset();
    }
    m_channels[index].isAnimated = true;
    return static_cast<uint32_t>(index);
}

/// Finds the components whose values the clips change. Clips give the names of their objects.
void AnimationPose::FindHolders(SceneObject& root) {
    // If several objects have the same name, the first one counts. An empty name means the root.
    std::unordered_map<std::string_view, SceneObject*> byName{{"", &root}};
    root.Walk(/*withInactive=*/true, [&](SceneObject& object) { byName.emplace(object.Name(), &object); });

    for (Channel& channel : m_channels) {
        const auto found = byName.find(channel.target.node);
        SetHolder(channel, found == byName.end() ? nullptr : found->second);
    }
    // When objects are added or removed, this version changes, and Apply() searches again.
    m_branchVersion = root.Transform().BranchVersion();
}

/// Connects a channel to the component of `object` that has its value. `object` is null if no object has the
/// channel's name.
void AnimationPose::SetHolder(Channel& channel, SceneObject* object) {
    // The component that has the animated value, and how to read and write the value.
    Component* holder = nullptr;
    const AnimatedValue* value = nullptr;
    if (object) value = AnimatedValue::Find(*object, channel.target.value, holder);

    const bool lacksValue = object && !value;
    if (lacksValue && !channel.hasWarned) {
        channel.hasWarned = true;
        LogWarning("An animation clip can't change \"{0}\": it has no value named {1}", object->Name(),
                   channel.target.value);
    }

    const bool isSameHolder = holder && channel.holder == holder;
    if (isSameHolder) return;
    channel.holder = holder;
    if (!holder) return;

    channel.original = value->read(*holder);
    // Each component class has its own AnimatedValue objects. So if `value` is the same as before, the new
    // component replaces one of the same class: then keep `from`, so that a running blend continues.
    const bool isReplacement = channel.value == value;
    channel.value = value;
    if (!isReplacement) channel.from = channel.original;
}

void AnimationPose::Apply(SceneObject& root, double time, double previousTime, float blendProgress) {
    if (!m_current.clip) return;
    // Search again after objects were added or removed.
    if (m_branchVersion != root.Transform().BranchVersion()) FindHolders(root);

    switch (m_shown) {
        case Shown::Nothing:
            // There is no earlier pose to blend from, so show the clip with its full weight.
            Blend(time, previousTime, /*blendProgress=*/1);
            break;
        case Shown::Blend:
            Blend(time, previousTime, blendProgress);
            break;
        case Shown::Clip:
            // Write only the clip's own values, since other code may change the others now.
            Sample(m_current, time, &Channel::to);
            for (const uint32_t index : m_current.channels) {
                const Channel& channel = m_channels[index];
                channel.WriteValue(channel.to);
            }
            break;
    }
}

/// Reads the values of a clip, and stores them in one member of its channels: `from` or `to`.
void AnimationPose::Sample(const Source& source, double time, Vector4 Channel::*destination) {
    // Kept between calls to reuse its memory.
    static std::vector<Vector4>& values = *new std::vector<Vector4>;
    source.clip->Sample(source.clip->ToClipTime(time), values);
    for (size_t i = 0; i < values.size(); ++i) m_channels[source.channels[i]].*destination = values[i];
}

/// Shows a blend from the previous clip or a fixed pose (`from`) into the current clip (`to`).
void AnimationPose::Blend(double time, double previousTime, float blendProgress) {
    // Values that the current clip leaves out go back to what they were before any clip changed them.
    for (Channel& channel : m_channels) channel.to = channel.original;
    Sample(m_current, time, &Channel::to);
    // If the previous clip plays on, its present pose replaces the fixed one.
    if (m_previous.clip && blendProgress < 1) Sample(m_previous, previousTime, &Channel::from);

    const float weight = EaseInOut(blendProgress);
    for (Channel& channel : m_channels) {
        if (!channel.isAnimated || !channel.value) continue;
        // Negate one of two opposite quaternions, so that the rotation takes the shorter way.
        const bool isOpposite = channel.value->isRotation && Dot(channel.from, channel.to) < 0;
        const float sign = isOpposite ? -1 : 1;
        channel.to = channel.from * ((1 - weight) * sign) + channel.to * weight;
        channel.WriteValue(channel.to);
    }
    if (blendProgress < 1) return;

    // The blend is complete. From now on, other code may change the values that the current clip leaves out.
    m_shown = Shown::Clip;
    m_previous.clip = nullptr;
    for (Channel& channel : m_channels) channel.isAnimated = false;
    for (const uint32_t index : m_current.channels) m_channels[index].isAnimated = true;
}

}  // namespace engine
