#include "engine/scene/Tween.h"

#include <optional>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace engine {

namespace {

Vector3 Blend(Vector3 from, Vector3 to, float progress) { return Lerp(from, to, progress); }
Quaternion Blend(const Quaternion& from, const Quaternion& to, float progress) {
    return Slerp(from, to, progress);
}

/// Runs an action of Tweens::Repeat(). Logs its errors, so that the next calls still come.
void RunRepeatedAction(const std::function<void()>& action) {
    try {
        action();
    } catch (const EmptyReferenceError&) {
        // An object that `action` uses has been destroyed. End the sequence, or each call would log this
        // error.
        throw;
    } catch (const std::exception& error) {
        LogException("Repeated call", error);
    }
}

}  // namespace

// --- Single tweens

Tween Tween::Animate(double seconds, std::function<void(float)> apply, Ease ease) {
    Tween tween;
    tween.seconds = seconds;
    tween.ease = ease;
    // Wait() passes no function. It gets one that does nothing.
    tween.begin = [apply = std::move(apply)] { return apply ? apply : [](float) {}; };
    return tween;
}

/// Returns a tween that changes a value of `target` to `to`. It begins with the value that `read` returns
/// when the tween starts. If the target is gone, the tween does nothing.
template <typename Value, typename Read, typename Write>
Tween Tween::AnimateTo(Ref<Transform> target, double seconds, Value to, Read read, Write write) {
    Tween tween = Wait(seconds);
    tween.target = target;
    tween.begin = [=]() -> std::function<void(float)> {
        if (!target) return nullptr;
        const Value from = (target.Get()->*read)();
        return [=](float progress) {
            if (!target) return;
            // At the end, set exactly `to`, without rounding errors.
            const Value value = progress >= 1 ? to : Blend(from, to, progress);
            (target.Get()->*write)(value);
        };
    };
    return tween;
}

Tween Tween::Move(Ref<Transform> target, double seconds, Vector3 position) {
    return AnimateTo(target, seconds, position, &Transform::Position, &Transform::SetPosition);
}
Tween Tween::MoveLocal(Ref<Transform> target, double seconds, Vector3 position) {
    return AnimateTo(target, seconds, position, &Transform::LocalPosition, &Transform::SetLocalPosition);
}
Tween Tween::Turn(Ref<Transform> target, double seconds, Quaternion rotation) {
    return AnimateTo(target, seconds, rotation, &Transform::Rotation, &Transform::SetRotation);
}
Tween Tween::TurnLocal(Ref<Transform> target, double seconds, Quaternion rotation) {
    return AnimateTo(target, seconds, rotation, &Transform::LocalRotation, &Transform::SetLocalRotation);
}

// --- Sequence

Sequence& Sequence::Append(Tween tween) & {
    m_tweens.push_back(std::move(tween));
    return *this;
}

Sequence& Sequence::AppendParallel(Tween tween) & {
    tween.isParallel = !m_tweens.empty();
    return Append(std::move(tween));
}

Sequence& Sequence::OnStep(std::function<void()> action) & {
    m_onStep = std::move(action);
    return *this;
}

Sequence& Sequence::OnComplete(std::function<void()> action) & {
    m_onComplete = std::move(action);
    return *this;
}

Sequence& Sequence::SetLoopCount(int times) & {
    m_loopCount = times;
    return *this;
}

// --- Running

/// A running sequence. Tweens that run side by side form a group; the groups run one after the other.
struct TweenHandle::State {
    Sequence sequence;
    /// The current group: the tweens from index `groupBegin` to before `groupEnd`.
    size_t groupBegin = 0, groupEnd = 0;
    /// The functions that the current group's tweens call in each frame. Empty until the group starts.
    std::vector<std::function<void(float)>> groupFunctions;
    /// Number of seconds since the group started.
    double elapsed = 0;
    /// Number of loops that have ended.
    int endedLoops = 0;
    bool running = true;

    const std::vector<Tween>& AllTweens() const { return sequence.m_tweens; }

    /// Returns whether the owner, or the target of a tween in the current group, is destroyed.
    bool IsOwnerOrTargetDestroyed() const {
        const bool isOwnerGone = sequence.m_hasOwner && !sequence.m_owner;
        if (isOwnerGone) return true;
        for (size_t i = groupBegin; i < groupEnd; ++i) {
            const Ref<Transform>& target = AllTweens()[i].target;
            const bool isTargetGone = target.WasSet() && !target;
            if (isTargetGone) return true;
        }
        return false;
    }

    /// Starts the tween at `groupBegin`, and all that run at the same time.
    void BeginGroup() {
        groupEnd = groupBegin;
        groupFunctions.clear();
        do {
            const Tween& tween = AllTweens()[groupEnd];
            ++groupEnd;
            groupFunctions.push_back(tween.begin());
        } while (groupEnd < AllTweens().size() && AllTweens()[groupEnd].isParallel);
    }

    /// Goes on to the next group without starting it. After the last group, returns to the first one and
    /// counts the loop. Returns whether a loop has ended that way.
    bool GoToNextGroup() {
        elapsed = 0;
        groupFunctions.clear();
        groupBegin = groupEnd;
        const bool hasNextGroup = groupEnd < AllTweens().size();
        if (hasNextGroup) return false;

        groupBegin = 0;
        groupEnd = 0;
        ++endedLoops;
        return true;
    }

    /// Advances the current group of tweens by `seconds`. If all tweens of the group have ended, returns how
    /// many of the seconds are left, otherwise nothing.
    std::optional<double> AdvanceGroup(double seconds) {
        elapsed += seconds;
        double longest = 0;
        // The loop ends early if one of the functions stops the sequence.
        for (size_t i = groupBegin; i < groupEnd && running; ++i) {
            const Tween& tween = AllTweens()[i];
            longest = std::max(longest, tween.seconds);
            const bool isDone = elapsed >= tween.seconds;
            float progress = isDone ? 1.0f : static_cast<float>(elapsed / tween.seconds);
            if (tween.ease == Ease::InOut) progress = EaseInOut(progress);

            // The function of a tween that ended in an earlier frame has been removed.
            std::function<void(float)>& apply = groupFunctions[i - groupBegin];
            if (apply) apply(progress);
            if (isDone) apply = nullptr;
        }
        const bool areAllDone = elapsed >= longest;
        if (!areAllDone) return std::nullopt;
        return elapsed - longest;
    }
};

bool TweenHandle::Running() const { return m_state && m_state->running; }

void TweenHandle::Stop() {
    if (m_state) m_state->running = false;
}

Tweens::~Tweens() = default;

Tweens& Tweens::Get() { return Application::Get().tweens; }

TweenHandle Tweens::Start(Sequence sequence) {
    // An empty sequence also ends in the next Update(), where it calls its OnComplete() action.
    if (sequence.m_tweens.empty()) sequence.Append(Tween::Wait(0));

    TweenHandle handle;
    handle.m_state = std::make_shared<TweenHandle::State>();
    handle.m_state->sequence = std::move(sequence);
    m_running.push_back(handle.m_state);
    return handle;
}

TweenHandle Tweens::Repeat(Object* owner, double delay, double period, int times,
                           std::function<void()> action) {
    // Each loop copies the functions of its tweens. The copies share one `action`, so that it keeps its
    // state.
    const auto sharedAction = std::make_shared<std::function<void()>>(std::move(action));
    const auto call = [sharedAction] { RunRepeatedAction(*sharedAction); };

    Sequence sequence =
        Sequence(owner).Append(Tween::Call(call)).Append(Tween::Wait(period)).SetLoopCount(times);
    sequence.m_delay = delay;
    return Start(std::move(sequence));
}

void Tweens::Update() {
    // Sequences that are started during this call advance from the next frame on.
    const size_t count = m_running.size();
    for (size_t i = 0; i < count; ++i) {
        const std::shared_ptr<TweenHandle::State> state = m_running[i];
        const bool succeeded = CatchAndLog("Tween", [&] { Advance(*state, m_clock.FrameTime()); });
        if (!succeeded) state->running = false;
    }
    std::erase_if(m_running, [](const auto& state) { return !state->running; });
}

void Tweens::Advance(TweenHandle::State& state, double seconds) {
    Sequence& sequence = state.sequence;
    if (sequence.m_delay > 0) {
        // Without this tolerance, a rounding error could make the delay a frame longer.
        constexpr double RoundingError = 1e-6;
        sequence.m_delay -= seconds;
        if (sequence.m_delay > RoundingError) return;
        // The first group gets the time by which the frame has exceeded the delay.
        seconds = -sequence.m_delay;
        sequence.m_delay = 0;
    }

    // Each pass advances one group of tweens. If the group ends within the frame, the next one gets the rest
    // of the frame's time, which is `seconds`. `secondsAtLoopStart` is what the current loop began with.
    double secondsAtLoopStart = seconds;
    while (state.running) {
        if (state.IsOwnerOrTargetDestroyed()) {
            state.running = false;
            return;
        }
        if (state.groupFunctions.empty()) state.BeginGroup();
        const std::optional<double> rest = state.AdvanceGroup(seconds);
        if (state.running && sequence.m_onStep) sequence.m_onStep();
        const bool isGroupDone = rest.has_value();
        if (!isGroupDone || !state.running) return;

        seconds = *rest;
        const bool hasLoopEnded = state.GoToNextGroup();
        if (!hasLoopEnded) continue;

        const bool wasLastLoop = state.endedLoops == sequence.m_loopCount;
        if (wasLastLoop) {
            state.running = false;
            if (sequence.m_onComplete) sequence.m_onComplete();
            return;
        }

        // If a whole loop takes no time, continue in the next frame, or this would never end.
        const bool tookNoTime = seconds == secondsAtLoopStart;
        if (seconds <= 0 || tookNoTime) return;
        secondsAtLoopStart = seconds;
    }
}

}  // namespace engine
