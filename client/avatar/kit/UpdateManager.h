#pragma once

#include "client/avatar/kit/Singletons.h"
#include "engine/base/Event.h"
#include "engine/scene/Task.h"

namespace LOM::Ivra {

/// Calls back in every frame, or after a time. Runs by itself from its first use on.
class UpdateManager : public InnerClassSingleton<UpdateManager> {
public:
    using Callback = engine::Delegate<void()>;

    void AddCallBack(Callback callback) { m_update += std::move(callback); }
    /// Removes the last equal one; also ends a repeating timer by its handle.
    void RemoveCallBack(const Callback& callback) { m_update -= callback; }
    /// Once a frame. Whatever a callback adds or removes counts from the next one on.
    void RunCallBack() { m_update.Raise(); }

    /// Once, `timingtime` seconds from now.
    void AddTimerEndEvents(float timingtime, Callback events);
    /// Again and again; periods that were missed are not caught up. The answer ends it.
    Callback AddTimerUpdateEvents(float timingtime, Callback events);

private:
    friend InnerClassSingleton;
    UpdateManager();
    engine::Task<> Run();

    engine::Event<> m_update;
};

/// Waits that several tasks share, by their length.
class CoroWaitManager : public InnerClassSingleton<CoroWaitManager> {
public:
    static engine::EndOfFrame WaitForEndOfFrame() { return {}; }
    /// Each task that awaits it waits for the whole time.
    static const engine::Seconds& GetWaitForSeconds(float time);
    static const engine::Seconds& AddWaitTime(float time) { return GetWaitForSeconds(time); }

private:
    friend InnerClassSingleton;
    CoroWaitManager() = default;
};

}  // namespace LOM::Ivra
