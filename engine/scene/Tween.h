#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace engine {

class Clock;

enum class Ease { Linear, InOut };

/// Answers for a running sequence.
class TweenHandle {
public:
    bool Running() const;
    /// Leaves everything where it is and calls nothing. Harmless when it has ended.
    void Stop();

private:
    friend class Tweens;
    struct State;
    std::shared_ptr<State> m_state;
};

/// Moves, turns and calls over time, one after the other or side by side:
///
///     m_walk = Tweens::Get().Start(Sequence(this)
///         .Append(Tween::Move(transform, seconds, target))
///         .Join(Tween::Turn(transform, seconds, rotation))
///         .OnComplete([this] { Arrived(); }));
///
/// Steps once a frame after the tasks. A sequence ends silently with its owner or when the thing that it
/// moves is gone. A step of no length reaches its target in the next step and completes.
class Tween {
public:
    /// `apply` gets the part done, from 0 to exactly 1.
    static Tween Over(double seconds, std::function<void(float)> apply, Ease ease = Ease::Linear);
    static Tween Call(std::function<void()> action) {
        return Over(0, [action = std::move(action)](float) { action(); });
    }
    static Tween Wait(double seconds) { return Over(seconds, nullptr); }
    static Tween Move(Ref<Transform> target, double seconds, Vector3 position);
    static Tween MoveLocal(Ref<Transform> target, double seconds, Vector3 position);
    /// The short way.
    static Tween Turn(Ref<Transform> target, double seconds, Quaternion rotation);
    static Tween TurnLocal(Ref<Transform> target, double seconds, Quaternion rotation);

private:
    friend class Sequence;
    friend class TweenHandle;
    friend class Tweens;

    template <typename Value, typename Read, typename Write>
    static Tween Towards(Ref<Transform> target, double seconds, Value to, Read read, Write write);

    /// Makes the step's action at its start, when the starting value is known. None skips the rest silently.
    std::function<std::function<void(float)>()> begin;
    Ref<Transform> target;
    double seconds = 0;
    Ease ease = Ease::Linear;
    bool joins = false;
};

class Sequence {
public:
    Sequence() = default;
    /// Ends silently with `owner`.
    explicit Sequence(Object* owner) : m_owner(owner), m_owned(owner != nullptr) {}

    Sequence& Append(Tween tween) &;
    Sequence&& Append(Tween tween) && { return std::move(Append(std::move(tween))); }
    /// Runs beside the tween appended before it.
    Sequence& Join(Tween tween) &;
    Sequence&& Join(Tween tween) && { return std::move(Join(std::move(tween))); }
    /// After every step, when all targets stand at their new places.
    Sequence& OnStep(std::function<void()> action) &;
    Sequence&& OnStep(std::function<void()> action) && { return std::move(OnStep(std::move(action))); }
    /// After the last tween, not when the sequence is stopped.
    Sequence& OnComplete(std::function<void()> action) &;
    Sequence&& OnComplete(std::function<void()> action) && {
        return std::move(OnComplete(std::move(action)));
    }
    /// Starts over this many times in all; -1 goes on for ever.
    Sequence& Loops(int times) &;
    Sequence&& Loops(int times) && { return std::move(Loops(times)); }

private:
    friend class TweenHandle;
    friend class Tweens;

    Ref<Object> m_owner;
    bool m_owned = false;
    std::vector<Tween> m_tweens;
    std::function<void()> m_onStep, m_onComplete;
    int m_loops = 1;
    double m_delay = 0;
};

class Tweens {
public:
    explicit Tweens(const Clock& clock) : m_clock(clock) {}
    ~Tweens();

    static Tweens& Get();

    TweenHandle Start(Sequence sequence);
    /// Calls `action` after `delay` seconds, then every `period`, `times` in all (-1 for ever).
    TweenHandle Repeat(Object* owner, double delay, double period, int times, std::function<void()> action);

    void Step();

private:
    static void Advance(TweenHandle::State& state, double seconds);

    const Clock& m_clock;
    std::vector<std::shared_ptr<TweenHandle::State>> m_running;
};

}  // namespace engine
