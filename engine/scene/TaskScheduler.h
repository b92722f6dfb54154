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
    /// The next two functions are called once a frame. ResumeFrameEndTasks() resumes the tasks that wait for
    /// the end of the frame, Update() all others.
    void Update();
    void ResumeFrameEndTasks();
    void StopAll(Component& host);

private:
    friend class TaskHandle;
    using List = std::vector<TaskRecord*>;

    static void AddToHost(TaskRecord& record);
    static void RemoveFromHost(TaskRecord& record);
    static TaskRecord* FindUnstopped(const Component& host);
    void Resume(TaskRecord& record);
    void End(TaskRecord& record);
    static void LogTaskError(const TaskRecord& record);
    void DestroyCoroutine(TaskRecord& record);
    void Stop(TaskRecord& record);
    bool IsDue(const TaskRecord& record) const;
    static void DeleteIfUnused(TaskRecord& record);

    const Clock& m_clock;
    /// Tasks that Update() resumes, and those that ResumeFrameEndTasks() resumes, in the order in which they
    /// suspended.
    List m_waiting, m_frameEnd;
    /// The tasks that one of these functions is going through; empty at other times.
    List m_running;
};

}  // namespace engine
