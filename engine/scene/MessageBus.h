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

/// A topic whose payload is known: posting anything else, or a handler that takes anything else, doesn't
/// compile.
///
///     constexpr Topic<std::shared_ptr<Order>> NewOrder{"NewOrder"};
///     constexpr Topic<> Closing{"Closing"};            // brings nothing
///
///     bus.Subscribe(NewOrder, {this, &Kitchen::Cook});  // void Cook(const std::shared_ptr<Order>& order);
///     bus.Post(NewOrder, order);
///
/// Modules and scripts may use the same topic by its text.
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
    /// Whom it is meant for; empty for everybody.
    const std::string& filter;
};

/// Topics by name, between parts that don't know each other. Main thread only.
///
/// A post without delay calls the topic's handlers before it returns, each once; what they subscribe or
/// cancel counts from the next post. A handler's error is logged, the others still run, the sender hears
/// nothing. Handlers whose owner is gone leave by themselves.
class MessageBus {
public:
    using Handler = Delegate<void(const Message&)>;

    explicit MessageBus(const Clock& clock) : m_clock(clock) {}

    static MessageBus& Get();

    /// Counts from the bus's next step, or at once with `immediate`. One entry for each topic and handler: a
    /// second subscription changes nothing, but cancels a removal that is still due. With a filter text only
    /// messages posted to that filter arrive.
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
    /// With a delay the handlers are called that many seconds of game time later, in the bus's step.
    template <typename T>
    void Post(Topic<T> topic, std::type_identity_t<T> value, double delay = 0, std::string filter = {}) {
        Post(std::string_view(topic.name), std::move(value), delay, std::move(filter));
    }
    void Post(Topic<> topic, double delay = 0, std::string filter = {}) {
        Post(std::string_view(topic.name), {}, delay, std::move(filter));
    }

    // --- The same for those who know a topic by its text only

    void Subscribe(std::string_view topic, Handler handler, bool immediate = false, std::string filter = {});
    void Unsubscribe(std::string_view topic, const Handler& handler, bool immediate = false);
    void Post(std::string_view topic, Payload payload = {}, double delay = 0, std::string filter = {});

    /// All handlers of the topic, at once.
    void UnsubscribeAll(std::string_view topic);

    /// Once a frame: subscriptions and cancellations that are due, then delayed posts in posting order.
    void Step();

    /// Sees every message just before its handlers do.
    void SetTrace(std::function<void(const Message&)> trace) { m_trace = std::move(trace); }

private:
    /// A handler, whatever it takes.
    struct Listener {
        virtual ~Listener() = default;
        virtual void Hear(const Message& message) const = 0;
        virtual bool Same(const Listener& other) const = 0;
        /// Its owner is gone.
        virtual bool Expired() const = 0;
    };
    template <typename T>
    struct HandlerOf;

    struct Entry {
        std::shared_ptr<const Listener> listener;
        std::string filter;
        bool active = false;
        bool leaving = false;
    };
    using List = std::vector<Entry>;
    struct Subscribers {
        std::string topic;
        std::shared_ptr<List> list;
        /// The next step has something to do here.
        bool changed = false;
    };
    struct Delayed {
        double due;
        std::string topic, filter;
        Payload payload;
    };

    void Add(std::string_view topic, std::shared_ptr<const Listener> listener, bool immediate,
             std::string filter);
    void Remove(std::string_view topic, const Listener& listener, bool immediate);
    void Deliver(Subscribers& subscribers, const Message& message);
    static void ReportKind(const Message& message, const std::string& wanted);

    Subscribers& Of(std::string_view topic);
    static List& Own(Subscribers& subscribers);
    template <typename Leaves>
    static List TakeOut(List& list, Leaves leaves);
    void StepLater(Subscribers& subscribers);

    const Clock& m_clock;
    std::unordered_map<std::string, Subscribers, TextHash, std::equal_to<>> m_topics;
    std::vector<Subscribers*> m_changed;
    std::vector<Delayed> m_delayed;
    std::function<void(const Message&)> m_trace;
};

/// `T` is a topic's payload, void, or the whole Message.
template <typename T>
struct MessageBus::HandlerOf final : Listener {
    explicit HandlerOf(typename Topic<T>::Handler handler) : handler(std::move(handler)) {}

    void Hear(const Message& message) const override {
        if constexpr (std::is_void_v<T>) {
            handler();
        } else if constexpr (std::is_same_v<T, Message>) {
            handler(message);
        } else if constexpr (requires { typename T::element_type; }) {
            const T record = message.payload.template Record<typename T::element_type>();
            if (record) return handler(record);
            ReportKind(message, TypeName<T>());
        } else {
            if (const auto value = message.payload.template Get<T>()) return handler(*value);
            ReportKind(message, TypeName<T>());
        }
    }
    bool Same(const Listener& other) const override {
        const auto* same = dynamic_cast<const HandlerOf*>(&other);
        return same && same->handler == handler;
    }
    bool Expired() const override { return handler.Expired(); }

    typename Topic<T>::Handler handler;
};

}  // namespace engine
