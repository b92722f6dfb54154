#include <thread>

#include "engine/scene/AwaitableCallback.h"
#include "engine/scene/Background.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;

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

Task<> Say(Lines& lines, std::string text, int times) {
    for (int i = 0; i < times; ++i) {
        lines.push_back(text + std::to_string(i));
        co_await NextFrame();
    }
}

TEST_F(TaskTest, RunsAtOnceToItsFirstWaitAndThenOnceAFrame) {
    const TaskHandle handle = host->StartTask(Say(steps, "a", 2));
    EXPECT_THAT(steps, ElementsAre("a0"));
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("a0", "a1"));
    EXPECT_TRUE(handle.Running());
    app.RunFrame();
    EXPECT_FALSE(handle.Running());
}

Task<> StartInner(Lines& lines, Component& host) {
    lines.push_back("outer");
    host.StartTask(Say(lines, "inner", 2));
    co_await NextFrame();
    lines.push_back("outer again");
}

TEST_F(TaskTest, ResumesInTheOrderOfSuspending) {
    host->StartTask(StartInner(steps, *host));
    app.RunFrame();
    // The inner task suspended first, although it started later.
    EXPECT_THAT(steps, ElementsAre("outer", "inner0", "inner1", "outer again"));
}

Task<> WaitSeconds(Lines& lines) {
    co_await Seconds(1);
    lines.push_back("second");
    co_await EndOfFrame();
    lines.push_back("frame's end");
}

TEST_F(TaskTest, WaitsForGameTimeAndForTheFramesEnd) {
    host->StartTask(WaitSeconds(steps));
    app.RunFrame(0.25);
    app.RunFrame(0.25);
    app.RunFrame(0.25);
    EXPECT_THAT(steps, ElementsAre());
    app.RunFrame(0.25);
    EXPECT_THAT(steps, ElementsAre("second", "frame's end"));
}

Task<std::string> Hear(AwaitableCallback<int, std::string> answer) {
    const auto got = co_await answer.WithTimeout(1);
    if (!got) throw std::runtime_error("too late");
    const auto& [number, text] = *got;
    co_return Format("{0} {1}", number, text);
}

Task<> Note(Lines& lines, AwaitableCallback<int, std::string> answer) {
    try {
        lines.push_back(co_await Hear(answer));
    } catch (const std::exception& error) {
        lines.push_back(error.what());
    }
}

TEST_F(TaskTest, WaitsForACallbackButNotForEver) {
    const AwaitableCallback<int, std::string> never, soon;
    const std::function<void(int, std::string)> asFunction = soon;
    const Delegate<void(int, std::string)> asDelegate = never;
    host->StartTask(Note(steps, never));
    host->StartTask(Note(steps, soon));
    app.RunFrame(0.5);
    EXPECT_THAT(steps, ElementsAre());
    asFunction(7, "cups");
    asFunction(8, "a second call doesn't count");
    app.RunFrame(0.25);
    EXPECT_THAT(steps, ElementsAre("7 cups"));
    app.RunFrame(0.25);
    asDelegate(1, "after the limit");
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("7 cups", "too late"));
}

Task<> Wait(Lines& lines, double limit, const bool& ready) {
    lines.push_back(co_await UntilOrTimeout(limit, [&ready] { return ready; }) ? "ready" : "too late");
}

TEST_F(TaskTest, WaitsForAConditionButNotForEver) {
    bool ready = false;
    host->StartTask(Wait(steps, 2, ready));
    host->StartTask(Wait(steps, 1, ready));
    app.RunFrame(0.5);
    EXPECT_THAT(steps, ElementsAre());
    app.RunFrame(0.5);
    EXPECT_THAT(steps, ElementsAre("too late"));
    ready = true;
    app.RunFrame(0.5);
    EXPECT_THAT(steps, ElementsAre("too late", "ready"));
}

Task<> Count(Lines& lines, std::shared_ptr<int> cups) {
    const auto main = std::this_thread::get_id();
    const auto counting = RunInBackground([cups, main] {
        if (std::this_thread::get_id() == main) throw std::runtime_error("not beside the main thread");
        return ++*cups;
    });
    lines.push_back(Format("{0} cups", co_await counting));
    const auto breaking = RunInBackground([]() -> void { throw std::runtime_error("broken"); });
    co_await breaking;
}

TEST_F(TaskTest, WorksBesideTheMainThread) {
    const auto cups = std::make_shared<int>(2);
    const TaskHandle counting = host->StartTask(Count(steps, cups));
    EXPECT_THAT(steps, ElementsAre());
    while (counting.Running()) app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("3 cups"));
    // Run frames until the function that ran in the background has been destroyed, which also happens on the
    // main thread.
    while (cups.use_count() > 1) app.RunFrame();
}

TEST_F(TaskTest, WorkMayBeEndedTwiceBeforeItBegins) {
    std::promise<void> busy;
    const std::shared_future<void> free = busy.get_future().share();
    for (int i = 0; i < 100; ++i) WorkPool::Shared().Run([free] { free.wait(); });
    const auto work = RunInBackground([] { return 1; });
    for (int i = 0; i < 2; ++i) work->CancelOrWait();
    EXPECT_FALSE(work->KeepWaiting());
    busy.set_value();
}

struct Gate : WaitStep {
    bool open = false;
    bool KeepWaiting() override { return !open; }
};

Task<> Fail() {
    co_await NextFrame();
    throw std::runtime_error("no tea");
}
Task<> Pass(Lines& lines, std::shared_ptr<Gate> gate) {
    co_await gate;
    lines.push_back("through");
    co_await Fail();
}
Task<> Catch(Lines& lines, std::shared_ptr<Gate> gate) {
    try {
        co_await Pass(lines, gate);
    } catch (const std::exception& error) {
        lines.push_back(error.what());
    }
    throw std::runtime_error("for the log");
}

TEST_F(TaskTest, ErrorsReachTheWaitingTaskAndThenTheLog) {
    const auto gate = std::make_shared<Gate>();
    const TaskHandle handle = host->StartTask(Catch(steps, gate));
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre());
    gate->open = true;
    app.RunFrame();
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("through", "no tea"));
    EXPECT_FALSE(handle.Running());
    ASSERT_EQ(log.size(), 1u);
    EXPECT_THAT(log[0], HasSubstr("for the log"));
}

Task<> StopItself(Lines& lines, TaskHandle& own, Component& host) {
    const Held held{lines};
    co_await NextFrame();
    own.Stop();
    host.StopAllTasks();
    lines.push_back("runs on");
    co_await NextFrame();
    lines.push_back("never");
}

TEST_F(TaskTest, StoppedInItsOwnStepItRunsOnToItsNextWait) {
    TaskHandle handle;
    handle = host->StartTask(StopItself(steps, handle, *host));
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("runs on", "released"));
    app.RunFrame();
    EXPECT_EQ(steps.size(), 2u);
}

Task<> KeepOwnHandle(std::shared_ptr<TaskHandle>) { co_await NextFrame(); }

TEST_F(TaskTest, MayHoldTheLastHandleOfItself) {
    auto own = std::make_shared<TaskHandle>();
    const std::weak_ptr held = own;
    *own = host->StartTask(KeepOwnHandle(own));
    own.reset();
    EXPECT_FALSE(held.expired());
    app.RunFrame();
    EXPECT_TRUE(held.expired());
}

Task<> Hold(Lines& lines, Task<> inner) {
    const Held held{lines};
    co_await std::move(inner);
}

Task<> AwaitNoStep(Lines& lines) {
    const std::shared_ptr<LimitedWait> none;
    try {
        co_await none;
    } catch (const std::logic_error&) {
        lines.push_back("no result");
    }
}

TEST_F(TaskTest, ANullStepGivesNoResult) {
    host->StartTask(AwaitNoStep(steps));
    EXPECT_THAT(steps, ElementsAre());
    app.RunFrame();
    EXPECT_THAT(steps, ElementsAre("no result"));
}

TEST_F(TaskTest, EndsWithItsObjectButNotWithItsComponentsFlag) {
    const TaskHandle handle = host->StartTask(Hold(steps, Say(steps, "a", 100)));
    host->SetEnabled(false);
    app.RunFrame();
    EXPECT_TRUE(handle.Running());
    host->Owner().SetActive(false);
    EXPECT_FALSE(handle.Running());
    EXPECT_EQ(steps.back(), "released");
    EXPECT_FALSE(host->StartTask(Say(steps, "b", 1)).Running());

    host->Owner().SetActive(true);
    const TaskHandle second = host->StartTask(Say(steps, "c", 100));
    host->Owner().Destroy();
    EXPECT_FALSE(second.Running());
    app.RunFrame();
}

}  // namespace engine::test
