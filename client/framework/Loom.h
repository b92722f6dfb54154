#pragma once

#include <atomic>
#include <functional>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR {

/// The way between worker threads and the main one.
///
/// The queue itself is the engine's, so that queueing from a worker never touches the scene: it works before
/// this component exists and is dropped quietly after the application has quit.
class Loom : public engine::Component {
public:
    /// Worker actions that run at the same time.
    static constexpr int maxThreads = 8;

    /// Makes the component on first use; none when the application isn't playing. Main thread only.
    static Loom* Current();
    static void Initialize();

    /// Runs `action` in the next frame, or in the first one at least `time` seconds of frame time later. Any
    /// thread.
    static void QueueOnMainThread(std::function<void()> action, float time = 0);
    /// Runs `a` on a worker thread; waits while maxThreads of them are at work. An error ends only that
    /// action and is logged. Any thread.
    static void RunAsync(std::function<void()> a);

    void OnCreated() override { _current = this; }

private:
    static engine::Ref<Loom> _current;
    static std::atomic<int> numThreads;
};

}  // namespace Telvo::VR
