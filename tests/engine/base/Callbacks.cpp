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

TEST(Ref, ReadsNoneAfterTheObjectsEndAndKeepsItsIdentity) {
    auto first = std::make_unique<Lamp>();
    Ref<Lamp> ref(first.get());
    const Ref<Object> base = ref;
    std::unordered_map<Ref<Object>, int> byObject{{base, 7}};
    const int id = first->InstanceId();

    first->InvalidateRefs();
    EXPECT_FALSE(ref);
    EXPECT_TRUE(ref == nullptr);
    first.reset();
    // `second` may get the memory and the lifetime record of the destroyed object. `base` and `ref` must not
    // refer to it.
    const Lamp second;
    EXPECT_EQ(base.Get(), nullptr);
    EXPECT_TRUE(ref.WasSet());
    EXPECT_EQ(ref.Id(), id);
    EXPECT_NE(second.InstanceId(), id);
    EXPECT_FALSE(ref == &second);
    EXPECT_EQ(byObject.at(ref), 7);
    EXPECT_FALSE(Ref<Lamp>().WasSet());
}

struct Shining {
    virtual ~Shining() = default;
    virtual int Watts() const = 0;
};
struct Bulb final : Lamp, Shining {
    int Watts() const override { return 40; }
};

template <typename Use>
std::string ErrorOf(Use&& use) {
    try {
        use();
        return "no error";
    } catch (const EmptyReferenceError& error) {
        return error.what();
    }
}

TEST(Ref, UsingNoneThrowsAnErrorThatNamesTheType) {
    auto bulb = std::make_unique<Bulb>();
    const Ref<Shining> shining(bulb.get());
    EXPECT_EQ(shining->Watts(), 40);
    EXPECT_EQ(shining, bulb.get());
    bulb.reset();
    EXPECT_THAT(ErrorOf([&] { return shining->Watts(); }), HasSubstr("Shining"));

    const Maybe<Lamp> nobody;
    EXPECT_THAT(ErrorOf([&] { nobody->Note(1); }), HasSubstr("Lamp"));
    Asset<std::string> text = Asset<std::string>::Make("tea");
    text.Destroy();
    EXPECT_THAT(ErrorOf([&] { return text->size(); }), HasSubstr("string"));
}

TEST(Delegate, IsEqualByObjectAndMethodOrAsACopy) {
    Lamp a, b;
    const Delegate<void(int)> note(&a, &Lamp::Note), lambda([](int) {}), copy = lambda;
    EXPECT_TRUE(note == Delegate<void(int)>(&a, &Lamp::Note));
    EXPECT_FALSE(note == Delegate<void(int)>(&b, &Lamp::Note));
    EXPECT_TRUE(lambda == copy);
    EXPECT_FALSE(lambda == Delegate<void(int)>([](int) {}));
    EXPECT_FALSE(note == nullptr);
    EXPECT_EQ(Delegate<int()>()(), 0);
}

TEST(Delegate, FallsSilentWithItsOwner) {
    auto lamp = std::make_unique<Lamp>();
    lamp->Note(1);
    const Delegate<int()> count(lamp.get(), &Lamp::Count), owned(lamp.get(), [] { return 5; });
    EXPECT_EQ(count() + owned(), 6);
    lamp.reset();
    EXPECT_EQ(count() + owned(), 0);
    EXPECT_TRUE(count.Expired() && owned.Expired());

    // Any shared pointer may be the owner. If it's reset during a call, its object stays alive until the call
    // has ended.
    auto cup = std::make_shared<std::string>("tea");
    const Delegate<size_t()> size(cup, [&, text = cup.get()] {
        cup.reset();
        return text->size();
    });
    EXPECT_EQ(size(), 3u);
    EXPECT_EQ(size(), 0u);
    EXPECT_TRUE(size.Expired());
}

TEST(Event, LetsHandlersGoWithTheirOwners) {
    Event<> event;
    int calls = 0;
    auto lamp = std::make_unique<Lamp>();
    event += [&] { ++calls; };
    event += {lamp.get(), [&] { ++calls; }};
    lamp.reset();
    event.Raise();
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(event.Count(), 1u);

    // Handlers of destroyed owners are removed even if the event is never raised.
    for (int i = 0; i < 1000; ++i) event += {std::make_shared<int>(), [&] { ++calls; }};
    EXPECT_LT(event.Count(), 10u);
}

TEST(Event, CallsInOrderAndRemovesTheLastEqualHandler) {
    std::vector<int> calls;
    const Delegate<void()> one([&] { calls.push_back(1); }), two([&] { calls.push_back(2); });
    Event<> event;
    event += one;
    event += two;
    event += one;
    event += nullptr;
    event -= one;
    event -= [] {};
    event.Raise();
    EXPECT_THAT(calls, ElementsAre(1, 2));

    event = two;
    event.Raise();
    EXPECT_THAT(calls, ElementsAre(1, 2, 2));
}

TEST(Event, ARaiseWorksOnTheListAsItStoodWhenItBegan) {
    std::vector<std::string> calls;
    auto event = std::make_unique<Event<>>();
    const Delegate<void()> late([&] { calls.push_back("late"); });
    const Delegate<void()> last([&] { calls.push_back("last"); });
    *event += [&] {
        calls.push_back("first");
        *event += late;
        *event -= last;
    };
    *event += last;
    event->Raise();
    EXPECT_THAT(calls, ElementsAre("first", "last"));
    calls.clear();
    event->Raise();
    EXPECT_THAT(calls, ElementsAre("first", "late"));

    // A handler may destroy the event that is calling it.
    event->Clear();
    *event += [&] { event.reset(); };
    *event += late;
    calls.clear();
    event->Raise();
    EXPECT_THAT(calls, ElementsAre("late"));
}

TEST(Event, AnErrorIsLoggedOrThrownAsTheCallerAsks) {
    int calls = 0;
    Event<> event;
    event += [] { throw std::runtime_error("broken lamp"); };
    event += [&] { ++calls; };
    LogLines log;
    event.Raise();
    EXPECT_EQ(calls, 1);
    EXPECT_THAT(log.lines, ElementsAre("Event handler: broken lamp"));
    EXPECT_THROW(event.RaiseOrThrow(), std::runtime_error);
    EXPECT_EQ(calls, 1);
}

TEST(Event, ASubscriptionEndsItsHandlerAndMayOutliveTheEvent) {
    int calls = 0;
    auto event = std::make_unique<Event<>>();
    Subscription kept = event->Subscribe([&] { ++calls; });
    {
        const Subscription brief = event->Subscribe([&] { calls += 10; });
        event->Raise();
    }
    event->Raise();
    EXPECT_EQ(calls, 12);

    Event<> copy = *event;
    kept = event->Subscribe([] {});
    EXPECT_EQ(event->Count(), 1u);
    EXPECT_EQ(copy.Count(), 1u);
    event.reset();
    kept.End();
}

TEST(SharedEvent, IsEditedAndRaisedFromSeveralThreads) {
    constexpr int Threads = 4, Rounds = 2000;
    std::atomic<int> always = 0, sometimes = 0;
    SharedEvent<int> event;
    event += [&](int value) { always += value; };
    std::vector<std::thread> threads;
    for (int i = 0; i < Threads; ++i) {
        threads.emplace_back([&] {
            const Delegate<void(int)> own([&](int) { ++sometimes; });
            for (int round = 0; round < Rounds; ++round) {
                event += own;
                event.Raise(1);
                event -= own;
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(always, Threads * Rounds);
    EXPECT_GE(sometimes, Threads * Rounds);
    sometimes = 0;
    event.Raise(0);
    EXPECT_EQ(sometimes, 0);
}

TEST(SharedEvent, AHandlersEndMayEditTheEvent) {
    struct AtEnd {
        ~AtEnd() { event -= nullptr; }
        SharedEvent<>& event;
    };
    SharedEvent<> event;
    event += [guard = std::make_shared<AtEnd>(event)] {};
    event.Clear();
}

}  // namespace
}  // namespace engine
