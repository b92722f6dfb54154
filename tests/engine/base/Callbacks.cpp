#include <gmock/gmock.h>

#include <atomic>
#include <thread>
#include <unordered_map>

#include "engine/base/Asset.h"
#include "engine/base/Errors.h"
#include "engine/base/Event.h"

namespace engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Lamp : Object {
    ~Lamp() override = default;
    void AddValue(int value) { values.push_back(value); }
    void RemoveValue(int value) { std::erase(values, value); }
    int CountValues() const { return static_cast<int>(values.size()); }
    using Object::InvalidateRefs;
    std::vector<int> values;
};

/// Collects the log's lines as long as this object exists.
struct LogLines {
    LogLines() {
        before =
            Logger::Shared().SetSink([this](Severity, std::string_view line) { lines.emplace_back(line); });
    }
    ~LogLines() { Logger::Shared().SetSink(before); }
    std::vector<std::string> lines;
    Logger::Sink before;
};

TEST(Ref, RefToDestroyedObjectIsNullButKeepsItsId) {
    auto lamp = std::make_unique<Lamp>();
    const int id = lamp->InstanceId();
    const Ref<Lamp> ref(lamp.get());
    const Ref<Object> objectRef = ref;
    const std::unordered_map<Ref<Object>, std::string> names{{objectRef, "old lamp"}};

    // An object ends in two steps: its Refs become null, and later its memory is freed.
    lamp->InvalidateRefs();
    EXPECT_FALSE(ref);
    EXPECT_TRUE(ref == nullptr);
    lamp.reset();

    // A new object may get the same memory. Still, no old Ref refers to it.
    const auto newLamp = std::make_unique<Lamp>();
    EXPECT_EQ(objectRef.Get(), nullptr);
    EXPECT_FALSE(ref == newLamp.get());
    EXPECT_NE(newLamp->InstanceId(), id);

    // Maps compare Refs by their id, so they still find the entry of the destroyed object.
    EXPECT_EQ(ref.Id(), id);
    EXPECT_EQ(names.at(ref), "old lamp");

    EXPECT_TRUE(ref.WasSet());
    EXPECT_FALSE(Ref<Lamp>().WasSet());
}

/// Returns the text of the EmptyReferenceError that `use` throws, or "no error".
template <typename Use>
std::string ErrorOf(Use&& use) {
    try {
        use();
        return "no error";
    } catch (const EmptyReferenceError& error) {
        return error.what();
    }
}

TEST(EmptyReferenceError, NamesTheTypeOfTheNullReference) {
    // A Ref to an interface of a destroyed object
    struct Shining {
        virtual ~Shining() = default;
        virtual int Watts() const = 0;
    };
    struct Bulb final : Lamp, Shining {
        int Watts() const override { return 40; }
    };
    auto bulb = std::make_unique<Bulb>();
    const Ref<Shining> shining(bulb.get());
    EXPECT_EQ(shining->Watts(), 40);
    EXPECT_EQ(shining, bulb.get());
    bulb.reset();
    EXPECT_THAT(ErrorOf([&] { return shining->Watts(); }), HasSubstr("Shining"));

    // A look-up that has found nothing
    const Maybe<Lamp> notFound;
    EXPECT_THAT(ErrorOf([&] { notFound->AddValue(1); }), HasSubstr("Lamp"));

    // The handle of a destroyed asset
    Asset<std::string> text = Asset<std::string>::Make("tea");
    text.Destroy();
    EXPECT_THAT(ErrorOf([&] { return text->size(); }), HasSubstr("string"));
}

TEST(Delegate, DelegatesOfTheSameMethodAndObjectAreEqual) {
    Lamp a, b;
    const Delegate<void(int)> addToA(&a, &Lamp::AddValue);

    EXPECT_TRUE(addToA == Delegate<void(int)>(&a, &Lamp::AddValue));
    EXPECT_FALSE(addToA == Delegate<void(int)>(&b, &Lamp::AddValue));
    EXPECT_FALSE(addToA == Delegate<void(int)>(&a, &Lamp::RemoveValue));
    EXPECT_FALSE(addToA == nullptr);
}

TEST(Delegate, DelegateOfALambdaEqualsOnlyItsCopies) {
    const Delegate<void(int)> lambda([](int) {}), copy = lambda;

    EXPECT_TRUE(lambda == copy);
    EXPECT_FALSE(lambda == Delegate<void(int)>([](int) {}));
}

TEST(Delegate, EmptyDelegateReturnsTheDefaultValue) { EXPECT_EQ(Delegate<int()>()(), 0); }

TEST(Delegate, DelegateOfADestroyedOwnerReturnsTheDefaultValue) {
    auto lamp = std::make_unique<Lamp>();
    lamp->AddValue(7);
    const Delegate<int()> method(lamp.get(), &Lamp::CountValues), lambda(lamp.get(), [] { return 5; });
    EXPECT_EQ(method(), 1);
    EXPECT_EQ(lambda(), 5);

    lamp.reset();

    EXPECT_EQ(method(), 0);
    EXPECT_EQ(lambda(), 0);
    EXPECT_TRUE(method.Expired());
    EXPECT_TRUE(lambda.Expired());
}

TEST(Delegate, DelegateKeepsASharedOwnerAliveDuringTheCall) {
    auto text = std::make_shared<std::string>("tea");
    const Delegate<size_t()> length(text, [&text, owner = text.get()] {
        text.reset();  // the last pointer outside the delegate
        return owner->size();
    });

    EXPECT_EQ(length(), 3u);

    // The text was destroyed after that call.
    EXPECT_TRUE(length.Expired());
    EXPECT_EQ(length(), 0u);
}

TEST(Event, HandlerIsRemovedOnceItsOwnerIsDestroyed) {
    Event<> event;
    int calls = 0;
    auto lamp = std::make_unique<Lamp>();
    event += [&] { ++calls; };  // has no owner
    event += {lamp.get(), [&] { ++calls; }};

    lamp.reset();
    event.Raise();

    EXPECT_EQ(calls, 1);
    EXPECT_EQ(event.Count(), 1u);
}

TEST(Event, HandlersOfDestroyedOwnersDontPileUpInAnEventThatIsNeverRaised) {
    Event<> event;

    // Each owner is destroyed as soon as its handler has been added.
    for (int i = 0; i < 1000; ++i) event += {std::make_shared<int>(), [] {}};

    EXPECT_LT(event.Count(), 10u);
}

TEST(Event, HandlersAreCalledInOrderUntilTheyAreRemovedOrReplaced) {
    std::string calls;
    const Delegate<void()> a([&] { calls += 'a'; }), b([&] { calls += 'b'; });
    Event<> event;
    event += a;
    event += b;
    event += a;
    event += nullptr;  // adds nothing

    event -= a;      // removes the one that was added last
    event -= [] {};  // removes nothing, because it's a new handler
    event.Raise();
    EXPECT_EQ(calls, "ab");

    event = b;  // replaces all handlers
    calls.clear();
    event.Raise();
    EXPECT_EQ(calls, "b");

    event.Clear();
    calls.clear();
    event.Raise();
    EXPECT_EQ(calls, "");
}

TEST(Event, ChangesDuringARaiseTakeEffectInTheNextOne) {
    std::vector<std::string> calls;
    Event<> event;
    const Delegate<void()> added([&] { calls.push_back("added"); });
    const Delegate<void()> removed([&] { calls.push_back("removed"); });
    event += [&] {
        calls.push_back("first");
        event += added;
        event -= removed;
    };
    event += removed;

    event.Raise();
    EXPECT_THAT(calls, ElementsAre("first", "removed"));

    calls.clear();
    event.Raise();
    EXPECT_THAT(calls, ElementsAre("first", "added"));
}

TEST(Event, RaiseCallsTheOtherHandlersAfterOneHasDestroyedTheEvent) {
    std::vector<std::string> calls;
    auto event = std::make_unique<Event<>>();
    *event += [&] { event.reset(); };
    *event += [&] { calls.push_back("late"); };

    event->Raise();

    EXPECT_THAT(calls, ElementsAre("late"));
}

TEST(Event, HandlersErrorIsLoggedByRaiseAndThrownByRaiseOrThrow) {
    int calls = 0;
    Event<> event;
    event += [] { throw std::runtime_error("broken lamp"); };
    event += [&] { ++calls; };
    LogLines log;

    event.Raise();
    EXPECT_EQ(calls, 1);
    EXPECT_THAT(log.lines, ElementsAre("Event handler: broken lamp"));

    EXPECT_THROW(event.RaiseOrThrow(), std::runtime_error);
    EXPECT_EQ(calls, 1);  // the second handler isn't called
}

TEST(Event, HandlerIsRemovedWhenItsSubscriptionIsDestroyed) {
    int keptCalls = 0, briefCalls = 0;
    Event<> event;
    const Subscription kept = event.Subscribe([&] { ++keptCalls; });
    {
        const Subscription brief = event.Subscribe([&] { ++briefCalls; });
        event.Raise();
    }

    event.Raise();

    EXPECT_EQ(keptCalls, 2);
    EXPECT_EQ(briefCalls, 1);
}

TEST(Event, ReplacedSubscriptionRemovesItsHandlerButNotFromACopyOfTheEvent) {
    Event<> event;
    Subscription subscription = event.Subscribe([] {});
    const Event<> copy = event;

    // Assigning the new subscription destroys the old one.
    subscription = event.Subscribe([] {});

    EXPECT_EQ(event.Count(), 1u);  // only the new handler
    EXPECT_EQ(copy.Count(), 1u);   // still the old handler
}

/// Passes if the last line doesn't crash.
TEST(Event, SubscriptionMayEndAfterItsEventIsDestroyed) {
    auto event = std::make_unique<Event<>>();
    Subscription subscription = event->Subscribe([] {});

    event.reset();
    subscription.End();
}

TEST(SharedEvent, MayBeChangedAndRaisedByManyThreadsAtOnce) {
    constexpr int Threads = 4, Rounds = 2000;
    std::atomic<int> commonCalls = 0, ownCalls = 0;
    SharedEvent<int> event;
    event += [&](int value) { commonCalls += value; };

    // In each round, a thread adds a handler of its own, raises the event and removes the handler.
    std::vector<std::thread> threads;
    for (int i = 0; i < Threads; ++i) {
        threads.emplace_back([&] {
            const Delegate<void(int)> own([&](int) { ++ownCalls; });
            for (int round = 0; round < Rounds; ++round) {
                event += own;
                event.Raise(1);
                event -= own;
            }
        });
    }
    for (std::thread& thread : threads) thread.join();

    EXPECT_EQ(commonCalls, Threads * Rounds);
    // A thread's handler is called by its own thread, and sometimes also by the others.
    EXPECT_GE(ownCalls, Threads * Rounds);

    EXPECT_EQ(event.Snapshot().Count(), 1u);  // only the common handler is left
}

/// Passes if Clear() doesn't block forever.
TEST(SharedEvent, HandlersDestructorMayChangeTheEvent) {
    struct ChangesEventAtEnd {
        ~ChangesEventAtEnd() { event -= nullptr; }
        SharedEvent<>& event;
    };
    SharedEvent<> event;
    event += [guard = std::make_shared<ChangesEventAtEnd>(event)] {};

    event.Clear();
}

}  // namespace
}  // namespace engine
