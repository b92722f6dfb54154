#pragma once

#include <any>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/base/Delegate.h"
#include "engine/base/TypeName.h"

namespace engine {

class Clock;

/// What a message brings: nothing, or a value of any kind. Records travel as `std::shared_ptr<T>`, so that
/// all handlers see one object; scalars and text by value (a literal becomes a std::string).
class Payload {
public:
    Payload() = default;
    Payload(const char* text) : Payload(std::string(text)) {}
    template <typename T>
    requires(!std::is_same_v<std::remove_cvref_t<T>, Payload>) Payload(T&& value)
        : m_value(std::forward<T>(value)), m_typeName(&TypeName<std::remove_cvref_t<T>>) {}

    bool Empty() const { return !m_value.has_value(); }
    /// None when the payload is of another kind.
    template <typename T>
    const T* Get() const {
        return std::any_cast<T>(&m_value);
    }
    template <typename T>
    std::shared_ptr<T> Record() const {
        const auto* record = Get<std::shared_ptr<T>>();
        return record ? *record : nullptr;
    }
    /// Empty for no payload.
    std::string KindName() const { return m_typeName ? m_typeName() : std::string(); }

private:
    std::any m_value;
    const std::string& (*m_typeName)() = nullptr;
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
/// nothing.
class MessageBus {
public:
    using Handler = Delegate<void(const Message&)>;

    explicit MessageBus(const Clock& clock) : m_clock(clock) {}

    static MessageBus& Get();

    /// Counts from the bus's next step, or at once with `immediate`. One entry for each topic and handler: a
    /// second subscription changes nothing, but cancels a removal that is still due. With a filter text only
    /// messages posted to that filter arrive.
    void Subscribe(std::string_view topic, Handler handler, bool immediate = false, std::string filter = {});
    void Unsubscribe(std::string_view topic, const Handler& handler, bool immediate = false);
    /// All handlers of the topic, at once.
    void UnsubscribeAll(std::string_view topic);

    /// With a delay the handlers are called that many seconds of game time later, in the bus's step.
    void Post(std::string_view topic, Payload payload = {}, double delay = 0, std::string filter = {});

    /// Once a frame: subscriptions and cancellations that are due, then delayed posts in posting order.
    void Step();

    /// Sees every message just before its handlers do.
    void SetTrace(std::function<void(const Message&)> trace) { m_trace = std::move(trace); }

private:
    struct Entry {
        Handler handler;
        std::string filter;
        bool active = false;
        bool leaving = false;
    };
    struct Topic {
        std::string name;
        std::shared_ptr<std::vector<Entry>> entries;
    };
    struct Delayed {
        double due;
        std::string topic, filter;
        Payload payload;
    };
    struct TextHash {
        using is_transparent = void;
        size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };

    Topic& Own(std::string_view name);
    void Deliver(const Topic& topic, const Message& message);

    const Clock& m_clock;
    std::unordered_map<std::string, Topic, TextHash, std::equal_to<>> m_topics;
    std::vector<Topic*> m_changed;
    std::vector<Delayed> m_delayed;
    std::function<void(const Message&)> m_trace;
};

}  // namespace engine
