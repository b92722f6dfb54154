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

    /// Runs the task to its first wait. Returns a null handle if there is no task, or if the component's
    /// object is inactive: such objects run no tasks.
    TaskHandle Start(Component& component, Task<> task);
    /// The next two functions are called once a frame. ResumeFrameEndTasks() resumes the tasks that wait for
    /// the end of the frame, Update() all others.
    void Update();
    void ResumeFrameEndTasks();
    void StopAll(Component& component);

private:
    friend class TaskHandle;
    using List = std::vector<TaskRecord*>;

    static void AddToComponent(TaskRecord& record);
    static void RemoveFromComponent(TaskRecord& record);
    static TaskRecord* FindUnstopped(const Component& component);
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
    List m_waiting, m_waitingForFrameEnd;
    /// The tasks that one of these functions is going through; empty at other times.
    List m_running;
};

}  // namespace engine
