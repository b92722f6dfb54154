#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace engine {

class Clock;

enum class Ease { Linear, InOut };

/// Refers to a running Sequence of tweens, to check or stop it.
class TweenHandle {
public:
    bool Running() const;
    /// Stops the sequence without calling any action. Targets stay where they are. Does nothing if the
    /// sequence has ended.
    void Stop();

private:
    friend class Tweens;
    struct State;
    std::shared_ptr<State> m_state;
};

/// A change over time, such as a move or a turn. A Sequence runs tweens one after the other or side by side:
///
///     m_walk = Tweens::Get().Start(Sequence(this)
///         .Append(Tween::Move(transform, seconds, target))
///         .AppendParallel(Tween::Turn(transform, seconds, rotation))
///         .OnComplete([this] { Arrived(); }));
///
/// Tweens advance once a frame, after the tasks. Even a tween of 0 seconds completes only then, not when it's
/// started. A sequence ends early, without its OnComplete() action, when its owner or the transform that it
/// moves is destroyed.
class Tween {
public:
    /// Returns a tween that calls `apply` in every frame with its progress, from 0 to 1. The last call gets
    /// exactly 1.
    static Tween Animate(double seconds, std::function<void(float)> apply, Ease ease = Ease::Linear);
    static Tween Call(std::function<void()> action) {
        return Animate(0, [action = std::move(action)](float) { action(); });
    }
    static Tween Wait(double seconds) { return Animate(seconds, nullptr); }
    static Tween Move(Ref<Transform> target, double seconds, Vector3 position);
    static Tween MoveLocal(Ref<Transform> target, double seconds, Vector3 position);
    /// The next two functions turn the target the short way round.
    static Tween Turn(Ref<Transform> target, double seconds, Quaternion rotation);
    static Tween TurnLocal(Ref<Transform> target, double seconds, Quaternion rotation);

private:
    friend class Sequence;
    friend class TweenHandle;
    friend class Tweens;

    template <typename Value, typename Read, typename Write>
    static Tween AnimateTo(Ref<Transform> target, double seconds, Value to, Read read, Write write);

    /// Called when the tween starts, since the target's starting value is known only then. Returns the
    /// function to call in each frame; if that is null, the tween does nothing.
    std::function<std::function<void(float)>()> begin;
    Ref<Transform> target;
    double seconds = 0;
    Ease ease = Ease::Linear;
    /// Whether the tween runs at the same time as the one before it.
    bool isParallel = false;
};

class Sequence {
public:
    Sequence() = default;
    /// Creates a sequence that ends when `owner` is destroyed, without its OnComplete() action.
    explicit Sequence(Object* owner) : m_owner(owner), m_hasOwner(owner != nullptr) {}

    Sequence& Append(Tween tween) &;
    Sequence&& Append(Tween tween) && { return std::move(Append(std::move(tween))); }
    /// Adds a tween that runs at the same time as the one added before it.
    Sequence& AppendParallel(Tween tween) &;
    Sequence&& AppendParallel(Tween tween) && { return std::move(AppendParallel(std::move(tween))); }
    /// Calls `action` in each frame, after the tweens have changed their targets. If the next tween of the
    /// sequence begins within the frame, calls it again after that one.
    Sequence& OnStep(std::function<void()> action) &;
    Sequence&& OnStep(std::function<void()> action) && { return std::move(OnStep(std::move(action))); }
    /// Calls `action` after the last tween, but not if the sequence is stopped.
    Sequence& OnComplete(std::function<void()> action) &;
    Sequence&& OnComplete(std::function<void()> action) && {
        return std::move(OnComplete(std::move(action)));
    }
    /// Runs the sequence this many times in all; -1 repeats it for ever.
    Sequence& SetLoopCount(int times) &;
    Sequence&& SetLoopCount(int times) && { return std::move(SetLoopCount(times)); }

private:
    friend class TweenHandle;
    friend class Tweens;

    Ref<Object> m_owner;
    /// Whether the sequence was created with an owner, which may be destroyed by now.
    bool m_hasOwner = false;
    std::vector<Tween> m_tweens;
    std::function<void()> m_onStep, m_onComplete;
    /// How often the sequence runs in all; -1 repeats it for ever.
    int m_loopCount = 1;
    /// Number of seconds until the first tween starts.
    double m_delay = 0;
};

class Tweens {
public:
    explicit Tweens(const Clock& clock) : m_clock(clock) {}
    ~Tweens();

    static Tweens& Get();

    TweenHandle Start(Sequence sequence);
    /// Calls `action` after `delay` seconds, then every `period` seconds. Makes `times` calls in all, or
    /// calls for ever if that is -1.
    TweenHandle Repeat(Object* owner, double delay, double period, int times, std::function<void()> action);

    void Update();

private:
    static void Advance(TweenHandle::State& state, double seconds);

    const Clock& m_clock;
    std::vector<std::shared_ptr<TweenHandle::State>> m_running;
};

}  // namespace engine
