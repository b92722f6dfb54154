#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

class BusTest : public SceneTest {
protected:
    MessageBus::Handler Note(std::string name) {
        return [this, name](const Message& message) {
            const auto* text = message.payload.Get<std::string>();
            heard.push_back(name + ":" + (text ? *text : "-"));
        };
    }
    Lines heard;
};

TEST_F(BusTest, SubscriptionsCountFromTheNextStepUnlessImmediate) {
    const auto now = Note("now"), later = Note("later");
    app.bus.Subscribe("tea", now, true);
    app.bus.Subscribe("tea", now, true);
    app.bus.Subscribe("tea", later);
    app.bus.Post("tea", "green");
    app.RunFrame();
    app.bus.Post("tea", 7);
    EXPECT_THAT(heard, ElementsAre("now:green", "now:-", "later:-"));

    heard.clear();
    app.bus.Unsubscribe("tea", now, true);
    app.bus.Unsubscribe("tea", later);
    app.bus.Post("tea");
    // Subscribing again before the next step cancels Unsubscribe().
    app.bus.Subscribe("tea", later);
    app.RunFrame();
    app.bus.Post("tea");
    EXPECT_THAT(heard, ElementsAre("later:-", "later:-"));
}

TEST_F(BusTest, APostWorksOnItsOwnListAndOutlivesErrors) {
    MessageBus::Handler second = Note("second");
    app.bus.Subscribe(
        "tea",
        [&](const Message&) {
            app.bus.Unsubscribe("tea", second, true);
            app.bus.Subscribe("tea", Note("third"), true);
            app.bus.Post("cake", "nested");
            throw std::runtime_error("spilled");
        },
        true);
    app.bus.Subscribe("tea", second, true);
    app.bus.Subscribe("cake", Note("cake"), true);
    app.bus.Post("tea");
    EXPECT_THAT(heard, ElementsAre("cake:nested", "second:-"));
    ASSERT_EQ(log.size(), 1u);
    EXPECT_THAT(log[0], HasSubstr("spilled"));
}

TEST_F(BusTest, DelayedPostsAndFiltersAndOwners) {
    app.bus.Subscribe("tea", Note("all"), true);
    app.bus.Subscribe("tea", Note("ann"), true, "ann");
    Recorder* owner = Add(*SceneObject::Create("owner"), "owner");
    app.bus.Subscribe("tea", {owner, [&](const Message&) { heard.push_back("owner"); }}, true);
    app.bus.Post("tea", "late", 1);
    owner->Remove();
    app.RunFrame(0.5);
    EXPECT_THAT(heard, ElementsAre());
    app.RunFrame(0.5);
    app.bus.Post("tea", "hers", 0, "ann");
    EXPECT_THAT(heard, ElementsAre("all:late", "all:hers", "ann:hers"));
}

TEST_F(BusTest, HandlersOfDestroyedOwnersLeave) {
    const auto held = std::make_shared<int>();
    const auto subscribe = [&] {
        Recorder* owner = Add(*SceneObject::Create("owner"), "owner");
        app.bus.Subscribe("tea", {owner, [held](const Message&) {}}, true);
        return owner;
    };
    for (int i = 0; i < 1000; ++i) subscribe()->Remove();
    EXPECT_LT(held.use_count(), 10) << "nothing was ever posted";

    Recorder* last = subscribe();
    last->Remove();
    app.bus.Post("tea");
    app.RunFrame();
    EXPECT_EQ(held.use_count(), 1);
}

struct Drink {
    std::string name;
};
struct Tea : Drink {};

TEST_F(BusTest, TypedTopicsBringTheValueItself) {
    constexpr Topic<std::shared_ptr<Drink>> served{"served"};
    constexpr Topic<int32_t> cups{"cups"};
    constexpr Topic<> closing{"closing"};
    const Topic<int32_t>::Handler count = [&](int32_t number) { heard.push_back(ToText(number)); };
    app.bus.Subscribe(
        served, [&](const std::shared_ptr<Drink>& drink) { heard.push_back(drink->name); }, true);
    app.bus.Subscribe(cups, count, true);
    app.bus.Subscribe(
        closing, [&] { heard.push_back("closing"); }, true);

    const auto tea = std::make_shared<Tea>();
    tea->name = "green";
    app.bus.Post(served, tea);
    app.bus.Post(cups, 3);
    app.bus.Post(closing);
    // Other code may post with the topic's text instead of its constant, and may send a similar type, such as
    // another integer type.
    app.bus.Post("served", tea);
    app.bus.Post("cups", uint64_t{4});
    EXPECT_THAT(heard, ElementsAre("green", "3", "closing", "green", "4"));
    EXPECT_THAT(log, ElementsAre());

    heard.clear();
    app.bus.Post("served", "black");
    app.bus.Post("served", std::make_shared<std::string>("black"));
    app.bus.Post("cups");
    app.bus.Post("cups", 3000000000u);
    app.bus.Unsubscribe(cups, count, true);
    app.bus.Post(cups, 5);
    EXPECT_THAT(heard, ElementsAre());
    EXPECT_THAT(log, ElementsAre(AllOf(HasSubstr("\"served\""), HasSubstr("string"), HasSubstr("test.Drink")),
                                 HasSubstr("\"served\""), HasSubstr("\"cups\" contains nothing"),
                                 AllOf(HasSubstr("unsigned int"), HasSubstr(" int")), HasSubstr("\"cups\"")));
}

TEST_F(BusTest, TheMainThreadQueueRunsInOrderAndSurvivesErrors) {
    const auto say = [&](const char* text) { return [&, text] { heard.push_back(text); }; };
    app.queue.Queue(say("delayed"), 2);
    app.queue.Queue([&] {
        app.queue.Queue(say("next frame"));
        throw std::runtime_error("lost");
    });
    app.queue.Queue(say("same frame"));
    app.queue.Queue(say("due already"), -1);
    app.RunFrame(1);
    EXPECT_THAT(heard, ElementsAre("same frame", "due already"));
    app.RunFrame(1);
    EXPECT_THAT(heard, ElementsAre("same frame", "due already", "next frame", "delayed"));
    app.Quit();
    app.queue.Queue(say("too late"));
    app.RunFrame();
    EXPECT_EQ(heard.size(), 4u);
}

TEST_F(BusTest, TweensReachTheirEndsAndDieWithTheirTargets) {
    SceneObject* object = SceneObject::Create("object");
    Transform* transform = &object->Transform();
    app.tweens.Start(Sequence()
                         .Append(Tween::Move(transform, 1, {10, 0, 0}))
                         .AppendParallel(Tween::TurnLocal(transform, 0.5, Quaternion::Euler({0, 90, 0})))
                         .Append(Tween::Call([&] { heard.push_back("there"); }))
                         .OnComplete([&] { heard.push_back("complete"); }));
    app.RunFrame(0.25);
    EXPECT_NEAR(transform->Position().x, 2.5f, 1e-3);
    EXPECT_NEAR(transform->LocalEuler().y, 45, 1e-2);
    app.RunFrame(0.75);
    EXPECT_EQ(transform->Position().x, 10);
    EXPECT_THAT(heard, ElementsAre("there", "complete"));

    heard.clear();
    TweenHandle ticks;
    int count = 0;
    ticks = app.tweens.Repeat(nullptr, 0.5, 0.5, -1, [&] {
        if (++count == 3) ticks.Stop();
    });
    TweenHandle dying = app.tweens.Start(
        Sequence().Append(Tween::Move(transform, 1, {})).OnComplete([&] { heard.push_back("no"); }));
    object->Destroy();
    for (int i = 0; i < 20; ++i) app.RunFrame(0.25);
    EXPECT_EQ(count, 3);
    EXPECT_FALSE(dying.Running());
    EXPECT_THAT(heard, ElementsAre());
}

TEST_F(BusTest, ARepeatedCallOutlivesItsErrorsButNotItsObject) {
    int failures = 0, looks = 0;
    app.tweens.Repeat(nullptr, 0.5, 0.5, 3, [&] {
        ++failures;
        throw std::runtime_error("no answer");
    });
    const Ref<SceneObject> gone = SceneObject::Create("object");
    gone->Destroy();
    app.tweens.Repeat(nullptr, 0.5, 0.5, -1, [&] {
        ++looks;
        gone->SetActive(false);
    });
    for (int i = 0; i < 20; ++i) app.RunFrame(0.25);
    EXPECT_EQ(failures, 3);
    EXPECT_EQ(looks, 1);
}

}  // namespace engine::test
