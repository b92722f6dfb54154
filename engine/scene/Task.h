#pragma once

#include <coroutine>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <utility>

namespace engine {

class Component;
class TaskScheduler;
struct TaskRecord;

/// Something that a task can wait for. It is asked once a frame; one step may serve several tasks.
class WaitStep {
public:
    virtual ~WaitStep() = default;
    virtual bool KeepWaiting() = 0;
};

/// Work that runs across frames, written as a coroutine:
///
///     Task Greeter::Greet(std::string name) {
///         co_await Seconds(2);              // game time
///         co_await NextFrame();
///         co_await Until([this] { return m_ready; });
///         co_await m_loader;                // a WaitStep in a std::shared_ptr, to its end
///         co_await WalkTo(m_door);          // another task, to its end; its error arrives here
///         LogInfo("Good evening, {0}", name);
///     }
///
/// A value that does nothing until it is started on a component or awaited. Take arguments by value, and make
/// no capturing lambda a coroutine: both would be gone after the first wait. Give a lambda that owns what it
/// captures a name before you write it into a `co_await` expression: g++ 12 destroys it twice otherwise.
class [[nodiscard]] Task {
public:
    struct promise_type;
    using Handle = std::coroutine_handle<promise_type>;

    Task() = default;
    Task(Task&& other) noexcept : m_handle(std::exchange(other.m_handle, nullptr)) {}
    Task& operator=(Task&& other) noexcept {
        std::swap(m_handle, other.m_handle);
        return *this;
    }
    ~Task() {
        if (m_handle) m_handle.destroy();
    }
    explicit operator bool() const { return m_handle != nullptr; }

private:
    friend struct promise_type;
    friend class TaskScheduler;
    friend struct AwaitTask;

    explicit Task(Handle handle) : m_handle(handle) {}

    Handle m_handle;
};

/// Answers for a task that was started. The task may have ended before its handle is stored, so ask
/// Running(), never whether a handle is there.
class TaskHandle {
public:
    TaskHandle() = default;
    TaskHandle(const TaskHandle& other);
    TaskHandle(TaskHandle&& other) noexcept : m_record(std::exchange(other.m_record, nullptr)) {}
    TaskHandle& operator=(TaskHandle other) noexcept {
        std::swap(m_record, other.m_record);
        return *this;
    }
    ~TaskHandle();

    bool Running() const;
    /// Releases all that the task holds and waits for. Harmless when it has ended. Called from inside the
    /// task's own step, that step runs on to its next wait.
    void Stop();

private:
    friend class TaskScheduler;
    friend struct AwaitHandle;
    explicit TaskHandle(TaskRecord* record);

    TaskRecord* m_record = nullptr;
};

// --- What a task can wait for, beside steps and other tasks

struct NextFrame {};
/// After layout and drawing, also when nothing is drawn.
struct EndOfFrame {};
/// Of game time: resumes in the first frame at or after.
struct Seconds {
    explicit Seconds(double seconds) : seconds(seconds) {}
    double seconds;
};
struct Until {
    explicit Until(std::function<bool()> condition) : condition(std::move(condition)) {}
    /// But no longer than so many seconds of game time.
    Until(std::function<bool()> condition, double limit);
    std::function<bool()> condition;
};

// --- How it works: a started task and all tasks that it awaits in line share one record, since only the
// innermost of them waits at any time.

struct TaskRecord {
    enum class Wait : uint8_t { None, Frame, FrameEnd, Time, Step, Condition };

    std::coroutine_handle<> innermost;
    Task::Handle outermost;
    Wait wait = Wait::None;
    bool inStep = false;
    bool stopped = false;
    bool listed = false;
    uint32_t holders = 0;
    double deadline = 0;
    WaitStep* step = nullptr;
    std::function<bool()>* condition = nullptr;
    TaskScheduler* scheduler = nullptr;
    Component* host = nullptr;
    TaskRecord *previous = nullptr, *next = nullptr;
};

/// Waits for a moment. The most frequent wait, so it holds nothing that needs work to make or to end.
struct Suspend {
    TaskRecord::Wait wait;
    double seconds = 0;

    bool await_ready() const { return false; }
    inline void await_suspend(Task::Handle handle);
    void await_resume() const {}
};

struct SuspendForStep {
    std::shared_ptr<WaitStep> step;

    bool await_ready() const { return false; }
    inline void await_suspend(Task::Handle handle);
    void await_resume() const {}
};

struct SuspendUntil {
    std::function<bool()> condition;

    bool await_ready() const { return false; }
    inline void await_suspend(Task::Handle handle);
    void await_resume() const {}
};

struct AwaitTask {
    Task task;

    bool await_ready() const { return !task.m_handle; }
    inline std::coroutine_handle<> await_suspend(Task::Handle caller);
    inline void await_resume() const;
};

struct Task::promise_type {
    TaskRecord* record = nullptr;
    std::coroutine_handle<> caller;
    std::exception_ptr error;

    Task get_return_object() { return Task(Handle::from_promise(*this)); }
    std::suspend_always initial_suspend() noexcept { return {}; }
    auto final_suspend() noexcept {
        struct Return {
            bool await_ready() noexcept { return false; }
            std::coroutine_handle<> await_suspend(Handle handle) noexcept {
                const auto caller = handle.promise().caller;
                return caller ? caller : std::noop_coroutine();
            }
            void await_resume() noexcept {}
        };
        return Return{};
    }
    void return_void() {}
    void unhandled_exception() { error = std::current_exception(); }

    Suspend await_transform(NextFrame) { return {TaskRecord::Wait::Frame}; }
    Suspend await_transform(EndOfFrame) { return {TaskRecord::Wait::FrameEnd}; }
    Suspend await_transform(Seconds wait) { return {TaskRecord::Wait::Time, wait.seconds}; }
    SuspendUntil await_transform(Until wait) { return {std::move(wait.condition)}; }
    /// No step counts as one frame.
    template <typename Step>
    requires std::is_base_of_v<WaitStep, Step> SuspendForStep await_transform(std::shared_ptr<Step> step) {
        return {std::move(step)};
    }
    /// To the end of a task that runs by itself; its errors were logged there.
    SuspendUntil await_transform(TaskHandle handle) {
        return {[handle] { return !handle.Running(); }};
    }
    AwaitTask await_transform(Task&& task) { return {std::move(task)}; }
};

inline void Suspend::await_suspend(Task::Handle handle) {
    TaskRecord& record = *handle.promise().record;
    record.innermost = handle;
    record.wait = wait;
    record.deadline = seconds;
}

inline void SuspendForStep::await_suspend(Task::Handle handle) {
    TaskRecord& record = *handle.promise().record;
    record.innermost = handle;
    record.wait = step ? TaskRecord::Wait::Step : TaskRecord::Wait::Frame;
    record.step = step.get();
}

inline void SuspendUntil::await_suspend(Task::Handle handle) {
    TaskRecord& record = *handle.promise().record;
    record.innermost = handle;
    record.wait = TaskRecord::Wait::Condition;
    record.condition = &condition;
}

inline std::coroutine_handle<> AwaitTask::await_suspend(Task::Handle caller) {
    Task::promise_type& inner = task.m_handle.promise();
    inner.record = caller.promise().record;
    inner.caller = caller;
    return task.m_handle;
}

inline void AwaitTask::await_resume() const {
    if (task.m_handle && task.m_handle.promise().error) std::rethrow_exception(task.m_handle.promise().error);
}

}  // namespace engine
