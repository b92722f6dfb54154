#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

/// Before each test, there are no subscriptions.
class BusTest : public SceneTest {
protected:
    /// Returns a handler that adds its name and the text of each message to `heard`, such as "ann: hello".
    MessageBus::Handler MakeHandler(std::string name) {
        return [this, name](const Message& message) {
            heard.push_back(name + ": " + *message.payload.Get<std::string>());
        };
    }

    /// For subscriptions that change at once instead of in the next frame.
    static constexpr bool Immediate = true;
    Lines heard;
};

TEST_F(BusTest, SubscriptionsChangeInTheNextFrameUnlessTheChangeIsImmediate) {
    const auto leavesNow = MakeHandler("leaves now"), leavesLater = MakeHandler("leaves later");
    app.bus.Subscribe("tea", leavesNow, Immediate);
    app.bus.Subscribe("tea", leavesLater, Immediate);

    app.bus.Unsubscribe("tea", leavesNow, Immediate);
    app.bus.Unsubscribe("tea", leavesLater);
    app.bus.Subscribe("tea", MakeHandler("joins now"), Immediate);
    app.bus.Subscribe("tea", MakeHandler("joins later"));
    app.bus.Post("tea", "green");
    EXPECT_THAT(heard, ElementsAre("leaves later: green", "joins now: green"));

    heard.clear();
    app.RunFrame();
    app.bus.Post("tea", "black");
    EXPECT_THAT(heard, ElementsAre("joins now: black", "joins later: black"));
}

TEST_F(BusTest, HandlerThatSubscribesAgainBeforeItHasLeftStaysAndIsCalledOnce) {
    const auto ann = MakeHandler("ann");
    app.bus.Subscribe("tea", ann, Immediate);
    app.bus.Unsubscribe("tea", ann);  // takes effect in the next frame
    app.bus.Subscribe("tea", ann);

    app.RunFrame();
    app.bus.Post("tea", "green");
    EXPECT_THAT(heard, ElementsAre("ann: green"));
}

TEST_F(BusTest, MessageStillReachesTheSecondHandlerIfTheFirstOneUnsubscribesItAndThrows) {
    const auto second = MakeHandler("second");
    const auto first = [&](const Message&) {
        app.bus.Unsubscribe("tea", second, Immediate);
        app.bus.Subscribe("tea", MakeHandler("third"), Immediate);  // gets only later messages
        app.bus.Post("cake", "cheese");
        throw std::runtime_error("spilled");
    };
    app.bus.Subscribe("tea", first, Immediate);
    app.bus.Subscribe("tea", second, Immediate);
    app.bus.Subscribe("cake", MakeHandler("baker"), Immediate);

    app.bus.Post("tea", "green");
    EXPECT_THAT(heard, ElementsAre("baker: cheese", "second: green"));
    EXPECT_THAT(log, ElementsAre(HasSubstr("spilled")));
}

TEST_F(BusTest, DelayedMessageArrivesAfterItsDelay) {
    app.bus.Subscribe("tea", MakeHandler("ann"), Immediate);
    app.bus.Post("tea", "green", /*delay=*/1);

    app.RunFrame(/*seconds=*/0.5);
    EXPECT_THAT(heard, ElementsAre());
    app.RunFrame(/*seconds=*/0.5);
    EXPECT_THAT(heard, ElementsAre("ann: green"));
}

TEST_F(BusTest, HandlerWithAFilterOnlyGetsMessagesWithTheSameFilter) {
    app.bus.Subscribe("tea", MakeHandler("ann"), Immediate);
    app.bus.Subscribe("tea", MakeHandler("ben"), Immediate, /*filter=*/"hot");

    app.bus.Post("tea", "green");
    app.bus.Post("tea", "black", /*delay=*/0, /*filter=*/"hot");
    EXPECT_THAT(heard, ElementsAre("ann: green", "ann: black", "ben: black"));
}

TEST_F(BusTest, HandlerOfARemovedComponentGetsNoMessages) {
    Recorder* owner = CreateRecorder("owner");
    app.bus.Subscribe("tea", {owner, MakeHandler("removed")}, Immediate);
    app.bus.Subscribe("tea", MakeHandler("ann"), Immediate);

    app.bus.Post("tea", "green", /*delay=*/1);
    owner->Remove();
    app.RunFrame(/*seconds=*/1);
    app.bus.Post("tea", "black");
    EXPECT_THAT(heard, ElementsAre("ann: green", "ann: black"));
}

TEST_F(BusTest, HandlersOfRemovedComponentsAreDestroyed) {
    const auto ownedByHandlers = std::make_shared<int>();
    const auto subscribeAndRemoveComponent = [&] {
        Recorder* component = CreateRecorder("component");
        app.bus.Subscribe("tea", {component, [ownedByHandlers](const Message&) {}}, Immediate);
        component->Remove();
    };

    // New subscriptions make the bus destroy most of the old handlers.
    for (int i = 0; i < 1000; ++i) subscribeAndRemoveComponent();
    EXPECT_LT(ownedByHandlers.use_count(), 10);

    // The frame after a message destroys the others.
    app.bus.Post("tea");
    app.RunFrame();
    EXPECT_EQ(ownedByHandlers.use_count(), 1);  // only this test still has the pointer
}

// --- Topics with a payload type

struct Drink {
    std::string name;
};
struct Tea : Drink {};

class TypedTopicTest : public BusTest {
protected:
    /// Adds a handler to each of the three topics. It writes the payload to `heard`.
    void SubscribeToAllTopics() {
        const auto onServed = [this](const std::shared_ptr<Drink>& drink) { heard.push_back(drink->name); };
        const auto onClosing = [this] { heard.push_back("closing"); };
        app.bus.Subscribe(Served, onServed, Immediate);
        app.bus.Subscribe(Cups, onCups, Immediate);
        app.bus.Subscribe(Closing, onClosing, Immediate);
    }

    static constexpr Topic<std::shared_ptr<Drink>> Served{"served"};
    static constexpr Topic<int32_t> Cups{"cups"};
    static constexpr Topic<> Closing{"closing"};
    const Topic<int32_t>::Handler onCups = [this](int32_t count) {
        heard.push_back(ToText(count) + " cups");
    };
    const std::shared_ptr<Tea> greenTea = std::make_shared<Tea>(Tea{{"green tea"}});
};

TEST_F(TypedTopicTest, HandlersGetThePayloadItselfUntilTheyUnsubscribe) {
    SubscribeToAllTopics();
    app.bus.Post(Served, greenTea);
    app.bus.Post(Cups, 3);
    app.bus.Post(Closing);  // has no payload
    EXPECT_THAT(heard, ElementsAre("green tea", "3 cups", "closing"));

    app.bus.Unsubscribe(Cups, onCups, Immediate);
    app.bus.Post(Cups, 5);
    EXPECT_EQ(heard.size(), 3u);
    EXPECT_THAT(log, ElementsAre());
}

TEST_F(TypedTopicTest, HandlersAcceptDerivedClassesAndOtherNumberTypesFromPostsByName) {
    SubscribeToAllTopics();
    app.bus.Post("served", greenTea);   // a Tea for a handler that takes a Drink
    app.bus.Post("cups", uint64_t{4});  // for a handler that takes an int32_t
    EXPECT_THAT(heard, ElementsAre("green tea", "4 cups"));
    EXPECT_THAT(log, ElementsAre());
}

TEST_F(TypedTopicTest, PayloadThatDoesNotFitIsLoggedAndNotDelivered) {
    SubscribeToAllTopics();
    // The handler of "served" takes a Drink, and that of "cups" an int32_t.
    app.bus.Post("served", "black");
    app.bus.Post("served", std::make_shared<std::string>("black"));
    app.bus.Post("cups");
    app.bus.Post("cups", 3000000000u);  // too large: logged in two lines
    EXPECT_THAT(log, ElementsAre(AllOf(HasSubstr("\"served\""), HasSubstr("string"), HasSubstr("test.Drink")),
                                 HasSubstr("\"served\""), HasSubstr("\"cups\" contains nothing"),
                                 AllOf(HasSubstr("unsigned int"), HasSubstr(" int")), HasSubstr("\"cups\"")));
    EXPECT_THAT(heard, ElementsAre());
    EXPECT_EQ(Payload(7).Get<std::string>(), nullptr);  // for handlers that read the payload themselves
}

// --- The queue of the main thread

TEST_F(BusTest, QueuedActionsRunInOrderOnceTheyAreDueUntilTheApplicationQuits) {
    Lines done;
    const auto write = [&done](const char* text) { return [&done, text] { done.push_back(text); }; };
    app.queue.Queue(write("after 2 seconds"), /*delay=*/2);
    app.queue.Queue([&] {
        app.queue.Queue(write("queued by an action"));
        throw std::runtime_error("lost");  // the others still run
    });
    app.queue.Queue(write("without delay"));
    app.queue.Queue(write("overdue"), /*delay=*/-1);

    app.RunFrame(/*seconds=*/1);
    EXPECT_THAT(done, ElementsAre("without delay", "overdue"));
    app.RunFrame(/*seconds=*/1);
    EXPECT_THAT(done, ElementsAre("without delay", "overdue", "queued by an action", "after 2 seconds"));

    app.Quit();
    app.queue.Queue(write("after the end"));
    app.RunFrame();
    EXPECT_EQ(done.size(), 4u);
}

// --- Tweens

TEST_F(BusTest, SequenceMovesItsTargetAndThenCallsItsActions) {
    Lines actions;
    Transform* transform = &SceneObject::Create("object")->Transform();
    app.tweens.Start(
        Sequence()
            .Append(Tween::Move(transform, /*seconds=*/1, {10, 0, 0}))
            .AppendParallel(Tween::TurnLocal(transform, /*seconds=*/0.5, Quaternion::Euler({0, 90, 0})))
            .Append(Tween::Call([&] { actions.push_back("call"); }))
            .OnComplete([&] { actions.push_back("complete"); }));

    // A quarter of the way, and half of the turn
    app.RunFrame(/*seconds=*/0.25);
    EXPECT_NEAR(transform->Position().x, 2.5f, 1e-3);
    EXPECT_NEAR(transform->LocalEuler().y, 45, 1e-2);

    app.RunFrame(/*seconds=*/0.75);
    EXPECT_EQ(transform->Position().x, 10);
    EXPECT_THAT(actions, ElementsAre("call", "complete"));
}

TEST_F(BusTest, SequenceEndsWithoutItsLastActionWhenItsTargetIsDestroyed) {
    SceneObject* target = SceneObject::Create("target");
    bool completed = false;
    const TweenHandle move = app.tweens.Start(
        Sequence().Append(Tween::Move(&target->Transform(), /*seconds=*/1, {})).OnComplete([&] {
            completed = true;
        }));
    target->Destroy();
    for (int i = 0; i < 20; ++i) app.RunFrame(/*seconds=*/0.25);
    EXPECT_FALSE(move.Running());
    EXPECT_FALSE(completed);
}

TEST_F(BusTest, RepeatedCallEndsAfterItsLastTimeOrWhenItIsStoppedOrUsesADestroyedObject) {
    const auto callEveryHalfSecond = [&](int times, std::function<void()> action) {
        return app.tweens.Repeat(/*owner=*/nullptr, /*delay=*/0.5, /*period=*/0.5, times, std::move(action));
    };
    constexpr int Endlessly = -1;

    int failures = 0;
    callEveryHalfSecond(/*times=*/4, [&] {
        ++failures;
        throw std::runtime_error("no answer");  // doesn't end the calls
    });

    int callsUntilStop = 0;
    TweenHandle stopped;
    stopped = callEveryHalfSecond(Endlessly, [&] {
        if (++callsUntilStop == 3) stopped.Stop();
    });

    int usesOfDestroyed = 0;
    const Ref<SceneObject> destroyed = SceneObject::Create("object");
    destroyed->Destroy();
    callEveryHalfSecond(Endlessly, [&] {
        ++usesOfDestroyed;
        destroyed->SetActive(false);  // throws, which does end the calls
    });

    for (int i = 0; i < 20; ++i) app.RunFrame(/*seconds=*/0.25);
    EXPECT_EQ(failures, 4);
    EXPECT_EQ(callsUntilStop, 3);
    EXPECT_EQ(usesOfDestroyed, 1);
}

}  // namespace engine::test
