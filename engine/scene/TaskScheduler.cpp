#include "engine/scene/TaskScheduler.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/scene/Clock.h"
#include "engine/scene/SceneObject.h"

namespace engine {

TaskScheduler::~TaskScheduler() {
    for (List* list : {&m_waiting, &m_waitingForFrameEnd}) {
        for (TaskRecord* record : *list) {
            record->isInList = false;
            // A task that was stopped while it waited has left only its record.
            const bool hasEnded = !record->outermost;
            if (hasEnded)
                DeleteIfUnused(*record);
            else
                DestroyCoroutine(*record);
        }
    }
}

/// Runs the task to its next wait. Inlined, since most tasks do very little in a frame.
[[gnu::always_inline]] inline void TaskScheduler::Resume(TaskRecord& record) {
    record.isExecuting = true;
    record.innermost.resume();
    record.isExecuting = false;
    if (record.stopped || record.outermost.done()) [[unlikely]] {
        End(record);
        return;
    }

    // So far, `deadline` is only the number of seconds in `co_await Seconds()`.
    if (record.wait == TaskRecord::Wait::Time) record.deadline += m_clock.Time();

    List& list = record.wait == TaskRecord::Wait::FrameEnd ? m_waitingForFrameEnd : m_waiting;
    record.isInList = true;
    list.push_back(&record);
}

/// Adds the task to the front of its component's list of running tasks.
void TaskScheduler::AddToComponent(TaskRecord& record) {
    Component& component = *record.component;
    record.next = component.m_tasks;
    if (component.m_tasks) component.m_tasks->previous = &record;
    component.m_tasks = &record;
}

void TaskScheduler::RemoveFromComponent(TaskRecord& record) {
    if (record.previous)
        record.previous->next = record.next;
    else
        record.component->m_tasks = record.next;
    if (record.next) record.next->previous = record.previous;
}

TaskHandle TaskScheduler::Start(Component& component, Task<> task) {
    if (!task) return {};
    if (!component.Owner().ActiveInHierarchy()) {
        LogError("Can't start a task on \"{0}\", because the object is inactive", component.Owner().Name());
        return {};
    }

    auto* record = new TaskRecord;
    record->scheduler = this;
    record->component = &component;
    AddToComponent(*record);
    // From now on, the record owns the coroutine.
    record->outermost = std::exchange(task.m_handle, nullptr);
    record->outermost.promise().record = record;
    record->innermost = record->outermost;

    const TaskHandle handle(record);
    Resume(*record);
    return handle;
}

void TaskScheduler::End(TaskRecord& record) {
    // A task that was stopped while its code ran also ends here, at its next wait. It hasn't thrown anything.
    const bool ranToEnd = record.outermost.done();
    if (ranToEnd) LogTaskError(record);
    DestroyCoroutine(record);
}

/// Logs the exception that has ended the task, if there is one.
void TaskScheduler::LogTaskError(const TaskRecord& record) {
    const std::exception_ptr error = record.outermost.promise().error;
    if (!error) return;
    const std::string where =
        Format("Task of {0} on \"{1}\"", record.component->Type().Name(), record.component->Owner().Name());
    CatchAndLog(where, [&] { std::rethrow_exception(error); });
}

/// Destroys the task's coroutine with its local variables. `record` stays while a TaskHandle or a list of the
/// scheduler refers to it.
void TaskScheduler::DestroyCoroutine(TaskRecord& record) {
    if (!record.outermost) return;
    const TaskHandle keep(&record);  // the coroutine may hold the last handle to itself
    record.stopped = true;
    RemoveFromComponent(record);
    const auto coroutine = std::exchange(record.outermost, nullptr);
    coroutine.destroy();
}

void TaskScheduler::DeleteIfUnused(TaskRecord& record) {
    const bool hasEnded = !record.outermost;
    if (hasEnded && !record.isInList && record.handleCount == 0) delete &record;
}

void TaskScheduler::Stop(TaskRecord& record) {
    record.stopped = true;
    // If the task is running right now, it goes on to its next wait, where Resume() ends it.
    if (!record.isExecuting) DestroyCoroutine(record);
}

/// Returns the first of the component's tasks that isn't stopped, or null. A task that was stopped while its
/// code runs stays in the list until its next wait.
TaskRecord* TaskScheduler::FindUnstopped(const Component& component) {
    TaskRecord* record = component.m_tasks;
    while (record && record->stopped) record = record->next;
    return record;
}

void TaskScheduler::StopAll(Component& component) {
    // Search again after each task: stopping one may end or start others.
    while (TaskRecord* record = FindUnstopped(component)) Stop(*record);
}

/// Returns whether the event that the task waits for has occurred.
bool TaskScheduler::IsDue(const TaskRecord& record) const {
    switch (record.wait) {
        case TaskRecord::Wait::Time:
            return m_clock.Time() >= record.deadline;
        case TaskRecord::Wait::Step:
            return !record.step->KeepWaiting();
        case TaskRecord::Wait::Condition:
            return (*record.condition)();
        default:  // waits only for the next frame
            return true;
    }
}

void TaskScheduler::Update() {
    // Tasks that suspend during this call are added to `m_waiting`, which is empty now.
    m_running.swap(m_waiting);

    // Tasks that go on waiting move to the front of `m_running`. `kept` is their number.
    size_t kept = 0;
    const size_t last = m_running.empty() ? 0 : m_running.size() - 1;
    for (size_t i = 0; i < m_running.size(); ++i) {
        // Records and their coroutines are scattered in memory, so prefetch the next ones. A coroutine's
        // address is in its record, so that must have been loaded some tasks earlier.
        constexpr size_t TasksToRecord = 12, TasksToCoroutine = 6;
        __builtin_prefetch(m_running[std::min(i + TasksToRecord, last)]);
        __builtin_prefetch(m_running[std::min(i + TasksToCoroutine, last)]->innermost.address());

        // A task that was stopped while it waited has left only its record.
        TaskRecord* record = m_running[i];
        const bool hasEnded = !record->outermost;
        if (hasEnded) {
            record->isInList = false;
            DeleteIfUnused(*record);
            continue;
        }

        // A task that only waits for the next frame is always due. The others are asked.
        bool isDue = record->wait == TaskRecord::Wait::Frame;
        if (!isDue) {
            const bool succeeded = CatchAndLog("Task condition", [&] { isDue = IsDue(*record); });
            if (!succeeded) {
                // There is no way to know when the task may go on, so end it.
                record->isInList = false;
                DestroyCoroutine(*record);
                continue;
            }
        }

        // The condition may have stopped its own task. The next Update() then removes the record.
        const bool canResume = isDue && record->outermost;
        if (canResume) {
            record->isInList = false;
            Resume(*record);
        } else {
            m_running[kept] = record;
            ++kept;
        }
    }

    // Keep the order in which the tasks suspended: first the tasks that still wait, then the tasks that ran
    // just now and wait again. If all have run, `m_waiting` is complete already.
    m_running.resize(kept);
    if (kept > 0) {
        m_running.insert(m_running.end(), m_waiting.begin(), m_waiting.end());
        m_waiting.swap(m_running);
    }
    m_running.clear();
}

void TaskScheduler::ResumeFrameEndTasks() {
    // Tasks that wait for the end of the next frame are added to `m_waitingForFrameEnd`, which is empty now.
    m_running.swap(m_waitingForFrameEnd);
    for (TaskRecord* record : m_running) {
        record->isInList = false;
        // A task that was stopped while it waited has left only its record.
        const bool hasEnded = !record->outermost;
        if (hasEnded)
            DeleteIfUnused(*record);
        else
            Resume(*record);
    }
    m_running.clear();
}

// --- TaskHandle

TaskHandle::TaskHandle(TaskRecord* record) : m_record(record) { ++record->handleCount; }

TaskHandle::TaskHandle(const TaskHandle& other) : m_record(other.m_record) {
    if (m_record) ++m_record->handleCount;
}

TaskHandle::~TaskHandle() {
    if (!m_record) return;
    --m_record->handleCount;
    TaskScheduler::DeleteIfUnused(*m_record);
}

bool TaskHandle::Running() const { return m_record && m_record->outermost && !m_record->stopped; }

void TaskHandle::Stop() {
    if (Running()) m_record->scheduler->Stop(*m_record);
}

}  // namespace engine
