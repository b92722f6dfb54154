#include "engine/scene/TaskScheduler.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/scene/Clock.h"
#include "engine/scene/SceneObject.h"

namespace engine {

TaskScheduler::~TaskScheduler() {
    for (List* list : {&m_waiting, &m_frameEnd}) {
        for (TaskRecord* record : *list) {
            record->listed = false;
            if (record->outermost)
                DestroyCoroutine(*record);
            else
                DeleteIfUnused(*record);
        }
    }
}

/// Runs the task to its next wait. Inlined, since most tasks do very little in a frame.
[[gnu::always_inline]] inline void TaskScheduler::Resume(TaskRecord& record) {
    record.inStep = true;
    record.innermost.resume();
    record.inStep = false;
    if (record.stopped || record.outermost.done()) [[unlikely]]
        return End(record);
    if (record.wait == TaskRecord::Wait::Time) record.deadline += m_clock.Time();
    record.listed = true;
    (record.wait == TaskRecord::Wait::FrameEnd ? m_frameEnd : m_waiting).push_back(&record);
}

TaskHandle TaskScheduler::Start(Component& host, Task<> task) {
    if (!task) return {};
    if (!host.Owner().ActiveInHierarchy()) {
        LogError("Can't start a task on \"{0}\", because the object is inactive", host.Owner().Name());
        return {};
    }
    auto* record = new TaskRecord;
    record->scheduler = this;
    record->host = &host;
    record->next = host.m_tasks;
    if (host.m_tasks) host.m_tasks->previous = record;
    host.m_tasks = record;
    record->outermost = std::exchange(task.m_handle, nullptr);
    record->outermost.promise().record = record;
    record->innermost = record->outermost;
    const TaskHandle handle(record);
    Resume(*record);
    return handle;
}

void TaskScheduler::End(TaskRecord& record) {
    if (const std::exception_ptr error = record.outermost.done() ? record.outermost.promise().error : nullptr)
        CatchAndLog(Format("Task of {0} on \"{1}\"", record.host->Type().Name(), record.host->Owner().Name()),
                    [&] { std::rethrow_exception(error); });
    DestroyCoroutine(record);
}

/// Destroys the task's coroutine with its local variables. `record` stays while a TaskHandle or a list of the
/// scheduler refers to it.
void TaskScheduler::DestroyCoroutine(TaskRecord& record) {
    if (!record.outermost) return;
    const TaskHandle keep(&record);  // the coroutine may hold the last handle to itself
    record.stopped = true;
    if (record.previous)
        record.previous->next = record.next;
    else
        record.host->m_tasks = record.next;
    if (record.next) record.next->previous = record.previous;
    std::exchange(record.outermost, nullptr).destroy();
}

void TaskScheduler::DeleteIfUnused(TaskRecord& record) {
    if (!record.outermost && !record.listed && record.holders == 0) delete &record;
}

void TaskScheduler::Stop(TaskRecord& record) {
    record.stopped = true;
    // If the task is running right now, it goes on to its next wait, where Resume() ends it.
    if (!record.inStep) DestroyCoroutine(record);
}

void TaskScheduler::StopAll(Component& host) {
    // Search again after each task: stopping one may end or start others. A task that is running right now
    // stays in the list, marked as stopped.
    const auto running = [&] {
        TaskRecord* record = host.m_tasks;
        while (record && record->stopped) record = record->next;
        return record;
    };
    while (TaskRecord* record = running()) Stop(*record);
}

bool TaskScheduler::IsDue(const TaskRecord& record) const {
    switch (record.wait) {
        case TaskRecord::Wait::Time:
            return m_clock.Time() >= record.deadline;
        case TaskRecord::Wait::Step:
            return !record.step->KeepWaiting();
        case TaskRecord::Wait::Condition:
            return (*record.condition)();
        default:
            return true;
    }
}

void TaskScheduler::Update() {
    m_running.swap(m_waiting);
    size_t kept = 0;
    const size_t last = m_running.empty() ? 0 : m_running.size() - 1;
    for (size_t i = 0; i < m_running.size(); ++i) {
        // Records and their coroutines are scattered in memory, so prefetch the next ones.
        __builtin_prefetch(m_running[std::min(i + 12, last)]);
        __builtin_prefetch(m_running[std::min(i + 6, last)]->innermost.address());
        TaskRecord* record = m_running[i];
        if (!record->outermost) {
            record->listed = false;
            DeleteIfUnused(*record);
            continue;
        }
        bool due = record->wait == TaskRecord::Wait::Frame;
        // If a condition throws, end the task: there is no way to know when it may go on.
        if (!due && !CatchAndLog("Task condition", [&] { due = IsDue(*record); })) {
            record->listed = false;
            DestroyCoroutine(*record);
        } else if (due && record->outermost) {
            record->listed = false;
            Resume(*record);
        } else {
            m_running[kept++] = record;
        }
    }
    // Keep the order in which the tasks suspended: first the tasks that still wait, then the tasks that ran
    // just now and wait again.
    m_running.resize(kept);
    if (kept > 0) {
        m_running.insert(m_running.end(), m_waiting.begin(), m_waiting.end());
        m_waiting.swap(m_running);
    }
    m_running.clear();
}

void TaskScheduler::ResumeFrameEndTasks() {
    m_running.swap(m_frameEnd);
    for (TaskRecord* record : m_running) {
        record->listed = false;
        if (record->outermost)
            Resume(*record);
        else
            DeleteIfUnused(*record);
    }
    m_running.clear();
}

// --- TaskHandle

TaskHandle::TaskHandle(TaskRecord* record) : m_record(record) { ++record->holders; }

TaskHandle::TaskHandle(const TaskHandle& other) : m_record(other.m_record) {
    if (m_record) ++m_record->holders;
}

TaskHandle::~TaskHandle() {
    if (!m_record) return;
    --m_record->holders;
    TaskScheduler::DeleteIfUnused(*m_record);
}

bool TaskHandle::Running() const { return m_record && m_record->outermost && !m_record->stopped; }

void TaskHandle::Stop() {
    if (Running()) m_record->scheduler->Stop(*m_record);
}

}  // namespace engine
