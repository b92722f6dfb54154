#include "engine/render/animation/AnimationPose.h"

#include <unordered_map>

#include "engine/base/Log.h"

namespace engine {

void AnimationPose::Begin(Asset<AnimationClip> clip) {
    for (Channel& channel : m_channels) {
        const Component* holder = channel.holder.Get();
        channel.from = holder ? channel.value->read(*holder) : channel.to;
        if (holder && !channel.held) channel.rest = channel.from;
    }
    // Blend from the previous clip, which plays on meanwhile. If another blend is still running, start from
    // the pose that it has reached instead.
    const bool goesOn = m_shown == Shown::Clip && m_present.clip;
    if (goesOn) std::swap(m_former, m_present);
    if (!goesOn) m_former.clip = nullptr;
    if (m_shown == Shown::Clip) m_shown = Shown::Blend;
    m_present.clip = std::move(clip);
    m_present.channels.clear();
    if (!m_present.clip) return;
    for (const AnimationClip::Target& target : m_present.clip->Targets())
        m_present.channels.push_back(FindOrAddChannel(target, m_present.channels.size()));
}

uint32_t AnimationPose::FindOrAddChannel(const AnimationClip::Target& name, size_t guess) {
    // Clips of the same character mostly have the same targets in the same order, so try the same index
    // first.
    size_t found = guess;
    const auto is = [&](size_t i) { return m_channels[i].name == name; };
    if (guess >= m_channels.size() || !is(guess)) {
        for (found = 0; found < m_channels.size() && !is(found);) ++found;
    }
    if (found == m_channels.size()) {
        m_channels.emplace_back().name = name;
        m_branch.reset();
    }
    m_channels[found].held = true;
    return static_cast<uint32_t>(found);
}

void AnimationPose::FindHolders(SceneObject& root) {
    std::unordered_map<std::string_view, SceneObject*> byName{{"", &root}};
    root.Walk(true, [&](SceneObject& object) { byName.emplace(object.Name(), &object); });
    for (Channel& channel : m_channels) {
        const auto found = byName.find(channel.name.node);
        SetHolder(channel, found == byName.end() ? nullptr : found->second);
    }
    m_branch = root.Transform().BranchVersion();
}

void AnimationPose::SetHolder(Channel& channel, SceneObject* object) {
    Component* holder = nullptr;
    const AnimatedValue* value = object ? AnimatedValue::Find(*object, channel.name.value, holder) : nullptr;
    if (object && !value && !std::exchange(channel.warned, true))
        LogWarning("An animation clip can't change \"{0}\": it has no value named {1}", object->Name(),
                   channel.name.value);
    if (holder && channel.holder == holder) return;
    channel.holder = holder;
    if (!holder) return;
    channel.rest = value->read(*holder);
    // Each component class has its own AnimatedValue objects. So if `value` is the same as before, the new
    // component replaces one of the same class: then keep `from`, so that a running blend continues.
    if (std::exchange(channel.value, value) != value) channel.from = channel.rest;
}

void AnimationPose::Apply(SceneObject& root, double time, double formerTime, float part) {
    if (!m_present.clip) return;
    if (m_branch != root.Transform().BranchVersion()) FindHolders(root);
    if (m_shown == Shown::Clip) {
        Sample(m_present, time, &Channel::to);
        for (const uint32_t channel : m_present.channels)
            m_channels[channel].WriteValue(m_channels[channel].to);
    } else {
        Blend(time, formerTime, m_shown == Shown::Nothing ? 1 : part);
    }
}

void AnimationPose::Sample(const Source& source, double time, Vector4 Channel::*end) {
    static std::vector<Vector4>& values = *new std::vector<Vector4>;
    source.clip->Sample(source.clip->ToClipTime(time), values);
    for (size_t i = 0; i < values.size(); ++i) m_channels[source.channels[i]].*end = values[i];
}

void AnimationPose::Blend(double time, double formerTime, float part) {
    for (Channel& channel : m_channels) channel.to = channel.rest;
    Sample(m_present, time, &Channel::to);
    if (m_former.clip && part < 1) Sample(m_former, formerTime, &Channel::from);
    const float smooth = EaseInOut(part);
    for (Channel& channel : m_channels) {
        if (!channel.held || !channel.value) continue;
        const bool opposite = channel.value->isRotation && Dot(channel.from, channel.to) < 0;
        channel.to = channel.from * ((1 - smooth) * (opposite ? -1 : 1)) + channel.to * smooth;
        channel.WriteValue(channel.to);
    }
    if (part < 1) return;
    m_shown = Shown::Clip;
    m_former.clip = nullptr;
    for (Channel& channel : m_channels) channel.held = false;
    for (const uint32_t channel : m_present.channels) m_channels[channel].held = true;
}

}  // namespace engine
