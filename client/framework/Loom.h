#pragma once

#include <functional>

#include "engine/base/WorkPool.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR {

/// Runs functions on the main thread or on worker threads.
///
/// Worker threads can queue functions for the main thread even before this component exists, because the
/// queue belongs to the engine. After the application has quit, queued functions are dropped silently.
class Loom : public engine::Component {
public:
    /// Maximum number of RunAsync() functions that run at the same time.
    static constexpr int maxThreads = engine::WorkPool::Threads;

    /// Returns the component, which is created on first use. Returns null if the application isn't running.
    /// Main thread only.
    static engine::Maybe<Loom> Current();
    /// Creates the component that Current() returns. Does nothing if it exists already, or if the application
    /// isn't running.
    static void Initialize();

    /// Queues `action` for the main thread, which runs queued functions once a frame. `time` is the minimum
    /// delay in seconds of game time. Can be called from any thread.
    static void QueueOnMainThread(std::function<void()> action, float time = 0);
    /// Queues `action` for the engine's worker threads, which are only for short work. They start functions
    /// in the order of the calls. If a function throws, the error is logged. Can be called from any thread.
    static void RunAsync(std::function<void()> action) { engine::WorkPool::Shared().Run(std::move(action)); }

    void OnCreated() override { _current = this; }

private:
    static engine::Ref<Loom> _current;
};

}  // namespace Telvo::VR
