#pragma once

#include <functional>

#include "engine/base/WorkPool.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR {

/// The way between worker threads and the main one.
///
/// The queue itself is the engine's, so that queueing from a worker never touches the scene: it works before
/// this component exists and is dropped quietly after the application has quit.
class Loom : public engine::Component {
public:
    /// Worker actions that run at the same time.
    static constexpr int maxThreads = engine::WorkPool::Threads;

    /// Makes the component on first use; none when the application isn't playing. Main thread only.
    static engine::Maybe<Loom> Current();
    static void Initialize();

    /// Runs `action` in the next frame, or in the first one at least `time` seconds of frame time later. Any
    /// thread.
    static void QueueOnMainThread(std::function<void()> action, float time = 0);
    /// Runs `a` on one of the engine's threads for short work, after those that came earlier. An error ends
    /// only that action and is logged. Any thread.
    static void RunAsync(std::function<void()> a) { engine::WorkPool::Shared().Run(std::move(a)); }

    void OnCreated() override { _current = this; }

private:
    static engine::Ref<Loom> _current;
};

}  // namespace Telvo::VR
