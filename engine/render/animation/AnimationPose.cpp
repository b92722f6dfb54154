#include "engine/render/animation/AnimationPose.h"

#include <unordered_map>

#include "engine/base/Log.h"

namespace engine {

void AnimationPose::Begin(Asset<AnimationClip> clip) {
    for (Channel& channel : m_channels) {
        const Component* holder = channel.holder.Get();
        if (!holder) {
            // The component is gone, and may be replaced. So continue with the value that was shown last.
            channel.from = channel.to;
            continue;
        }
        channel.from = channel.value->read(*holder);
        // Other code may have changed the value since the last clip that used it. Clips that leave the value
        // out blend back to this one.
        if (!channel.isControlled) channel.rest = channel.from;
    }

    // Blend from the previous clip, which plays on meanwhile. If another blend is still running, start from
    // the pose that it has reached instead.
    const bool previousPlaysOn = m_shown == Shown::Clip && m_present.clip;
    if (previousPlaysOn)
        std::swap(m_former, m_present);
    else
        m_former.clip = nullptr;
    if (m_shown == Shown::Clip) m_shown = Shown::Blend;

    m_present.clip = std::move(clip);
    m_present.channels.clear();
    if (!m_present.clip) return;
    for (const AnimationClip::Target& target : m_present.clip->Targets())
        m_present.channels.push_back(FindOrAddChannel(target, m_present.channels.size()));
}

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
    m_channels[index].isControlled = true;
    return static_cast<uint32_t>(index);
}

void AnimationPose::FindHolders(SceneObject& root) {
    // If several objects have the same name, the first one counts. An empty name means the root.
    std::unordered_map<std::string_view, SceneObject*> byName{{"", &root}};
    root.Walk(/*withInactive=*/true, [&](SceneObject& object) { byName.emplace(object.Name(), &object); });

    for (Channel& channel : m_channels) {
        const auto found = byName.find(channel.target.node);
        SetHolder(channel, found == byName.end() ? nullptr : found->second);
    }
    m_branchVersion = root.Transform().BranchVersion();
}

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

    channel.rest = value->read(*holder);
    // Each component class has its own AnimatedValue objects. So if `value` is the same as before, the new
    // component replaces one of the same class: then keep `from`, so that a running blend continues.
    const bool isReplacement = channel.value == value;
    channel.value = value;
    if (!isReplacement) channel.from = channel.rest;
}

void AnimationPose::Apply(SceneObject& root, double time, double formerTime, float blendProgress) {
    if (!m_present.clip) return;
    if (m_branchVersion != root.Transform().BranchVersion()) FindHolders(root);

    switch (m_shown) {
        case Shown::Nothing:
            // There is no earlier pose to blend from, so show the clip with its full weight.
            Blend(time, formerTime, /*blendProgress=*/1);
            break;
        case Shown::Blend:
            Blend(time, formerTime, blendProgress);
            break;
        case Shown::Clip:
            Sample(m_present, time, &Channel::to);
            for (const uint32_t index : m_present.channels) {
                const Channel& channel = m_channels[index];
                channel.WriteValue(channel.to);
            }
            break;
    }
}

void AnimationPose::Sample(const Source& source, double time, Vector4 Channel::*destination) {
    // Kept between calls to reuse its memory.
    static std::vector<Vector4>& values = *new std::vector<Vector4>;
    source.clip->Sample(source.clip->ToClipTime(time), values);
    for (size_t i = 0; i < values.size(); ++i) m_channels[source.channels[i]].*destination = values[i];
}

void AnimationPose::Blend(double time, double formerTime, float blendProgress) {
    // Values that the present clip leaves out go back to what they were before any clip changed them.
    for (Channel& channel : m_channels) channel.to = channel.rest;
    Sample(m_present, time, &Channel::to);
    if (m_former.clip && blendProgress < 1) Sample(m_former, formerTime, &Channel::from);

    const float weight = EaseInOut(blendProgress);
    for (Channel& channel : m_channels) {
        if (!channel.isControlled || !channel.value) continue;
        // Negate one of two opposite quaternions, so that the rotation takes the shorter way.
        const bool isOpposite = channel.value->isRotation && Dot(channel.from, channel.to) < 0;
        const float sign = isOpposite ? -1 : 1;
        channel.to = channel.from * ((1 - weight) * sign) + channel.to * weight;
        channel.WriteValue(channel.to);
    }
    if (blendProgress < 1) return;

    // The blend is complete. From now on, other code may change the values that the present clip leaves out.
    m_shown = Shown::Clip;
    m_former.clip = nullptr;
    for (Channel& channel : m_channels) channel.isControlled = false;
    for (const uint32_t index : m_present.channels) m_channels[index].isControlled = true;
}

}  // namespace engine
