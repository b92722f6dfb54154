#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/base/Delegate.h"
#include "engine/base/Text.h"
#include "engine/scene/Payload.h"

namespace engine {

class Clock;

/// A topic with a fixed payload type. Messages and handlers of other types don't compile.
///
///     constexpr Topic<std::shared_ptr<Order>> NewOrder{"NewOrder"};
///     constexpr Topic<> Closing{"Closing"};            // no payload
///
///     bus.Subscribe(NewOrder, {this, &Kitchen::Cook});  // void Cook(const std::shared_ptr<Order>& order);
///     bus.Post(NewOrder, order);
///
/// Modules and scripts may use the same topic by its name.
template <typename T = void>
struct Topic {
    using Handler = Delegate<void(std::conditional_t<std::is_scalar_v<T>, T, const T&>)>;

    const char* name;
};
template <>
struct Topic<void> {
    using Handler = Delegate<void()>;

    const char* name;
};

struct Message {
    const std::string& topic;
    const Payload& payload;
    /// The filter given to Post(). Handlers with a filter get only messages with the same filter; handlers
    /// without a filter get all messages.
    const std::string& filter;
};

/// Argument for Subscribe() and Unsubscribe() of the message bus: the call takes effect now, not only in the next
/// Update().
constexpr bool Immediately = true;

/// Passes messages on named topics between parts of the program that don't know each other. Main thread only.
///
/// Post() without a delay calls each handler of the topic once before it returns. If a handler changes the
/// subscriptions during a post, that only affects later posts. If a handler throws, the error is logged and
/// the others still run; the sender isn't told. Handlers are removed automatically when their owner is
/// destroyed.
class MessageBus {
public:
    using Handler = Delegate<void(const Message&)>;

    explicit MessageBus(const Clock& clock) : m_clock(clock) {}

    static MessageBus& Get();

    /// Calls `handler` for messages on this topic: from the next Update() on or, if `immediate` is true, from
    /// now on. With a filter, the handler gets only messages that are posted with the same filter. A handler
    /// that is subscribed already isn't added again, but gets the new filter. An Unsubscribe() that hasn't
    /// taken effect yet is cancelled.
    template <typename T>
    void Subscribe(Topic<T> topic, typename Topic<T>::Handler handler, bool immediate = false,
                   std::string filter = {}) {
        if (!handler) return;
        Add(topic.name, std::make_shared<HandlerOf<T>>(std::move(handler)), immediate, std::move(filter));
    }
    template <typename T>
    void Unsubscribe(Topic<T> topic, typename Topic<T>::Handler handler, bool immediate = false) {
        Remove(topic.name, HandlerOf<T>(std::move(handler)), immediate);
    }
    /// Calls the topic's handlers with `value`: at once or, with a delay, in the first Update() after `delay`
    /// seconds of game time.
    template <typename T>
    void Post(Topic<T> topic, std::type_identity_t<T> value, double delay = 0, std::string filter = {}) {
        Post(std::string_view(topic.name), std::move(value), delay, std::move(filter));
    }
    void Post(Topic<> topic, double delay = 0, std::string filter = {}) {
        Post(std::string_view(topic.name), {}, delay, std::move(filter));
    }

    // --- The same functions for topics that are known only by name

    void Subscribe(std::string_view topic, Handler handler, bool immediate = false, std::string filter = {});
    void Unsubscribe(std::string_view topic, const Handler& handler, bool immediate = false);
    void Post(std::string_view topic, Payload payload = {}, double delay = 0, std::string filter = {});

    /// Removes all handlers of the topic immediately.
    void UnsubscribeAll(std::string_view topic);

    /// Applies pending calls of Subscribe() and Unsubscribe(), then sends the delayed messages that are due,
    /// in the order in which they were posted. Called once a frame.
    void Update();

    /// Sets a function that gets every message just before the handlers do.
    void SetTrace(std::function<void(const Message&)> trace) { m_trace = std::move(trace); }

private:
    /// A subscribed handler, whatever payload type it takes.
    struct Listener {
        virtual ~Listener() = default;
        virtual void HandleMessage(const Message& message) const = 0;
        /// Returns whether both have the same handler, with the same payload type.
        virtual bool Equals(const Listener& other) const = 0;
        /// Returns whether the handler's owner is destroyed.
        virtual bool Expired() const = 0;
    };
    template <typename T>
    struct HandlerOf;

    struct Entry {
        std::shared_ptr<const Listener> listener;
        std::string filter;
        /// False for a new handler until the next Update(), unless it was subscribed immediately.
        bool getsMessages = false;
        /// Whether the next Update() removes the handler.
        bool willBeRemoved = false;
    };
    using List = std::vector<Entry>;
    struct Subscribers {
        std::string topic;
        std::shared_ptr<List> list;
        /// Whether the next Update() has to activate or remove handlers of this topic. The topic is then in
        /// `m_changed`.
        bool changed = false;
    };
    /// A message that Update() posts at the game time `due`.
    struct Delayed {
        double due;
        std::string topic, filter;
        Payload payload;
    };

    void Add(std::string_view topic, std::shared_ptr<const Listener> listener, bool immediate,
             std::string filter);
    void Remove(std::string_view topic, const Listener& listener, bool immediate);
    void Deliver(Subscribers& subscribers, const Message& message);
    static void LogTypeMismatch(const Message& message, const std::string& wanted);

    Subscribers& SubscribersOf(std::string_view topic);
    static List& ListToModify(Subscribers& subscribers);
    template <typename IsUnwanted>
    static List ExtractEntries(List& list, IsUnwanted isUnwanted);
    void MarkChanged(Subscribers& subscribers);
    void ApplyChanges();
    void PostDueMessages();

    const Clock& m_clock;
    std::unordered_map<std::string, Subscribers, TextHash, std::equal_to<>> m_topics;
    std::vector<Subscribers*> m_changed;
    std::vector<Delayed> m_delayed;
    std::function<void(const Message&)> m_trace;
};

/// Wraps a handler that takes a T: the topic's payload, nothing (void), or the whole Message.
template <typename T>
struct MessageBus::HandlerOf final : Listener {
    explicit HandlerOf(typename Topic<T>::Handler handler) : handler(std::move(handler)) {}

    void HandleMessage(const Message& message) const override {
        if constexpr (std::is_void_v<T>) {
            handler();
        } else if constexpr (std::is_same_v<T, Message>) {
            handler(message);
        } else if constexpr (requires { typename T::element_type; }) {
            // T is a std::shared_ptr. The payload may also point to an object of a derived class.
            const T object = message.payload.template GetShared<typename T::element_type>();
            if (object)
                handler(object);
            else
                LogTypeMismatch(message, TypeName<T>());
        } else {
            const auto value = message.payload.template Get<T>();
            if (value)
                handler(*value);
            else
                LogTypeMismatch(message, TypeName<T>());
        }
    }
    bool Equals(const Listener& other) const override {
        const auto* sameType = dynamic_cast<const HandlerOf*>(&other);
        return sameType && sameType->handler == handler;
    }
    bool Expired() const override { return handler.Expired(); }

    typename Topic<T>::Handler handler;
};

}  // namespace engine
