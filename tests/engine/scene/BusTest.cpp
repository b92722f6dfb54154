#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

/// Before each test, there are no subscriptions.
class BusTest : public SceneTest {
protected:
    /// Returns a handler that adds a line to `heard` for each message: its own name and the message's text,
    /// such as "ann:hello". If the payload isn't a text, the line ends with "-".
    MessageBus::Handler MakeHandler(std::string name) {
        return [this, name](const Message& message) {
            const auto* text = message.payload.Get<std::string>();
            heard.push_back(name + ":" + (text ? *text : "-"));
        };
    }
    /// Returns a function that adds this text to `heard`.
    std::function<void()> MakeAction(std::string text) {
        return [this, text] { heard.push_back(text); };
    }

    Lines heard;
};

TEST_F(BusTest, SubscriptionStartsInTheNextFrameUnlessItIsImmediate) {
    const auto now = MakeHandler("now"), later = MakeHandler("later");
    app.bus.Subscribe("tea", now, true);
    app.bus.Subscribe("tea", now, true);  // doesn't add the handler again
    app.bus.Subscribe("tea", later);

    app.bus.Post("tea", "green");
    app.RunFrame();
    app.bus.Post("tea", 7);
    EXPECT_THAT(heard, ElementsAre("now:green", "now:-", "later:-"));
}

TEST_F(BusTest, SubscribingAgainCancelsAnUnsubscriptionThatIsNotImmediate) {
    const auto now = MakeHandler("now"), later = MakeHandler("later");
    app.bus.Subscribe("tea", now, true);
    app.bus.Subscribe("tea", later, true);

    // The first handler leaves at once, the second one only in the next frame.
    app.bus.Unsubscribe("tea", now, true);
    app.bus.Unsubscribe("tea", later);
    app.bus.Post("tea");
    EXPECT_THAT(heard, ElementsAre("later:-"));

    app.bus.Subscribe("tea", later);
    app.RunFrame();
    app.bus.Post("tea");
    EXPECT_THAT(heard, ElementsAre("later:-", "later:-"));
}

TEST_F(BusTest, HandlerThatChangesSubscriptionsAndThrowsDoesNotDisturbThePost) {
    const MessageBus::Handler second = MakeHandler("second");
    app.bus.Subscribe(
        "tea",
        [&](const Message&) {
            // These changes affect only later posts.
            app.bus.Unsubscribe("tea", second, true);
            app.bus.Subscribe("tea", MakeHandler("third"), true);
            app.bus.Post("cake", "nested");
            throw std::runtime_error("spilled");
        },
        true);
    app.bus.Subscribe("tea", second, true);
    app.bus.Subscribe("cake", MakeHandler("cake"), true);

    app.bus.Post("tea");
    EXPECT_THAT(heard, ElementsAre("cake:nested", "second:-"));
    ASSERT_EQ(log.size(), 1u);
    EXPECT_THAT(log[0], HasSubstr("spilled"));
}

TEST_F(BusTest, DelayedMessageArrivesAfterItsDelay) {
    app.bus.Subscribe("tea", MakeHandler("all"), true);
    app.bus.Post("tea", "late", /*delay=*/1);

    app.RunFrame(0.5);
    EXPECT_THAT(heard, ElementsAre());
    app.RunFrame(0.5);
    EXPECT_THAT(heard, ElementsAre("all:late"));
}

TEST_F(BusTest, HandlerWithAFilterOnlyGetsMessagesWithTheSameFilter) {
    app.bus.Subscribe("tea", MakeHandler("all"), true);
    app.bus.Subscribe("tea", MakeHandler("ann"), true, /*filter=*/"ann");

    app.bus.Post("tea", "for all");
    app.bus.Post("tea", "hers", /*delay=*/0, /*filter=*/"ann");
    EXPECT_THAT(heard, ElementsAre("all:for all", "all:hers", "ann:hers"));
}

TEST_F(BusTest, HandlerOfARemovedComponentGetsNoMessages) {
    Recorder* owner = Add(*SceneObject::Create("owner"), "owner");
    app.bus.Subscribe("tea", {owner, [&](const Message&) { heard.push_back("owner"); }}, true);
    app.bus.Subscribe("tea", MakeHandler("all"), true);

    app.bus.Post("tea", "late", /*delay=*/1);
    owner->Remove();
    app.RunFrame(1);
    app.bus.Post("tea");
    EXPECT_THAT(heard, ElementsAre("all:late", "all:-"));
}

TEST_F(BusTest, HandlersOfRemovedComponentsAreDestroyed) {
    // Each handler holds a copy of this pointer, so use_count() is the number of handlers that exist, plus 1.
    const auto held = std::make_shared<int>();
    const auto subscribeNewComponent = [&] {
        Recorder* owner = Add(*SceneObject::Create("owner"), "owner");
        app.bus.Subscribe("tea", {owner, [held](const Message&) {}}, true);
        return owner;
    };

    // Without any post, new subscriptions make the bus destroy old handlers. It may still hold a few.
    for (int i = 0; i < 1000; ++i) subscribeNewComponent()->Remove();
    EXPECT_LT(held.use_count(), 10);

    // After a post, the next frame destroys all of them.
    subscribeNewComponent()->Remove();
    app.bus.Post("tea");
    app.RunFrame();
    EXPECT_EQ(held.use_count(), 1);
}

// --- Topics with a payload type

struct Drink {
    std::string name;
};
struct Tea : Drink {};

/// Before each test, there is a handler for each of the three topics. It adds the payload to `heard`.
class TypedTopicTest : public BusTest {
protected:
    TypedTopicTest() {
        app.bus.Subscribe(
            Served, [this](const std::shared_ptr<Drink>& drink) { heard.push_back(drink->name); }, true);
        app.bus.Subscribe(Cups, onCups, true);
        app.bus.Subscribe(
            Closing, [this] { heard.push_back("closing"); }, true);
        tea->name = "green";
    }

    static constexpr Topic<std::shared_ptr<Drink>> Served{"served"};
    static constexpr Topic<int32_t> Cups{"cups"};
    static constexpr Topic<> Closing{"closing"};
    const Topic<int32_t>::Handler onCups = [this](int32_t number) { heard.push_back(ToText(number)); };
    const std::shared_ptr<Tea> tea = std::make_shared<Tea>();
};

TEST_F(TypedTopicTest, HandlersGetThePayloadItselfUntilTheyUnsubscribe) {
    app.bus.Post(Served, tea);
    app.bus.Post(Cups, 3);
    app.bus.Post(Closing);
    EXPECT_THAT(heard, ElementsAre("green", "3", "closing"));

    app.bus.Unsubscribe(Cups, onCups, true);
    app.bus.Post(Cups, 5);
    EXPECT_EQ(heard.size(), 3u);
    EXPECT_THAT(log, ElementsAre());
}

TEST_F(TypedTopicTest, HandlersAcceptSimilarPayloadsThatArePostedByName) {
    // Other code may post with the topic's text instead of its constant, and may send a similar type, such as
    // a derived class or another integer type.
    app.bus.Post("served", tea);
    app.bus.Post("cups", uint64_t{4});
    EXPECT_THAT(heard, ElementsAre("green", "4"));
    EXPECT_THAT(log, ElementsAre());
}

TEST_F(TypedTopicTest, UnsuitablePayloadsAreLoggedAndNotDelivered) {
    app.bus.Post("served", "black");
    app.bus.Post("served", std::make_shared<std::string>("black"));
    app.bus.Post("cups");
    app.bus.Post("cups", 3000000000u);  // too large for an int32_t, which is logged in two lines

    EXPECT_THAT(heard, ElementsAre());
    EXPECT_THAT(log, ElementsAre(AllOf(HasSubstr("\"served\""), HasSubstr("string"), HasSubstr("test.Drink")),
                                 HasSubstr("\"served\""), HasSubstr("\"cups\" contains nothing"),
                                 AllOf(HasSubstr("unsigned int"), HasSubstr(" int")), HasSubstr("\"cups\"")));
}

// --- The queue of the main thread

TEST_F(BusTest, QueuedActionsRunInOrderOnceTheyAreDueUntilTheApplicationQuits) {
    app.queue.Queue(MakeAction("delayed"), /*delay=*/2);
    app.queue.Queue([&] {
        app.queue.Queue(MakeAction("next frame"));
        throw std::runtime_error("lost");  // the others still run
    });
    app.queue.Queue(MakeAction("same frame"));
    app.queue.Queue(MakeAction("due already"), /*delay=*/-1);

    app.RunFrame(1);
    EXPECT_THAT(heard, ElementsAre("same frame", "due already"));
    app.RunFrame(1);
    EXPECT_THAT(heard, ElementsAre("same frame", "due already", "next frame", "delayed"));

    app.Quit();
    app.queue.Queue(MakeAction("too late"));
    app.RunFrame();
    EXPECT_EQ(heard.size(), 4u);
}

// --- Tweens

TEST_F(BusTest, SequenceMovesItsTargetAndThenCallsItsActions) {
    Transform* transform = &SceneObject::Create("object")->Transform();
    app.tweens.Start(Sequence()
                         .Append(Tween::Move(transform, 1, {10, 0, 0}))
                         .AppendParallel(Tween::TurnLocal(transform, 0.5, Quaternion::Euler({0, 90, 0})))
                         .Append(Tween::Call([&] { heard.push_back("there"); }))
                         .OnComplete([&] { heard.push_back("complete"); }));

    // A quarter of the way, and half of the turn
    app.RunFrame(0.25);
    EXPECT_NEAR(transform->Position().x, 2.5f, 1e-3);
    EXPECT_NEAR(transform->LocalEuler().y, 45, 1e-2);

    app.RunFrame(0.75);
    EXPECT_EQ(transform->Position().x, 10);
    EXPECT_THAT(heard, ElementsAre("there", "complete"));
}

TEST_F(BusTest, SequenceEndsWithoutItsLastActionWhenItsTargetIsDestroyed) {
    SceneObject* object = SceneObject::Create("object");
    Sequence move;
    move.Append(Tween::Move(&object->Transform(), 1, {10, 0, 0}));
    move.OnComplete([&] { heard.push_back("no"); });
    const TweenHandle dying = app.tweens.Start(std::move(move));

    object->Destroy();
    for (int i = 0; i < 20; ++i) app.RunFrame(0.25);
    EXPECT_FALSE(dying.Running());
    EXPECT_THAT(heard, ElementsAre());
}

TEST_F(BusTest, RepeatedCallEndsAfterItsLastTimeOrWhenItIsStoppedOrUsesADestroyedObject) {
    constexpr int Endlessly = -1;

    // Three times, although each one fails
    int failures = 0;
    app.tweens.Repeat(nullptr, 0.5, 0.5, 3, [&] {
        ++failures;
        throw std::runtime_error("no answer");
    });
    // Until it stops itself
    int ticks = 0;
    TweenHandle ticking;
    ticking = app.tweens.Repeat(nullptr, 0.5, 0.5, Endlessly, [&] {
        if (++ticks == 3) ticking.Stop();
    });
    // Until it uses an object that doesn't exist any more
    int uses = 0;
    const Ref<SceneObject> gone = SceneObject::Create("object");
    gone->Destroy();
    app.tweens.Repeat(nullptr, 0.5, 0.5, Endlessly, [&] {
        ++uses;
        gone->SetActive(false);
    });

    for (int i = 0; i < 20; ++i) app.RunFrame(0.25);
    EXPECT_EQ(failures, 3);
    EXPECT_EQ(ticks, 3);
    EXPECT_EQ(uses, 1);
}

}  // namespace engine::test
