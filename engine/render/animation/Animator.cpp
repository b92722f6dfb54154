#include "engine/render/animation/Animator.h"

#include <algorithm>
#include <cmath>

#include "engine/assets/AssetKinds.h"
#include "engine/base/Log.h"
#include "engine/render/Material.h"
#include "engine/render/Texture.h"
#include "engine/render/model/Model.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

namespace engine {

/// The enabled ones, in no particular order.
struct Animations {
    static std::vector<Animator*>& All() {
        static auto& all = *new std::vector<Animator*>;
        return all;
    }
    static void Step(float seconds) {
        // A clip's call may enable and disable animators.
        for (size_t i = 0; i < All().size(); ++i) All()[i]->Advance(seconds * All()[i]->speed);
        for (Animator* animator : All()) animator->Pose();
    }
};

int32_t Animator::Hash(std::string_view name) {
    uint32_t hash = 2166136261u;
    for (const char c : name) hash = (hash ^ static_cast<uint8_t>(c)) * 16777619u;
    return static_cast<int32_t>(hash);
}

void Animator::OnEnabled() {
    Animations::All().push_back(this);
    if (m_current.state < 0 && !states.empty()) Play(states.front().name);
}

void Animator::OnDisabled() { std::erase(Animations::All(), this); }

void Animator::Enter(std::string_view state, float seconds, float progress) {
    const auto found =
        std::find_if(states.begin(), states.end(), [&](const auto& s) { return s.name == state; });
    if (found == states.end()) {
        LogWarning("The animator of \"{0}\" has no state {1}", Owner().Name(), state);
        return;
    }
    m_former = m_current;
    m_blendSeconds = m_former.state < 0 ? 0 : seconds;
    m_blend = 0;
    m_current.state = static_cast<int>(found - states.begin());
    m_current.time = found->clip ? progress * found->clip->length : 0;
}

Animator::Info Animator::Current() const {
    if (m_current.state < 0) return {};
    const AnimatorState& state = states[m_current.state];
    const float length = state.clip ? state.clip->length : 0;
    return {state.name, Hash(state.name), state.speed > 0 ? length / state.speed : length,
            length > 0 ? m_current.time / length : 1};
}

std::string Animator::ClipName() const {
    const AnimationClip* clip = m_current.state < 0 ? nullptr : states[m_current.state].clip.Get();
    return clip ? clip->name : "";
}

float Animator::Parameter(const std::string& name) const {
    const auto found = m_parameters.find(name);
    return found == m_parameters.end() ? 0 : found->second;
}

// --- One frame

void Animator::Advance(float seconds) {
    if (m_current.state < 0) return;
    if (m_blendSeconds > 0) {
        AdvanceState(m_former, seconds, false);
        m_blend += seconds / m_blendSeconds;
        if (m_blend >= 1) m_blendSeconds = 0;
    }
    AdvanceState(m_current, seconds, true);
}

namespace {

/// Whether the moment lies within the time that just passed, in any round of a looping clip.
bool Passes(const AnimationClip& clip, float moment, float before, float after) {
    if (!clip.loops) return before <= moment && moment < after;
    return std::ceil((after - moment) / clip.length) > std::ceil((before - moment) / clip.length);
}

}  // namespace

void Animator::CallBeside(const AnimationClip::Call& call) {
    for (Component* component : Owner().Components()) {
        if (!component->Type().HasOperation(call.operation)) continue;
        Guarded("Animation call", [&] { ComponentType::Call(*component, call.operation, call.text); });
        return;
    }
}

void Animator::AdvanceState(Playing& playing, float seconds, bool current) {
    const AnimatorState& state = states[playing.state];
    const Asset<AnimationClip> clip = state.clip;
    if (!clip || clip->length <= 0) return;
    const float before = playing.time;
    playing.time += seconds * state.speed;
    if (!current) return;
    for (const AnimationClip::Call& call : clip->calls) {
        if (!Passes(*clip, call.time, before, playing.time)) continue;
        CallBeside(call);
        // The callee may have changed what plays.
        if (m_current.state < 0 || states[m_current.state].clip != clip) return;
    }
    const bool ended = !clip->loops && playing.time >= clip->length;
    if (ended && !state.next.empty()) CrossFade(state.next, 0.15f);
}

const Animator::Targets& Animator::TargetsOf(int state) {
    m_targets.resize(states.size());
    Targets& targets = m_targets[state];
    const std::vector<AnimationClip::Track>& tracks = states[state].clip->tracks;
    if (targets.size() == tracks.size()) return targets;
    std::unordered_map<std::string_view, engine::Transform*> byName;
    Owner().Walk(true, [&](SceneObject& object) { byName.emplace(object.Name(), &object.Transform()); });
    targets.clear();
    for (const AnimationClip::Track& track : tracks) {
        const auto found = byName.find(track.node);
        targets.emplace_back(found == byName.end() ? nullptr : found->second);
    }
    return targets;
}

namespace {

struct NodePose {
    Vector3 position;
    Quaternion turn;
    Vector3 scale;
};

template <typename T>
void Sample(const std::vector<T>& values, AnimationClip::Key key, T& result) {
    if (values.empty()) return;
    const T& from = values[key.index];
    result = key.part > 0 ? Lerp(from, values[key.index + 1], key.part) : from;
}

void Sample(const AnimationClip::Track& track, const std::vector<AnimationClip::Key>& keys, NodePose& pose) {
    const AnimationClip::Key key = keys[track.timeline];
    Sample(track.positions, key, pose.position);
    Sample(track.turns, key, pose.turn);
    Sample(track.scales, key, pose.scale);
}

float WithinClip(const AnimationClip& clip, float time) {
    if (!clip.loops || clip.length <= 0) return std::min(time, clip.length);
    return time - std::floor(time / clip.length) * clip.length;
}

}  // namespace

void Animator::Pose() {
    const AnimationClip* clip = m_current.state < 0 ? nullptr : states[m_current.state].clip.Get();
    if (!clip) return;
    clip->Find(WithinClip(*clip, m_current.time), m_current.keys);
    const AnimationClip* former = m_blendSeconds > 0 ? states[m_former.state].clip.Get() : nullptr;
    // Clips of one figure move the same bones in the same order; where they don't, the new one has its way.
    if (former && former->tracks.size() != clip->tracks.size()) former = nullptr;
    if (former) former->Find(WithinClip(*former, m_former.time), m_former.keys);

    const float part = m_blend * m_blend * (3 - 2 * m_blend);
    const Targets& targets = TargetsOf(m_current.state);
    for (size_t i = 0; i < targets.size(); ++i) {
        engine::Transform* target = targets[i].Get();
        if (!target) continue;
        const NodePose rest{target->LocalPosition(), target->LocalRotation(), target->LocalScale()};
        NodePose pose = rest;
        Sample(clip->tracks[i], m_current.keys, pose);
        if (former) {
            NodePose from = rest;
            Sample(former->tracks[i], m_former.keys, from);
            pose = {Lerp(from.position, pose.position, part), Lerp(from.turn, pose.turn, part),
                    Lerp(from.scale, pose.scale, part)};
        }
        target->SetLocalPose(pose.position, pose.turn, pose.scale);
    }
}

namespace {

Asset<Texture> FindTexture(const std::string& key) {
    const std::any found = FieldReader().LoadAsset(typeid(Texture), key);
    const auto* texture = std::any_cast<Asset<Texture>>(&found);
    return texture ? *texture : nullptr;
}

/// A model, and what its surfaces are made of.
void RegisterKinds() {
    AssetKinds::Register<Texture>(
        "texture", [](std::string bytes, const std::string& key) { return Texture::Decode(bytes, key); },
        AssetKinds::Thread::Any);
    AssetKinds::Register<Material>("material", [](std::string bytes, const std::string&) {
        return Material::Load(bytes, &FindTexture);
    });
    AssetKinds::Register<Template>(
        "model", [](std::string bytes, const std::string& key) { return model::Load(bytes, key); });
}

}  // namespace

namespace animation {

void Start(Application& application) {
    ComponentType::Register<Animator>();
    RegisterKinds();
    application.AddStep(FrameMoment::Animation,
                        [&clock = application.clock] { Animations::Step(clock.FrameTime()); });
}

}  // namespace animation

}  // namespace engine
