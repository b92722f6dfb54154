#include "engine/scene/MessageBus.h"

#include <algorithm>
#include <iterator>

#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace engine {

MessageBus& MessageBus::Get() { return Application::Get().bus; }

/// Returns the topic's entry, and adds it if the topic is new.
MessageBus::Subscribers& MessageBus::SubscribersOf(std::string_view topic) {
    const auto found = m_topics.find(topic);
    if (found != m_topics.end()) return found->second;

    Subscribers subscribers{.topic = std::string(topic), .list = std::make_shared<List>()};
    const auto added = m_topics.emplace(topic, std::move(subscribers)).first;
    return added->second;
}

/// Returns the topic's list of handlers for modification. Copies the list first if a running Post() iterates
/// over it.
MessageBus::List& MessageBus::ListToModify(Subscribers& subscribers) {
    std::shared_ptr<List>& list = subscribers.list;
    if (list.use_count() > 1) list = std::make_shared<List>(*list);
    return *list;
}

/// Removes the entries for which `isUnwanted` returns true, and returns them. Callers must finish all changes
/// to the list before they destroy the result, since the destructor of a handler may call the bus again.
template <typename IsUnwanted>
MessageBus::List MessageBus::ExtractEntries(List& list, IsUnwanted isUnwanted) {
    // Move the unwanted entries behind the others, then out of the list.
    const auto firstUnwanted = std::stable_partition(list.begin(), list.end(),
                                                     [&](const Entry& entry) { return !isUnwanted(entry); });
    List removed(std::make_move_iterator(firstUnwanted), std::make_move_iterator(list.end()));
    list.erase(firstUnwanted, list.end());
    return removed;
}

void MessageBus::MarkChanged(Subscribers& subscribers) {
    if (subscribers.changed) return;
    subscribers.changed = true;
    m_changed.push_back(&subscribers);
}

void MessageBus::Subscribe(std::string_view topic, Handler handler, bool immediate, std::string filter) {
    if (!handler) return;
    Add(topic, std::make_shared<HandlerOf<Message>>(std::move(handler)), immediate, std::move(filter));
}

void MessageBus::Unsubscribe(std::string_view topic, const Handler& handler, bool immediate) {
    Remove(topic, HandlerOf<Message>(handler), immediate);
}

void MessageBus::Add(std::string_view topic, std::shared_ptr<const Listener> listener, bool immediate,
                     std::string filter) {
    Subscribers& subscribers = SubscribersOf(topic);
    List& list = ListToModify(subscribers);

    // Before the list grows, remove the handlers whose owners are destroyed. On a topic without posts, they
    // might stay for ever otherwise.
    List removed;  // destroyed last, since the destructor of a handler may call the bus again
    const bool wouldGrow = list.size() == list.capacity();
    if (wouldGrow)
        removed = ExtractEntries(list, [](const Entry& entry) { return entry.listener->Expired(); });

    const auto found = std::find_if(list.begin(), list.end(),
                                    [&](const Entry& entry) { return entry.listener->Equals(*listener); });
    const bool isNew = found == list.end();
    if (isNew) {
        list.push_back(
            {.listener = std::move(listener), .filter = std::move(filter), .getsMessages = immediate});
    } else {
        found->willBeRemoved = false;
        if (immediate) found->getsMessages = true;
        found->filter = std::move(filter);
    }
    if (!immediate) MarkChanged(subscribers);
}

void MessageBus::Remove(std::string_view topic, const Listener& listener, bool immediate) {
    Subscribers& subscribers = SubscribersOf(topic);
    List& list = ListToModify(subscribers);
    const auto isListener = [&](const Entry& entry) { return entry.listener->Equals(listener); };
    if (immediate) {
        // `removed` is destroyed last, since the destructor of a handler may call the bus again.
        const List removed = ExtractEntries(list, isListener);
        return;
    }

    // The next Update() removes the handler. Until then, it still gets messages.
    const auto found = std::find_if(list.begin(), list.end(), isListener);
    if (found == list.end()) return;
    found->willBeRemoved = true;
    MarkChanged(subscribers);
}

void MessageBus::UnsubscribeAll(std::string_view topic) {
    // Destroy the handlers when the list is empty already, since their destructors may call the bus again.
    List& list = ListToModify(SubscribersOf(topic));
    const List removed = std::exchange(list, {});
}

void MessageBus::Post(std::string_view topic, Payload payload, double delay, std::string filter) {
    if (delay > 0) {
        m_delayed.push_back({.due = m_clock.Time() + delay,
                             .topic = std::string(topic),
                             .filter = std::move(filter),
                             .payload = std::move(payload)});
        return;
    }

    const auto found = m_topics.find(topic);
    if (found != m_topics.end()) {
        Deliver(found->second, {found->second.topic, payload, filter});
    } else if (m_trace) {
        // Nobody has ever subscribed to this topic, but the trace gets every message.
        const std::string name(topic);
        m_trace({name, payload, filter});
    }
}

void MessageBus::Deliver(Subscribers& subscribers, const Message& message) {
    if (m_trace) m_trace(message);

    // Handlers may change the subscriptions. While this pointer exists, ListToModify() copies the list for
    // such changes, so the loop isn't disturbed.
    const std::shared_ptr<const List> list = subscribers.list;
    for (const Entry& entry : *list) {
        const bool matchesFilter = entry.filter.empty() || entry.filter == message.filter;
        if (!entry.getsMessages || !matchesFilter) continue;
        if (entry.listener->Expired()) {
            // The next Update() removes the handler.
            MarkChanged(subscribers);
            continue;
        }

        try {
            entry.listener->HandleMessage(message);
        } catch (const std::exception& error) {
            LogException("Message \"" + message.topic + "\"", error);
        } catch (...) {
            LogError("Message \"{0}\": unknown error", message.topic);
        }
    }
}

void MessageBus::LogTypeMismatch(const Message& message, const std::string& wanted) {
    LogError("Message \"{0}\" contains {1}, but a subscriber expects {2}", message.topic,
             message.payload.Empty() ? "nothing" : message.payload.KindName(), wanted);
}

void MessageBus::Update() {
    ApplyChanges();
    PostDueMessages();
}

/// Applies the calls of Subscribe() and Unsubscribe() that weren't immediate.
void MessageBus::ApplyChanges() {
    // The destructors of removed handlers may mark topics again. Those wait for the next Update().
    const std::vector<Subscribers*> changedTopics = std::exchange(m_changed, {});
    for (Subscribers* subscribers : changedTopics) {
        subscribers->changed = false;
        List& list = ListToModify(*subscribers);
        for (Entry& entry : list) entry.getsMessages = true;
        // `removed` is destroyed last, since the destructor of a handler may call the bus again.
        const List removed = ExtractEntries(
            list, [](const Entry& entry) { return entry.willBeRemoved || entry.listener->Expired(); });
    }
}

void MessageBus::PostDueMessages() {
    if (m_delayed.empty()) return;

    // Take the messages out of the list first, since handlers may post more delayed messages.
    const auto isDue = [this](const Delayed& delayed) { return delayed.due <= m_clock.Time(); };
    std::vector<Delayed> due;
    for (Delayed& delayed : m_delayed) {
        if (isDue(delayed)) due.push_back(std::move(delayed));
    }
    if (due.empty()) return;
    std::erase_if(m_delayed, isDue);

    for (Delayed& delayed : due)
        Post(delayed.topic, std::move(delayed.payload), /*delay=*/0, std::move(delayed.filter));
}

}  // namespace engine
