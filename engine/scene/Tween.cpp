#include "engine/scene/Tween.h"

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace engine {

// --- Single tweens

Tween Tween::Animate(double seconds, std::function<void(float)> apply, Ease ease) {
    Tween tween;
    tween.seconds = seconds;
    tween.ease = ease;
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
        return [=](float part) {
            if (!target) return;
            if constexpr (std::is_same_v<Value, Quaternion>) {
                (target.Get()->*write)(part >= 1 ? to : Slerp(from, to, part));
            } else {
                (target.Get()->*write)(part >= 1 ? to : Lerp(from, to, part));
            }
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
    tween.joins = !m_tweens.empty();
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
    m_loops = times;
    return *this;
}

// --- Running

/// A running sequence. `first` and `end`: range of the tweens that run side by side now. `group`: the
/// functions of these tweens. `elapsed`: number of seconds since they started.
struct TweenHandle::State {
    Sequence sequence;
    size_t first = 0, end = 0;
    std::vector<std::function<void(float)>> group;
    double elapsed = 0;
    int loops = 0;
    bool running = true;

    const std::vector<Tween>& All() const { return sequence.m_tweens; }

    bool Abandoned() const {
        if (sequence.m_owned && !sequence.m_owner) return true;
        for (size_t i = first; i < end; ++i) {
            if (All()[i].target.WasSet() && !All()[i].target) return true;
        }
        return false;
    }

    void Begin(size_t index) {
        first = end = index;
        group.clear();
        do group.push_back(All()[end++].begin());
        while (end < All().size() && All()[end].joins);
    }

    /// Advances the current group of tweens by `seconds`. Returns the rest of `seconds` if all tweens of the
    /// group have ended, otherwise -1.
    double Advance(double seconds) {
        elapsed += seconds;
        double longest = 0;
        for (size_t i = first; i < end && running; ++i) {
            const Tween& tween = All()[i];
            longest = std::max(longest, tween.seconds);
            const bool done = elapsed >= tween.seconds;
            float part = done ? 1.0f : static_cast<float>(elapsed / tween.seconds);
            if (tween.ease == Ease::InOut) part = EaseInOut(part);
            // The function of a tween that ended in an earlier frame has been removed.
            if (group[i - first]) group[i - first](part);
            if (done) group[i - first] = nullptr;
        }
        return elapsed >= longest ? elapsed - longest : -1;
    }
};

bool TweenHandle::Running() const { return m_state && m_state->running; }

void TweenHandle::Stop() {
    if (m_state) m_state->running = false;
}

Tweens::~Tweens() = default;

Tweens& Tweens::Get() { return Application::Get().tweens; }

TweenHandle Tweens::Start(Sequence sequence) {
    TweenHandle handle;
    if (sequence.m_tweens.empty()) sequence.Append(Tween::Wait(0));
    handle.m_state = std::make_shared<TweenHandle::State>();
    handle.m_state->sequence = std::move(sequence);
    m_running.push_back(handle.m_state);
    return handle;
}

TweenHandle Tweens::Repeat(Object* owner, double delay, double period, int times,
                           std::function<void()> action) {
    auto calls = std::make_shared<std::function<void()>>(std::move(action));
    const auto call = [calls] {
        try {
            (*calls)();
        } catch (const EmptyReferenceError&) {
            // An object that `action` uses has been destroyed. End the sequence, or each call would log this
            // error.
            throw;
        } catch (const std::exception& error) {
            LogException("Repeated call", error);
        }
    };
    Sequence rest = Sequence(owner).Append(Tween::Call(call)).Append(Tween::Wait(period)).SetLoopCount(times);
    rest.m_delay = delay;
    return Start(std::move(rest));
}

void Tweens::Update() {
    const size_t count = m_running.size();
    for (size_t i = 0; i < count; ++i) {
        const std::shared_ptr<TweenHandle::State> state = m_running[i];
        if (!CatchAndLog("Tween", [&] { Advance(*state, m_clock.FrameTime()); })) state->running = false;
    }
    std::erase_if(m_running, [](const auto& state) { return !state->running; });
}

void Tweens::Advance(TweenHandle::State& state, double seconds) {
    if (state.sequence.m_delay > 0) {
        state.sequence.m_delay -= seconds;
        if (state.sequence.m_delay > 1e-6) return;
        seconds = -state.sequence.m_delay;
        state.sequence.m_delay = 0;
    }
    // If a group of tweens ends within the frame, the next group gets the rest of the frame's time. If a
    // whole loop takes no time, continue in the next frame, or this would never end.
    double roundStart = seconds;
    while (state.running) {
        if (state.Abandoned()) {
            state.running = false;
            return;
        }
        if (state.group.empty()) state.Begin(state.first);
        const double left = state.Advance(seconds);
        if (state.running && state.sequence.m_onStep) state.sequence.m_onStep();
        if (left < 0 || !state.running) return;
        state.elapsed = 0;
        state.group.clear();
        seconds = left;
        state.first = state.end;
        if (state.end < state.All().size()) continue;
        state.first = state.end = 0;
        if (++state.loops == state.sequence.m_loops) {
            state.running = false;
            if (state.sequence.m_onComplete) state.sequence.m_onComplete();
        } else if (seconds <= 0 || seconds == roundStart) {
            return;
        }
        roundStart = seconds;
    }
}

}  // namespace engine
