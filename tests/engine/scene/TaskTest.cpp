#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;

class TaskTest : public SceneTest {
protected:
    Ref<Recorder> host = Add(*SceneObject::Create("host"), "host");
    Lines steps;
};

/// Says when it goes, to show that a stopped task releases what it holds.
struct Held {
    Lines& lines;
    ~Held() { lines.push_back("released"); }
};

Task Say(Lines& lines, std::string text, int times) {
    for (int i = 0; i < times; ++i) {
        lines.push_back(text + std::to_string(i));
        co_await NextFrame();
    }
}

TEST_F(TaskTest, RunsAtOnceToItsFirstWaitAndThenOnceAFrame) {
    const TaskHandle handle = host->StartTask(Say(steps, "a", 2));
    EXPECT_THAT(steps, ElementsAre("a0"));
    app.Step();
    EXPECT_THAT(steps, ElementsAre("a0", "a1"));
    EXPECT_TRUE(handle.Running());
    app.Step();
    EXPECT_FALSE(handle.Running());
}

Task StartInner(Lines& lines, Component& host) {
    lines.push_back("outer");
    host.StartTask(Say(lines, "inner", 2));
    co_await NextFrame();
    lines.push_back("outer again");
}

TEST_F(TaskTest, ResumesInTheOrderOfSuspending) {
    host->StartTask(StartInner(steps, *host));
    app.Step();
    // The inner one suspended first, although it started later.
    EXPECT_THAT(steps, ElementsAre("outer", "inner0", "inner1", "outer again"));
}

Task WaitSeconds(Lines& lines) {
    co_await Seconds(1);
    lines.push_back("second");
    co_await EndOfFrame();
    lines.push_back("frame's end");
}

TEST_F(TaskTest, WaitsForGameTimeAndForTheFramesEnd) {
    host->StartTask(WaitSeconds(steps));
    app.Step(0.25);
    app.Step(0.25);
    app.Step(0.25);
    EXPECT_THAT(steps, ElementsAre());
    app.Step(0.25);
    EXPECT_THAT(steps, ElementsAre("second", "frame's end"));
}

Task WaitAtMost(Lines& lines, std::shared_ptr<bool> ready) {
    const auto condition = [ready] { return *ready; };
    co_await Until(condition, 1);
    lines.push_back(*ready ? "ready" : "too late");
}

TEST_F(TaskTest, WaitsForAConditionButNotForEver) {
    const auto never = std::make_shared<bool>(), soon = std::make_shared<bool>();
    host->StartTask(WaitAtMost(steps, never));
    host->StartTask(WaitAtMost(steps, soon));
    app.Step(0.5);
    EXPECT_THAT(steps, ElementsAre());
    *soon = true;
    app.Step(0.25);
    EXPECT_THAT(steps, ElementsAre("ready"));
    app.Step(0.25);
    EXPECT_THAT(steps, ElementsAre("ready", "too late"));
}

struct Gate : WaitStep {
    bool open = false;
    bool KeepWaiting() override { return !open; }
};

Task Fail() {
    co_await NextFrame();
    throw std::runtime_error("no tea");
}
Task Pass(Lines& lines, std::shared_ptr<Gate> gate) {
    co_await gate;
    lines.push_back("through");
    co_await Fail();
}
Task Catch(Lines& lines, std::shared_ptr<Gate> gate) {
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
    app.Step();
    EXPECT_THAT(steps, ElementsAre());
    gate->open = true;
    app.Step();
    app.Step();
    EXPECT_THAT(steps, ElementsAre("through", "no tea"));
    EXPECT_FALSE(handle.Running());
    ASSERT_EQ(log.size(), 1u);
    EXPECT_THAT(log[0], HasSubstr("for the log"));
}

Task StopItself(Lines& lines, TaskHandle& own, Component& host) {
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
    app.Step();
    EXPECT_THAT(steps, ElementsAre("runs on", "released"));
    app.Step();
    EXPECT_EQ(steps.size(), 2u);
}

Task KeepOwnHandle(std::shared_ptr<TaskHandle>) { co_await NextFrame(); }

TEST_F(TaskTest, MayHoldTheLastHandleOfItself) {
    auto own = std::make_shared<TaskHandle>();
    const std::weak_ptr held = own;
    *own = host->StartTask(KeepOwnHandle(own));
    own.reset();
    EXPECT_FALSE(held.expired());
    app.Step();
    EXPECT_TRUE(held.expired());
}

Task Hold(Lines& lines, Task inner) {
    const Held held{lines};
    co_await std::move(inner);
}

TEST_F(TaskTest, EndsWithItsObjectButNotWithItsComponentsFlag) {
    const TaskHandle handle = host->StartTask(Hold(steps, Say(steps, "a", 100)));
    host->SetEnabled(false);
    app.Step();
    EXPECT_TRUE(handle.Running());
    host->Owner().SetActive(false);
    EXPECT_FALSE(handle.Running());
    EXPECT_EQ(steps.back(), "released");
    EXPECT_FALSE(host->StartTask(Say(steps, "b", 1)).Running());

    host->Owner().SetActive(true);
    const TaskHandle second = host->StartTask(Say(steps, "c", 100));
    host->Owner().Destroy();
    EXPECT_FALSE(second.Running());
    app.Step();
}

}  // namespace engine::test
