#include <thread>

#include "engine/scene/AwaitableCallback.h"
#include "engine/scene/Background.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;

/// Before each test, there is an active object with the component `host`, on which the tests start their
/// tasks. The tasks write what they do into `steps`.
class TaskTest : public SceneTest {
protected:
    Ref<Recorder> host = Add(*SceneObject::Create("host"), "host");
    Lines steps;
};

/// Writes a line when it's destroyed, to show that a stopped task releases its variables.
struct Held {
    Lines& lines;
    ~Held() { lines.push_back("released"); }
};

/// Writes the text with the numbers from 0, one a frame. Waits for another frame after the last one.
Task<> WriteEveryFrame(Lines& lines, std::string text, int times) {
    for (int i = 0; i < times; ++i) {
        lines.push_back(text + std::to_string(i));
        co_await NextFrame();
    }
}

TEST_F(TaskTest, TaskRunsToItsFirstWaitAtOnceAndGoesOnInEachFrame) {
    const TaskHandle handle = host->StartTask(WriteEveryFrame(steps, "a", 2));
    EXPECT_THAT(steps, ElementsAre("a0"));

    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("a0", "a1"));
    EXPECT_TRUE(handle.Running());

    app.RunFrame();
    EXPECT_FALSE(handle.Running());
}

Task<> StartInner(Lines& lines, Component& host) {
    lines.push_back("outer");
    host.StartTask(WriteEveryFrame(lines, "inner", 2));
    co_await NextFrame();
    lines.push_back("outer again");
}

TEST_F(TaskTest, TasksResumeInTheOrderInWhichTheyBeganToWait) {
    host->StartTask(StartInner(steps, *host));
    app.RunFrame();
    // The inner task began to wait first, although it was started later.
    EXPECT_THAT(steps, ElementsAre("outer", "inner0", "inner1", "outer again"));
}

Task<> WaitSeconds(Lines& lines) {
    co_await Seconds(1);
    lines.push_back("second");
    co_await EndOfFrame();
    lines.push_back("frame's end");
}

TEST_F(TaskTest, TaskWaitsForGameTimeAndThenForTheEndOfTheSameFrame) {
    host->StartTask(WaitSeconds(steps));

    // After 0.75 of its 1 second
    app.RunFrame(0.25);
    app.RunFrame(0.25);
    app.RunFrame(0.25);
    EXPECT_THAT(steps, ElementsAre());

    app.RunFrame(0.25);
    EXPECT_THAT(steps, ElementsAre("second", "frame's end"));
}

// --- Waiting with a time limit

/// Returns what the callback was called with, as "number text". Throws if that takes longer than 1 second.
Task<std::string> AwaitAnswer(AwaitableCallback<int, std::string> answer) {
    const auto got = co_await answer.WithTimeout(1);
    if (!got) throw std::runtime_error("too late");
    const auto& [number, text] = *got;
    co_return Format("{0} {1}", number, text);
}

/// Writes what the callback was called with, or "too late" after 1 second.
Task<> WriteAnswer(Lines& lines, AwaitableCallback<int, std::string> answer) {
    try {
        lines.push_back(co_await AwaitAnswer(answer));
    } catch (const std::exception& error) {
        lines.push_back(error.what());
    }
}

TEST_F(TaskTest, TaskWaitsForACallbackUntilItsTimeLimit) {
    const AwaitableCallback<int, std::string> never, soon;
    const std::function<void(int, std::string)> asFunction = soon;
    const Delegate<void(int, std::string)> asDelegate = never;
    host->StartTask(WriteAnswer(steps, never));
    host->StartTask(WriteAnswer(steps, soon));
    app.RunFrame(0.5);
    EXPECT_THAT(steps, ElementsAre());

    asFunction(7, "cups");
    asFunction(8, "a second call doesn't count");
    app.RunFrame(0.25);
    EXPECT_THAT(steps, ElementsAre("7 cups"));

    // After 1 second, the other task gives up.
    app.RunFrame(0.25);
    asDelegate(1, "after the limit");
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("7 cups", "too late"));
}

/// Waits until `ready` is true, but at most for `limit` seconds. Then writes which of the two has happened.
Task<> AwaitReady(Lines& lines, double limit, const bool& ready) {
    lines.push_back(co_await UntilOrTimeout(limit, [&ready] { return ready; }) ? "ready" : "too late");
}

TEST_F(TaskTest, TaskWaitsForAConditionUntilItsTimeLimit) {
    bool ready = false;
    host->StartTask(AwaitReady(steps, /*limit=*/2, ready));
    host->StartTask(AwaitReady(steps, /*limit=*/1, ready));
    app.RunFrame(0.5);
    EXPECT_THAT(steps, ElementsAre());

    // After 1 second, the second task gives up.
    app.RunFrame(0.5);
    EXPECT_THAT(steps, ElementsAre("too late"));

    // After 1.5 seconds, the condition is true, in time for the first task.
    ready = true;
    app.RunFrame(0.5);
    EXPECT_THAT(steps, ElementsAre("too late", "ready"));
}

// --- Work in the background

/// Adds a cup on another thread, and writes the new number. Then awaits work that throws.
Task<> AddCupInBackground(Lines& lines, std::shared_ptr<int> cups) {
    const auto main = std::this_thread::get_id();
    const auto counting = RunInBackground([cups, main] {
        if (std::this_thread::get_id() == main) throw std::runtime_error("not beside the main thread");
        return ++*cups;
    });
    lines.push_back(Format("{0} cups", co_await counting));
    const auto breaking = RunInBackground([]() -> void { throw std::runtime_error("broken"); });
    co_await breaking;
}

TEST_F(TaskTest, TaskAwaitsWorkOnAnotherThread) {
    const auto cups = std::make_shared<int>(2);
    const TaskHandle counting = host->StartTask(AddCupInBackground(steps, cups));
    EXPECT_THAT(steps, ElementsAre());

    while (counting.Running()) app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("3 cups"));

    // Run frames until the function that ran in the background has been destroyed, which also happens on the
    // main thread.
    while (cups.use_count() > 1) app.RunFrame();
}

TEST_F(TaskTest, WorkCanBeCancelledTwiceBeforeItBegins) {
    // Keep all threads of the pool busy, so that the work can't begin.
    std::promise<void> busy;
    const std::shared_future<void> free = busy.get_future().share();
    for (int i = 0; i < 100; ++i) WorkPool::Shared().Run([free] { free.wait(); });

    const auto work = RunInBackground([] { return 1; });
    work->CancelOrWait();
    work->CancelOrWait();
    EXPECT_FALSE(work->KeepWaiting());

    busy.set_value();
}

// --- Errors

/// A step for which tasks wait until the test opens it.
struct Gate : WaitStep {
    bool open = false;
    bool KeepWaiting() override { return !open; }
};

Task<> ThrowInNextFrame() {
    co_await NextFrame();
    throw std::runtime_error("no tea");
}
Task<> PassGateAndThrow(Lines& lines, std::shared_ptr<Gate> gate) {
    co_await gate;
    lines.push_back("through");
    co_await ThrowInNextFrame();
}
/// Writes the error of the inner tasks. Then throws an error that nobody catches.
Task<> CatchAndThrow(Lines& lines, std::shared_ptr<Gate> gate) {
    try {
        co_await PassGateAndThrow(lines, gate);
    } catch (const std::exception& error) {
        lines.push_back(error.what());
    }
    throw std::runtime_error("for the log");
}

TEST_F(TaskTest, ErrorReachesTheAwaitingTaskOrElseTheLog) {
    const auto gate = std::make_shared<Gate>();
    const TaskHandle handle = host->StartTask(CatchAndThrow(steps, gate));
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre());

    // In the first frame, the inner task passes the gate. In the second one, both errors are thrown.
    gate->open = true;
    app.RunFrame();
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("through", "no tea"));
    EXPECT_FALSE(handle.Running());
    ASSERT_EQ(log.size(), 1u);
    EXPECT_THAT(log[0], HasSubstr("for the log"));
}

Task<> AwaitNullStep(Lines& lines) {
    const std::shared_ptr<LimitedWait> none;
    try {
        co_await none;
    } catch (const std::logic_error&) {
        lines.push_back("no result");
    }
}

TEST_F(TaskTest, AwaitingANullStepThrowsInTheNextFrame) {
    host->StartTask(AwaitNullStep(steps));
    EXPECT_THAT(steps, ElementsAre());
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("no result"));
}

// --- The end of a task

Task<> StopItself(Lines& lines, TaskHandle& own, Component& host) {
    const Held held{lines};
    co_await NextFrame();
    own.Stop();
    host.StopAllTasks();
    lines.push_back("runs on");
    co_await NextFrame();
    lines.push_back("never");
}

TEST_F(TaskTest, TaskThatStopsItselfRunsOnToItsNextWait) {
    TaskHandle handle;
    handle = host->StartTask(StopItself(steps, handle, *host));
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("runs on", "released"));

    // Nothing more happens.
    app.RunFrame();
    EXPECT_EQ(steps.size(), 2u);
}

Task<> KeepOwnHandle(std::shared_ptr<TaskHandle>) { co_await NextFrame(); }

TEST_F(TaskTest, TaskCanHoldTheLastHandleOfItselfUntilItEnds) {
    auto own = std::make_shared<TaskHandle>();
    const std::weak_ptr held = own;
    *own = host->StartTask(KeepOwnHandle(own));
    own.reset();
    EXPECT_FALSE(held.expired());

    app.RunFrame();
    EXPECT_TRUE(held.expired());
}

/// Has a variable that writes "released" when the task ends, and awaits `inner`.
Task<> HoldVariable(Lines& lines, Task<> inner) {
    const Held held{lines};
    co_await std::move(inner);
}

TEST_F(TaskTest, TaskEndsWithItsActiveObjectButNotWhenItsComponentIsDisabled) {
    const TaskHandle handle = host->StartTask(HoldVariable(steps, WriteEveryFrame(steps, "a", 100)));
    host->SetEnabled(false);
    app.RunFrame();
    EXPECT_TRUE(handle.Running());

    // An inactive object has no tasks, and starts none.
    host->Owner().SetActive(false);
    EXPECT_FALSE(handle.Running());
    EXPECT_EQ(steps.back(), "released");
    EXPECT_FALSE(host->StartTask(WriteEveryFrame(steps, "b", 1)).Running());

    host->Owner().SetActive(true);
    const TaskHandle second = host->StartTask(WriteEveryFrame(steps, "c", 100));
    EXPECT_TRUE(second.Running());
    host->Owner().Destroy();
    EXPECT_FALSE(second.Running());
    app.RunFrame();  // must not touch the task any more
}

}  // namespace engine::test
