#include "engine/render/animation/Animator.h"

#include <algorithm>
#include <cmath>

#include "engine/assets/AssetKinds.h"
#include "engine/base/Log.h"
#include "engine/render/RenderKinds.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

namespace engine {

/// All enabled animators, in no particular order.
struct AnimatorList {
    static std::vector<Animator*>& All() {
        static auto& all = *new std::vector<Animator*>;
        return all;
    }
    static void UpdateAll(float seconds) {
        // Iterate by index, because calls that clips make may enable or disable animators.
        for (size_t i = 0; i < All().size(); ++i) {
            Animator& animator = *All()[i];
            animator.Advance(seconds * animator.speed);
        }
        // Apply the poses after all calls, which may start other states.
        for (size_t i = 0; i < All().size(); ++i) {
            Animator& animator = *All()[i];
            animator.m_pose.Apply(animator.Owner(), animator.m_current.time, animator.m_previous.time,
                                  animator.m_blend);
        }
    }
};

int32_t Animator::Hash(std::string_view name) {
    // This is the 32-bit FNV-1a hash.
    uint32_t hash = 2166136261u;
    for (const char c : name) hash = (hash ^ static_cast<uint8_t>(c)) * 16777619u;
    return static_cast<int32_t>(hash);
}

void Animator::OnJoin() {
    AnimatorList::All().push_back(this);
    // Keep the state if there is one already: the animator may have been enabled before, or other code has
    // called Play().
    const bool hasState = m_current.state >= 0;
    if (!hasState && !states.empty()) Play(states.front().name);
}

void Animator::OnLeave() { std::erase(AnimatorList::All(), this); }

/// Starts a state at `progress` (0 to 1) of its clip, and blends into it for `seconds`. Changes nothing if
/// there is no such state.
void Animator::Enter(std::string_view state, float seconds, float progress) {
    const auto found =
        std::find_if(states.begin(), states.end(), [&](const auto& s) { return s.name == state; });
    if (found == states.end()) {
        LogWarning("The animator of \"{0}\" has no state {1}", Owner().Name(), state);
        return;
    }

    m_pose.Begin(found->clip);
    m_previous = m_current;
    m_current.state = static_cast<int>(found - states.begin());
    m_current.time = found->clip ? progress * found->clip->length : 0;
    // Without a blend, the new state has its full weight at once.
    m_blend = seconds > 0 ? 0 : 1;
    m_blendSeconds = seconds;
}

const AnimatorState* Animator::StateOf(const Playback& playback) const {
    // Before the first state, `state` is -1, which becomes a huge index here.
    const auto index = static_cast<size_t>(playback.state);
    return index < states.size() ? &states[index] : nullptr;
}

Animator::Info Animator::Current() const {
    const AnimatorState* state = StateOf(m_current);
    if (!state) return {};
    const float length = state->clip ? state->clip->length : 0;
    Info info;
    info.name = state->name;
    info.hash = Hash(state->name);
    info.length = state->speed > 0 ? length / state->speed : length;
    // `time` already advances at the state's speed, so divide it by the clip's own length. A state without a
    // clip, or with an empty one, counts as played once.
    info.progress = length > 0 ? static_cast<float>(m_current.time / length) : 1;
    return info;
}

std::string Animator::ClipName() const {
    const AnimatorState* state = StateOf(m_current);
    return state && state->clip ? state->clip->name : "";
}

float Animator::Parameter(const std::string& name) const {
    const auto found = m_parameters.find(name);
    return found == m_parameters.end() ? 0 : found->second;
}

// --- Playing, once a frame

/// Plays on by `seconds` and makes the clip's calls. AnimationPose::Apply() shows the result later.
void Animator::Advance(float seconds) {
    const bool isBlending = m_blend < 1;
    if (isBlending) {
        m_blend = std::min(m_blend + seconds / m_blendSeconds, 1.0f);
        // The previous clip plays on until the blend is complete.
        if (const AnimatorState* previous = StateOf(m_previous)) m_previous.time += seconds * previous->speed;
    }

    const AnimatorState* state = StateOf(m_current);
    const AnimationClip* clip = state ? state->clip.Get() : nullptr;
    if (!clip || clip->length <= 0) return;
    const double before = m_current.time;
    m_current.time += seconds * state->speed;

    // The time goes on counting after the end, so check that the clip ends in this frame. Copy the name of
    // the next state now, because the clip's calls may change `states`.
    const bool endsNow = !clip->loops && before <= clip->length && m_current.time >= clip->length;
    const std::string next = endsNow ? state->next : std::string();
    if (!clip->calls.empty()) {
        const bool isStillPlaying = RunDueCalls(state->clip, before);
        if (!isStillPlaying) return;
    }

    constexpr float BlendSeconds = 0.15f;
    if (!next.empty()) CrossFade(next, BlendSeconds);
}

namespace {

/// Returns true if the clip reached `moment` while its playing time went from `before` to `after`. A looping
/// clip reaches it once in each repetition, while its playing time goes on counting.
bool HasReached(const AnimationClip& clip, double moment, double before, double after) {
    if (!clip.loops) return before <= moment && moment < after;
    const auto timesReached = [&](double time) { return std::ceil((time - moment) / clip.length); };
    return timesReached(after) > timesReached(before);
}

}  // namespace

/// Makes the clip's calls (see ClipData::Call) that have become due since the playing time `before`. Returns
/// false if one of them started another state or disabled the animator. `clip` is a copy, because a call may
/// remove the state.
bool Animator::RunDueCalls(Asset<AnimationClip> clip, double before) {
    const Playback now = m_current;
    for (const ClipData::Call& call : clip->calls) {
        if (!HasReached(*clip, call.time, before, now.time)) continue;
        CallOperation(call);
        // The call may have disabled this animator or started a state. If that is the same state again, its
        // time has been set back.
        const bool isStillPlaying =
            ActiveAndEnabled() && m_current.state == now.state && m_current.time == now.time;
        if (!isStillPlaying) return false;
    }
    return true;
}

/// Makes the call on the first component of this object that has such an operation.
void Animator::CallOperation(const ClipData::Call& call) {
    for (Component* component : Owner().Components()) {
        if (!component->Type().HasOperation(call.operation)) continue;
        CatchAndLog("Call from an animation clip",
                    [&] { ComponentType::Call(*component, call.operation, call.text); });
        return;
    }
    LogWarning("An animation clip can't call \"{0}\": it has no operation named \"{1}\"", Owner().Name(),
               call.operation);
}

namespace animation {

void Start(Application& application) {
    ComponentType::Register<Animator>();
    render::RegisterAssetKinds();
    AssetKinds::Register<AnimationClip>(
        "animation", [](std::string bytes, const std::string&) { return AnimationClip::Load(bytes); });
    application.AddStep(FrameMoment::Animation,
                        [&clock = application.clock] { AnimatorList::UpdateAll(clock.FrameTime()); });
}

}  // namespace animation

}  // namespace engine
