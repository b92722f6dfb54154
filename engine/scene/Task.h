#pragma once

#include <coroutine>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <type_traits>
#include <utility>

namespace engine {

class Component;
class TaskScheduler;
struct TaskRecord;

/// Something that a task can wait for. KeepWaiting() is called once a frame for each task that waits. Several
/// tasks may wait for the same step.
class WaitStep {
public:
    virtual ~WaitStep() = default;
    virtual bool KeepWaiting() = 0;
    /// Returns true if the step is over for good. A task that awaits such a step continues at once.
    virtual bool IsOver() const { return false; }
};

/// A WaitStep that is made from a lambda. Store it in a variable before you await it: g++ 12 destroys a
/// lambda twice if it is created inside a `co_await` expression.
class LambdaStep : public WaitStep {};

template <typename T>
class Task;

namespace detail {

struct TaskPromise;
template <typename T>
struct PromiseOf;

}  // namespace detail

/// Work that runs across frames, written as a coroutine:
///
///     Task<> Greeter::Greet(std::string name) {
///         co_await Seconds(2);                                       // game time
///         co_await NextFrame();
///         co_await Until([this] { return m_ready; });
///         const auto picture = co_await m_loading;                   // a WaitStep in a std::shared_ptr
///         const Text text = co_await AskForText(name);               // another task; throws its error here
///         const auto count = RunInBackground([=] { return Count(text); });  // on another thread
///         LogInfo("{0}: {1}", text, co_await count);
///     }
///
/// To wait for a callback, see AwaitableCallback.h; for work on other threads, see Background.h.
///
/// A task does nothing until it is awaited or started on a component. Take arguments by value, and don't
/// write a lambda with captures as a coroutine: references and captures may be gone after the first wait.
///
/// g++ 12 destroys some objects twice if a `co_await` expression creates them. Store them in variables first:
/// - a lambda that owns what it captures
/// - a task that is created in a condition, as in `if (co_await Ask(name))`, or in the arguments of an
///   awaited call; you can also store the task's result instead
template <typename T = void>
class [[nodiscard]] Task {
public:
    using promise_type = detail::PromiseOf<T>;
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
    friend promise_type;
    friend class TaskScheduler;
    template <typename U>
    friend struct AwaitTask;

    explicit Task(Handle handle) : m_handle(handle) {}

    Handle m_handle;
};

/// Refers to a started task. Call Running() to find out whether the task is still running: it may already
/// have ended before its handle was stored.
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
    /// Ends the task and releases all that it holds and waits for. Does nothing if the task has ended. If the
    /// task itself calls this, it still runs on to its next wait.
    void Stop();

private:
    friend class TaskScheduler;
    friend struct AwaitHandle;
    explicit TaskHandle(TaskRecord* record);

    TaskRecord* m_record = nullptr;
};

// --- What a task can wait for, apart from steps and other tasks

struct NextFrame {};
/// `co_await EndOfFrame()` resumes the task after layout and drawing, even if nothing is drawn.
struct EndOfFrame {};
/// `co_await Seconds(2)` resumes the task in the first frame at or after two seconds of game time.
struct Seconds {
    explicit Seconds(double seconds) : seconds(seconds) {}
    double seconds;
};
struct Until {
    /// If the condition is a lambda that owns something, store it in a variable first; see LambdaStep.
    template <typename F>
    requires(std::is_lvalue_reference_v<F> ||
             std::is_trivially_destructible_v<F>) explicit Until(F&& condition)
        : condition(std::forward<F>(condition)) {}
    std::function<bool()> condition;
};

// --- Implementation. A started task and the tasks that it awaits, at any depth, share one record, since only
// the innermost of them can be waiting.

struct TaskRecord {
    enum class Wait : uint8_t { None, Frame, FrameEnd, Time, Step, Condition };

    /// The coroutine to resume when the wait is over.
    std::coroutine_handle<> innermost;
    /// The coroutine that was started. Null when the task has ended and its coroutines are destroyed.
    std::coroutine_handle<detail::PromiseOf<void>> outermost;
    Wait wait = Wait::None;
    /// Whether the task's code is running right now.
    bool isExecuting = false;
    bool stopped = false;
    /// Whether a list of the scheduler contains this record. It does while the task waits.
    bool isInList = false;
    /// Number of TaskHandles to this record.
    uint32_t handleCount = 0;
    // What the task waits for, depending on `wait`. `deadline` is in game time.
    double deadline = 0;
    WaitStep* step = nullptr;
    std::function<bool()>* condition = nullptr;
    TaskScheduler* scheduler = nullptr;
    /// The component that has started the task.
    Component* component = nullptr;
    /// Neighbours in the list of the component's running tasks.
    TaskRecord *previous = nullptr, *next = nullptr;
};

// The awaiters behind `co_await`. Each of them writes into the waiting task's record what the task is waiting
// for.

/// Awaits the next frame, the end of a frame, or a time. Trivial to create and destroy, since it is used
/// most.
struct Suspend {
    TaskRecord::Wait wait;
    double seconds = 0;

    bool await_ready() const { return false; }
    template <typename P>
    void await_suspend(std::coroutine_handle<P> task) {
        TaskRecord& record = task.promise().SetWait(task, wait);
        record.deadline = seconds;  // the scheduler adds the current time
    }
    void await_resume() const {}
};

struct SuspendForStep {
    std::shared_ptr<WaitStep> step;

    bool await_ready() const { return step && step->IsOver(); }
    template <typename P>
    void await_suspend(std::coroutine_handle<P> task) {
        // Without a step, wait for the next frame.
        const TaskRecord::Wait wait = step ? TaskRecord::Wait::Step : TaskRecord::Wait::Frame;
        TaskRecord& record = task.promise().SetWait(task, wait);
        record.step = step.get();
    }
    void await_resume() const {}
};

template <typename Step>
struct SuspendForResult : SuspendForStep {
    auto await_resume() const {
        if (!step) throw std::logic_error("A task awaited a null step, which has no result");
        return static_cast<Step&>(*step).Result();
    }
};

struct SuspendUntil {
    std::function<bool()> condition;

    bool await_ready() const { return false; }
    template <typename P>
    void await_suspend(std::coroutine_handle<P> task) {
        TaskRecord& record = task.promise().SetWait(task, TaskRecord::Wait::Condition);
        record.condition = &condition;
    }
    void await_resume() const {}
};

template <typename T>
struct AwaitTask {
    Task<T> task;

    bool await_ready() const { return !task.m_handle; }
    template <typename P>
    std::coroutine_handle<> await_suspend(std::coroutine_handle<P> caller) {
        // Continue with the inner task at once. When it ends, it resumes the caller. Both share one record,
        // which tells the scheduler which of them to resume.
        detail::PromiseOf<T>& inner = task.m_handle.promise();
        inner.record = caller.promise().record;
        inner.caller = caller;
        return task.m_handle;
    }
    T await_resume() const {
        if (task.m_handle) return task.m_handle.promise().Take();
        if constexpr (!std::is_void_v<T>)
            throw std::logic_error("A task awaited an empty task, which has no result");
    }
};

namespace detail {

struct TaskPromise {
    TaskRecord* record = nullptr;
    /// The coroutine that awaits this one; null for the outermost.
    std::coroutine_handle<> caller;
    /// What the coroutine threw, if it has ended by an exception.
    std::exception_ptr error;

    TaskRecord& SetWait(std::coroutine_handle<> self, TaskRecord::Wait wait) {
        record->innermost = self;
        record->wait = wait;
        return *record;
    }

    std::suspend_always initial_suspend() noexcept { return {}; }
    /// Resumes the coroutine that awaits this one, if there is one.
    auto final_suspend() noexcept {
        struct Return {
            std::coroutine_handle<> caller;
            bool await_ready() noexcept { return false; }
            std::coroutine_handle<> await_suspend(std::coroutine_handle<>) noexcept {
                return caller ? caller : std::noop_coroutine();
            }
            void await_resume() noexcept {}
        };
        return Return{caller};
    }
    void unhandled_exception() { error = std::current_exception(); }

    Suspend await_transform(NextFrame) { return {TaskRecord::Wait::Frame}; }
    Suspend await_transform(EndOfFrame) { return {TaskRecord::Wait::FrameEnd}; }
    Suspend await_transform(Seconds wait) { return {TaskRecord::Wait::Time, wait.seconds}; }
    SuspendUntil await_transform(Until wait) { return {std::move(wait.condition)}; }
    /// Awaits a step and returns its result, if it has one. A null pointer waits for one frame, and then
    /// throws a std::logic_error if this type of step has a result.
    template <typename Step>
    requires std::is_base_of_v<WaitStep, Step>
    auto await_transform(const std::shared_ptr<Step>& step) {
        if constexpr (requires { step->Result(); })
            return SuspendForResult<Step>{{step}};
        else
            return SuspendForStep{step};
    }
    /// Deleted, so that the step has to be stored in a variable first; see LambdaStep.
    template <typename Step>
    requires std::is_base_of_v<LambdaStep, Step>
    void await_transform(std::shared_ptr<Step>&& step) = delete;
    /// Waits for the end of a task that StartTask() has started. That task's errors are logged, not thrown
    /// here.
    SuspendUntil await_transform(TaskHandle handle) {
        return {[handle] { return !handle.Running(); }};
    }
    template <typename T>
    AwaitTask<T> await_transform(Task<T>&& task) {
        return {std::move(task)};
    }
};

template <typename T>
struct PromiseOf : TaskPromise {
    std::optional<T> result;

    Task<T> get_return_object() { return Task<T>(std::coroutine_handle<PromiseOf>::from_promise(*this)); }
    template <typename Value>
    void return_value(Value&& value) {
        result.emplace(std::forward<Value>(value));
    }
    T Take() {
        if (error) std::rethrow_exception(error);
        return std::move(*result);
    }
};

template <>
struct PromiseOf<void> : TaskPromise {
    Task<void> get_return_object() {
        return Task<void>(std::coroutine_handle<PromiseOf>::from_promise(*this));
    }
    void return_void() {}
    void Take() const {
        if (error) std::rethrow_exception(error);
    }
};

}  // namespace detail

}  // namespace engine
