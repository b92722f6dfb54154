#include <thread>

#include "engine/scene/AwaitableCallback.h"
#include "engine/scene/Background.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;

/// Before each test, there is an active object with the component `host`.
class TaskTest : public SceneTest {
protected:
    /// Starts a task on `host`. The task writes what it does into `steps`, which is its first argument.
    template <typename F, typename... Args>
    TaskHandle Start(F task, Args&&... arguments) {
        return host->StartTask(task(steps, std::forward<Args>(arguments)...));
    }

    Ref<Recorder> host = CreateRecorder("host");
    Lines steps;
};

/// Writes "released" when it's destroyed. As a variable of a task, it shows when the task's variables are.
struct ReleaseWriter {
    Lines& steps;
    ~ReleaseWriter() { steps.push_back("released"); }
};

TEST_F(TaskTest, TaskRunsToItsFirstWaitAtOnceAndGoesOnInEachFrame) {
    const TaskHandle task = Start([](Lines& steps) -> Task<> {
        steps.push_back("first");
        co_await NextFrame();
        steps.push_back("second");
        co_await NextFrame();
    });
    EXPECT_THAT(steps, ElementsAre("first"));

    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("first", "second"));
    EXPECT_TRUE(task.Running());

    app.RunFrame();
    EXPECT_FALSE(task.Running());
}

Task<> WriteInNextFrame(Lines& steps, const char* text) {
    co_await NextFrame();
    steps.push_back(text);
}

TEST_F(TaskTest, TasksResumeInTheOrderInWhichTheyBeganToWait) {
    const auto startInnerTaskAndWait = [](Lines& steps, Component& host) -> Task<> {
        host.StartTask(WriteInNextFrame(steps, "inner"));
        co_await NextFrame();
        steps.push_back("outer");
    };
    Start(startInnerTaskAndWait, *host);
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("inner", "outer"));
}

TEST_F(TaskTest, TaskWaitsForGameTimeAndThenForTheEndOfTheSameFrame) {
    Start([](Lines& steps) -> Task<> {
        co_await Seconds(1);
        steps.push_back("after 1 second");
        co_await EndOfFrame();
        steps.push_back("at the frame's end");
    });
    for (int i = 0; i < 3; ++i) app.RunFrame(/*seconds=*/0.25);
    EXPECT_THAT(steps, ElementsAre());

    app.RunFrame(/*seconds=*/0.25);
    EXPECT_THAT(steps, ElementsAre("after 1 second", "at the frame's end"));
}

// --- Waiting with a time limit

using Answer = AwaitableCallback<int, std::string>;

/// Returns what the callback was called with, as "number text". Throws if that takes longer than 1 second.
Task<std::string> AwaitAnswer(Answer answer) {
    const auto got = co_await answer.WithTimeout(1);
    if (!got) throw std::runtime_error("too late");
    const auto& [number, text] = *got;
    co_return Format("{0} {1}", number, text);
}

TEST_F(TaskTest, TaskWaitsForACallbackForAtMostOneSecond) {
    const auto writeAnswer = [](Lines& steps, Answer answer) -> Task<> {
        try {
            steps.push_back(co_await AwaitAnswer(answer));
        } catch (const std::exception& error) {
            steps.push_back(error.what());
        }
    };
    const Answer soon, late;
    Start(writeAnswer, late);
    Start(writeAnswer, soon);
    app.RunFrame(/*seconds=*/0.5);
    EXPECT_THAT(steps, ElementsAre());

    const std::function<void(int, std::string)> answerSoon = soon;
    answerSoon(7, "cups");
    answerSoon(8, "plates");  // only the first call counts
    app.RunFrame(/*seconds=*/0.25);
    EXPECT_THAT(steps, ElementsAre("7 cups"));

    app.RunFrame(/*seconds=*/0.25);
    const Delegate<void(int, std::string)> answerLate = late;
    answerLate(9, "pots");
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("7 cups", "too late"));
}

TEST_F(TaskTest, TaskWaitsForAConditionUntilItsTimeLimit) {
    const auto awaitReady = [](Lines& steps, double limit, const bool& ready) -> Task<> {
        const bool inTime = co_await UntilOrTimeout(limit, [&ready] { return ready; });
        steps.push_back(inTime ? "ready" : "too late");
    };
    bool ready = false;
    Start(awaitReady, /*limit=*/2, ready);
    Start(awaitReady, /*limit=*/1, ready);
    app.RunFrame(/*seconds=*/0.5);
    EXPECT_THAT(steps, ElementsAre());

    app.RunFrame(/*seconds=*/0.5);
    EXPECT_THAT(steps, ElementsAre("too late"));

    ready = true;
    app.RunFrame(/*seconds=*/0.5);
    EXPECT_THAT(steps, ElementsAre("too late", "ready"));
}

// --- Work in the background

TEST_F(TaskTest, TaskAwaitsWorkOnAnotherThread) {
    const auto usedByWork = std::make_shared<int>(2);
    const auto awaitWork = [](Lines& steps, std::shared_ptr<int> number) -> Task<> {
        const auto mainThread = std::this_thread::get_id();
        const auto adding = RunInBackground([number, mainThread] {
            if (std::this_thread::get_id() == mainThread) throw std::runtime_error("on the main thread");
            return *number + 1;
        });
        steps.push_back(ToText(co_await adding));

        const auto failing = RunInBackground([]() -> void { throw std::runtime_error("broken"); });
        try {
            co_await failing;
        } catch (const std::exception& error) {
            steps.push_back(error.what());
        }
    };
    const TaskHandle task = Start(awaitWork, usedByWork);
    EXPECT_THAT(steps, ElementsAre());

    while (task.Running()) app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("3", "broken"));

    // The work releases what it has used within a few frames.
    while (usedByWork.use_count() > 1) app.RunFrame();
}

TEST_F(TaskTest, WorkCanBeCancelledTwiceBeforeItBegins) {
    // Keep all threads of the pool busy until the end of this test, so that the work can't begin.
    std::promise<void> testIsOver;
    const std::shared_future<void> end = testIsOver.get_future().share();
    for (int i = 0; i < 100; ++i) WorkPool::Shared().Run([end] { end.wait(); });

    const auto work = RunInBackground([] { return 1; });
    work->CancelOrWait();
    work->CancelOrWait();
    EXPECT_FALSE(work->KeepWaiting());

    testIsOver.set_value();
}

// --- Errors

/// A step for which tasks wait until the test opens it.
struct Gate : WaitStep {
    bool open = false;
    bool KeepWaiting() override { return !open; }
};

TEST_F(TaskTest, TaskWaitsForAStepButThrowsIfTheStepIsNull) {
    const auto awaitSteps = [](Lines& steps, std::shared_ptr<Gate> gate) -> Task<> {
        co_await gate;
        steps.push_back("through the gate");
        const std::shared_ptr<LimitedWait> null;
        try {
            co_await null;
        } catch (const std::logic_error&) {
            steps.push_back("error");
        }
    };
    const auto gate = std::make_shared<Gate>();
    Start(awaitSteps, gate);
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre());

    gate->open = true;
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("through the gate"));
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("through the gate", "error"));
}

Task<> ThrowInNextFrame() {
    co_await NextFrame();
    throw std::runtime_error("no tea");
}
Task<> AwaitTaskThatThrows() { co_await ThrowInNextFrame(); }

TEST_F(TaskTest, ErrorReachesTheAwaitingTaskOrElseTheLog) {
    const TaskHandle task = Start([](Lines& steps) -> Task<> {
        try {
            co_await AwaitTaskThatThrows();
        } catch (const std::exception& error) {
            steps.push_back(error.what());
        }
        throw std::runtime_error("not caught");
    });
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("no tea"));
    EXPECT_THAT(log, ElementsAre(HasSubstr("not caught")));
    EXPECT_FALSE(task.Running());
}

// --- The end of a task

TEST_F(TaskTest, TaskThatStopsItselfRunsOnToItsNextWait) {
    const auto stopItself = [](Lines& steps, TaskHandle& own, Component& host) -> Task<> {
        const ReleaseWriter variable{steps};
        co_await NextFrame();
        own.Stop();
        host.StopAllTasks();
        steps.push_back("runs on");
        co_await NextFrame();
        steps.push_back("never");
    };
    TaskHandle task;
    task = Start(stopItself, task, *host);
    for (int i = 0; i < 2; ++i) {
        app.RunFrame();
        EXPECT_THAT(steps, ElementsAre("runs on", "released"));
    }
}

TEST_F(TaskTest, TaskCanHoldTheLastHandleOfItselfUntilItEnds) {
    const auto holdHandle = [](Lines&, std::shared_ptr<TaskHandle>) -> Task<> { co_await NextFrame(); };
    auto handle = std::make_shared<TaskHandle>();
    const std::weak_ptr heldByTask = handle;
    *handle = Start(holdHandle, handle);
    handle.reset();
    EXPECT_FALSE(heldByTask.expired());

    app.RunFrame();
    EXPECT_TRUE(heldByTask.expired());
}

Task<> WaitForever() {
    while (true) co_await NextFrame();
}

TEST_F(TaskTest, TaskEndsWhenItsObjectIsDeactivatedOrDestroyedButNotWhenItsComponentIsDisabled) {
    const auto waitForever = [](Lines& steps) -> Task<> {
        const ReleaseWriter variable{steps};
        co_await WaitForever();
    };
    const TaskHandle first = Start(waitForever);
    host->SetEnabled(false);
    app.RunFrame();
    EXPECT_TRUE(first.Running());

    host->Owner().SetActive(false);
    EXPECT_FALSE(first.Running());
    EXPECT_THAT(steps, ElementsAre("released"));
    EXPECT_FALSE(Start(waitForever).Running());  // an inactive object starts no tasks

    host->Owner().SetActive(true);
    const TaskHandle second = Start(waitForever);
    EXPECT_TRUE(second.Running());
    host->Owner().Destroy();
    EXPECT_FALSE(second.Running());
    app.RunFrame();  // must not touch the task any more
}

}  // namespace engine::test
