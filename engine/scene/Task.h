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

/// Something that a task can wait for. It is asked once a frame; one step may serve several tasks.
class WaitStep {
public:
    virtual ~WaitStep() = default;
    virtual bool KeepWaiting() = 0;
    /// True once it will never make anybody wait again: a task then goes on at once.
    virtual bool Over() const { return false; }
};

/// A step that is made from a lambda, and so has to get a name before a task awaits it: g++ 12 ends a lambda
/// twice that is made inside a `co_await` expression.
class NamedStep : public WaitStep {};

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
///         const Text text = co_await AskForText(name);               // another task; its error arrives here
///         const auto count = Background([=] { return Count(text); });  // beside the main thread
///         LogInfo("{0}: {1}", text, co_await count);
///     }
///
/// Answer.h waits for a callback, Background.h for other threads.
///
/// A value that does nothing until it is started on a component or awaited. Take arguments by value, and make
/// no capturing lambda a coroutine: both would be gone after the first wait. Give a lambda that owns what it
/// captures a name before you write it into a `co_await` expression: g++ 12 destroys it twice otherwise. The
/// same goes for a task that is made within a condition, `if (co_await Ask(name))`, or among the arguments of
/// the call that is awaited: name the result, or the task.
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
    /// A lambda that owns something has to have a name; see NamedStep.
    template <typename F>
    requires(std::is_lvalue_reference_v<F> ||
             std::is_trivially_destructible_v<F>) explicit Until(F&& condition)
        : condition(std::forward<F>(condition)) {}
    std::function<bool()> condition;
};

// --- How it works: a started task and all tasks that it awaits in line share one record, since only the
// innermost of them waits at any time.

struct TaskRecord {
    enum class Wait : uint8_t { None, Frame, FrameEnd, Time, Step, Condition };

    std::coroutine_handle<> innermost;
    std::coroutine_handle<detail::PromiseOf<void>> outermost;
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

// What a task waits with. Each is told the record of the task that waits.

/// For a moment. The most frequent wait, so it holds nothing that needs work to make or to end.
struct Suspend {
    TaskRecord::Wait wait;
    double seconds = 0;

    bool await_ready() const { return false; }
    template <typename P>
    void await_suspend(std::coroutine_handle<P> task) {
        TaskRecord& record = task.promise().Waits(task, wait);
        record.deadline = seconds;
    }
    void await_resume() const {}
};

struct SuspendForStep {
    std::shared_ptr<WaitStep> step;

    bool await_ready() const { return step && step->Over(); }
    template <typename P>
    void await_suspend(std::coroutine_handle<P> task) {
        task.promise().Waits(task, step ? TaskRecord::Wait::Step : TaskRecord::Wait::Frame).step = step.get();
    }
    void await_resume() const {}
};

template <typename Step>
struct SuspendForResult : SuspendForStep {
    auto await_resume() const { return static_cast<Step&>(*step).Result(); }
};

struct SuspendUntil {
    std::function<bool()> condition;

    bool await_ready() const { return false; }
    template <typename P>
    void await_suspend(std::coroutine_handle<P> task) {
        task.promise().Waits(task, TaskRecord::Wait::Condition).condition = &condition;
    }
    void await_resume() const {}
};

template <typename T>
struct AwaitTask {
    Task<T> task;

    bool await_ready() const { return !task.m_handle; }
    template <typename P>
    std::coroutine_handle<> await_suspend(std::coroutine_handle<P> caller) {
        detail::PromiseOf<T>& inner = task.m_handle.promise();
        inner.record = caller.promise().record;
        inner.caller = caller;
        return task.m_handle;
    }
    T await_resume() const {
        if (task.m_handle) return task.m_handle.promise().Take();
        if constexpr (!std::is_void_v<T>) throw std::logic_error("An empty task gives no result");
    }
};

namespace detail {

struct TaskPromise {
    TaskRecord* record = nullptr;
    std::coroutine_handle<> caller;
    std::exception_ptr error;

    TaskRecord& Waits(std::coroutine_handle<> self, TaskRecord::Wait wait) {
        record->innermost = self;
        record->wait = wait;
        return *record;
    }

    std::suspend_always initial_suspend() noexcept { return {}; }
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
    /// A step that has a result gives it. No step counts as one frame.
    template <typename Step>
    requires std::is_base_of_v<WaitStep, Step>
    auto await_transform(const std::shared_ptr<Step>& step) {
        if constexpr (requires { step->Result(); })
            return SuspendForResult<Step>{{step}};
        else
            return SuspendForStep{step};
    }
    /// See NamedStep.
    template <typename Step>
    requires std::is_base_of_v<NamedStep, Step>
    void await_transform(std::shared_ptr<Step>&& step) = delete;
    /// To the end of a task that runs by itself; its errors were logged there.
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
