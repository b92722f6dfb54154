#pragma once

#include <vector>

#include "engine/scene/Task.h"

namespace engine {

class Clock;

/// Runs the tasks of all components. Tasks whose wait is over resume in the order in which they suspended.
class TaskScheduler {
public:
    explicit TaskScheduler(const Clock& clock) : m_clock(clock) {}
    ~TaskScheduler();

    TaskHandle Start(Component& host, Task<> task);
    /// Once a frame each: for tasks that wait for anything but the frame's end, and for those.
    void Step();
    void StepFrameEnd();
    void StopAll(Component& host);

private:
    friend class TaskHandle;
    using List = std::vector<TaskRecord*>;

    void Resume(TaskRecord& record);
    void End(TaskRecord& record);
    void Finish(TaskRecord& record);
    void Stop(TaskRecord& record);
    bool Due(const TaskRecord& record) const;
    static void Release(TaskRecord& record);

    const Clock& m_clock;
    List m_waiting, m_frameEnd, m_running;
};

}  // namespace engine
