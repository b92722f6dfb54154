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
                Finish(*record);
            else
                Release(*record);
        }
    }
}

/// In line where it is called: most of a frame's tasks do little more than to wait for the next one.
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
        LogError("\"{0}\" is inactive and can't run a task", host.Owner().Name());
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
        Guarded("Task", [&] { std::rethrow_exception(error); });
    Finish(record);
}

/// Destroys the coroutine with all that it holds; the record stays for its handles and its place in a list.
void TaskScheduler::Finish(TaskRecord& record) {
    if (!record.outermost) return;
    const TaskHandle keep(&record);  // the coroutine may hold the last one of its own
    record.stopped = true;
    if (record.previous)
        record.previous->next = record.next;
    else
        record.host->m_tasks = record.next;
    if (record.next) record.next->previous = record.previous;
    std::exchange(record.outermost, nullptr).destroy();
}

void TaskScheduler::Release(TaskRecord& record) {
    if (!record.outermost && !record.listed && record.holders == 0) delete &record;
}

void TaskScheduler::Stop(TaskRecord& record) {
    record.stopped = true;
    // Inside its own step it runs on to its next wait, where Resume() ends it.
    if (!record.inStep) Finish(record);
}

void TaskScheduler::StopAll(Component& host) {
    // Ending one may end or start others, and one in its own step stays in the list.
    const auto running = [&] {
        TaskRecord* record = host.m_tasks;
        while (record && record->stopped) record = record->next;
        return record;
    };
    while (TaskRecord* record = running()) Stop(*record);
}

bool TaskScheduler::Due(const TaskRecord& record) const {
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

void TaskScheduler::Step() {
    m_running.swap(m_waiting);
    size_t kept = 0;
    const size_t last = m_running.empty() ? 0 : m_running.size() - 1;
    for (size_t i = 0; i < m_running.size(); ++i) {
        // Records and their coroutines lie all over the memory: ask for those that come soon.
        __builtin_prefetch(m_running[std::min(i + 12, last)]);
        __builtin_prefetch(m_running[std::min(i + 6, last)]->innermost.address());
        TaskRecord* record = m_running[i];
        if (!record->outermost) {
            record->listed = false;
            Release(*record);
            continue;
        }
        bool due = record->wait == TaskRecord::Wait::Frame;
        // A condition that fails ends its task: nobody could say when it may go on.
        if (!due && !Guarded("Task condition", [&] { due = Due(*record); })) {
            record->listed = false;
            Finish(*record);
        } else if (due && record->outermost) {
            record->listed = false;
            Resume(*record);
        } else {
            m_running[kept++] = record;
        }
    }
    // Those that still wait suspended earlier than those that have just suspended again.
    m_running.resize(kept);
    if (kept > 0) {
        m_running.insert(m_running.end(), m_waiting.begin(), m_waiting.end());
        m_waiting.swap(m_running);
    }
    m_running.clear();
}

void TaskScheduler::StepFrameEnd() {
    m_running.swap(m_frameEnd);
    for (TaskRecord* record : m_running) {
        record->listed = false;
        if (record->outermost)
            Resume(*record);
        else
            Release(*record);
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
    TaskScheduler::Release(*m_record);
}

bool TaskHandle::Running() const { return m_record && m_record->outermost && !m_record->stopped; }

void TaskHandle::Stop() {
    if (Running()) m_record->scheduler->Stop(*m_record);
}

}  // namespace engine
