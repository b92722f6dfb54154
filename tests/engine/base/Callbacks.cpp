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
using testing::IsEmpty;

struct Lamp : Object {
    ~Lamp() override = default;
    void Note(int value) { values.push_back(value); }
    int Count() const { return static_cast<int>(values.size()); }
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
    auto first = std::make_unique<Lamp>();
    const Ref<Lamp> ref(first.get());
    const Ref<Object> base = ref;
    const std::unordered_map<Ref<Object>, int> byObject{{base, 7}};
    const int id = first->InstanceId();

    // An object ends in two steps: its Refs become null, and later its memory is freed.
    first->InvalidateRefs();
    EXPECT_FALSE(ref);
    EXPECT_TRUE(ref == nullptr);
    first.reset();

    // `second` may get the memory and the lifetime record of the destroyed object. No Ref may refer to it.
    const Lamp second;
    EXPECT_EQ(base.Get(), nullptr);
    EXPECT_FALSE(ref == &second);
    EXPECT_NE(second.InstanceId(), id);

    EXPECT_TRUE(ref.WasSet());
    EXPECT_EQ(ref.Id(), id);
    EXPECT_EQ(byObject.at(ref), 7);
    EXPECT_FALSE(Ref<Lamp>().WasSet());
}

/// An interface that a Bulb implements. It isn't an Object itself.
struct Shining {
    virtual ~Shining() = default;
    virtual int Watts() const = 0;
};
struct Bulb final : Lamp, Shining {
    int Watts() const override { return 40; }
};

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
    // A Ref to an interface of an object that is destroyed
    auto bulb = std::make_unique<Bulb>();
    const Ref<Shining> shining(bulb.get());
    EXPECT_EQ(shining->Watts(), 40);
    EXPECT_EQ(shining, bulb.get());
    bulb.reset();
    EXPECT_THAT(ErrorOf([&] { return shining->Watts(); }), HasSubstr("Shining"));

    // A look-up that has found nothing
    const Maybe<Lamp> nobody;
    EXPECT_THAT(ErrorOf([&] { nobody->Note(1); }), HasSubstr("Lamp"));

    // The handle of a destroyed asset
    Asset<std::string> text = Asset<std::string>::Make("tea");
    text.Destroy();
    EXPECT_THAT(ErrorOf([&] { return text->size(); }), HasSubstr("string"));
}

TEST(Delegate, OfAMethodEqualsOneOfTheSameObjectAndMethod) {
    Lamp a, b;
    const Delegate<void(int)> note(&a, &Lamp::Note);

    EXPECT_TRUE(note == Delegate<void(int)>(&a, &Lamp::Note));
    EXPECT_FALSE(note == Delegate<void(int)>(&b, &Lamp::Note));
    EXPECT_FALSE(note == nullptr);
}

TEST(Delegate, OfALambdaEqualsOnlyItsCopies) {
    const Delegate<void(int)> lambda([](int) {}), copy = lambda;

    EXPECT_TRUE(lambda == copy);
    EXPECT_FALSE(lambda == Delegate<void(int)>([](int) {}));
}

TEST(Delegate, EmptyOneReturnsTheDefaultValue) { EXPECT_EQ(Delegate<int()>()(), 0); }

TEST(Delegate, ReturnsTheDefaultValueOnceItsOwnerIsDestroyed) {
    auto lamp = std::make_unique<Lamp>();
    lamp->Note(1);
    const Delegate<int()> method(lamp.get(), &Lamp::Count), lambda(lamp.get(), [] { return 5; });
    EXPECT_EQ(method(), 1);
    EXPECT_EQ(lambda(), 5);

    lamp.reset();

    EXPECT_EQ(method(), 0);
    EXPECT_EQ(lambda(), 0);
    EXPECT_TRUE(method.Expired());
    EXPECT_TRUE(lambda.Expired());
}

TEST(Delegate, KeepsASharedOwnerAliveUntilTheCallHasEnded) {
    auto cup = std::make_shared<std::string>("tea");
    const Delegate<size_t()> size(cup, [&, text = cup.get()] {
        cup.reset();  // the last pointer outside the delegate
        return text->size();
    });

    EXPECT_EQ(size(), 3u);  // the length of "tea"

    EXPECT_EQ(size(), 0u);
    EXPECT_TRUE(size.Expired());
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
    std::vector<int> calls;
    const Delegate<void()> one([&] { calls.push_back(1); }), two([&] { calls.push_back(2); });
    Event<> event;
    event += one;
    event += two;
    event += one;
    event += nullptr;  // adds nothing

    event -= one;    // removes the equal handler that was added last
    event -= [] {};  // equals no handler, so it removes nothing
    event.Raise();
    EXPECT_THAT(calls, ElementsAre(1, 2));

    event = two;  // replaces all handlers
    calls.clear();
    event.Raise();
    EXPECT_THAT(calls, ElementsAre(2));

    event.Clear();
    event.Raise();
    EXPECT_THAT(calls, ElementsAre(2));
}

TEST(Event, HandlersThatAreAddedOrRemovedDuringARaiseCountFromTheNextOne) {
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

    // All handlers of the threads are removed by now.
    ownCalls = 0;
    event.Raise(0);
    EXPECT_EQ(ownCalls, 0);
}

/// Passes if Clear() returns. If the event were still locked while it destroys the handler, the handler's
/// destructor would block forever.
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
