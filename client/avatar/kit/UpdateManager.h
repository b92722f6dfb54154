#pragma once

#include "client/avatar/kit/Singletons.h"
#include "engine/base/Event.h"
#include "engine/scene/Task.h"

namespace LOM::Ivra {

/// Calls callbacks in every frame, or after a time. Starts running by itself on first use.
class UpdateManager : public InnerClassSingleton<UpdateManager> {
public:
    using Callback = engine::Delegate<void()>;

    void AddCallBack(Callback callback) { m_update += std::move(callback); }
    /// Removes a callback. If it was added several times, removes only the last one. To stop a repeating
    /// timer, pass the result of AddTimerUpdateEvents().
    void RemoveCallBack(const Callback& callback) { m_update -= callback; }
    /// Calls all callbacks. The manager itself calls this function once a frame. If a callback adds or
    /// removes callbacks, this takes effect in the next run.
    void RunCallBack() { m_update.Raise(); }

    /// Calls `callback` once, `delay` seconds from now.
    void AddTimerEndEvents(float delay, Callback callback);
    /// Calls `callback` every `interval` seconds. Calls that were missed during a long frame aren't made up
    /// for. To stop the timer, pass the result to RemoveCallBack().
    Callback AddTimerUpdateEvents(float interval, Callback callback);

private:
    friend InnerClassSingleton;
    UpdateManager();
    engine::Task<> Run();

    engine::Event<> m_update;
};

/// Provides awaitables that pause tasks. Tasks that wait for the same time share one object.
class CoroWaitManager : public InnerClassSingleton<CoroWaitManager> {
public:
    static engine::EndOfFrame WaitForEndOfFrame() { return {}; }
    /// Returns an awaitable that pauses a task for `time` seconds.
    static const engine::Seconds& GetWaitForSeconds(float time);
    static const engine::Seconds& AddWaitTime(float time) { return GetWaitForSeconds(time); }

private:
    friend InnerClassSingleton;
    CoroWaitManager() = default;
};

}  // namespace LOM::Ivra
