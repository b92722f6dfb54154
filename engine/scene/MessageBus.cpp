#include "engine/scene/MessageBus.h"

#include <algorithm>
#include <iterator>

#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace engine {

MessageBus& MessageBus::Get() { return Application::Get().bus; }

MessageBus::Subscribers& MessageBus::SubscribersOf(std::string_view topic) {
    const auto found = m_topics.find(topic);
    if (found != m_topics.end()) return found->second;
    return m_topics.emplace(topic, Subscribers{std::string(topic), std::make_shared<List>()}).first->second;
}

/// Returns the topic's list of handlers for modification. Copies the list first if a running Post() iterates
/// over it.
MessageBus::List& MessageBus::ListToModify(Subscribers& subscribers) {
    std::shared_ptr<List>& list = subscribers.list;
    if (list.use_count() > 1) list = std::make_shared<List>(*list);
    return *list;
}

/// Removes the entries for which `leaves` returns true, and returns them. Callers must finish all changes to
/// the list before they destroy the result, since the destructor of a handler may call the bus again.
template <typename Leaves>
MessageBus::List MessageBus::ExtractEntries(List& list, Leaves leaves) {
    const auto rest =
        std::stable_partition(list.begin(), list.end(), [&](const Entry& entry) { return !leaves(entry); });
    List out(std::make_move_iterator(rest), std::make_move_iterator(list.end()));
    list.erase(rest, list.end());
    return out;
}

void MessageBus::MarkChanged(Subscribers& subscribers) {
    if (!std::exchange(subscribers.changed, true)) m_changed.push_back(&subscribers);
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
    List gone;
    // Before the list grows, remove the handlers whose owners are destroyed. On a topic without posts,
    // nothing else does that.
    if (list.size() == list.capacity())
        gone = ExtractEntries(list, [](const Entry& entry) { return entry.listener->Expired(); });
    const auto found = std::find_if(list.begin(), list.end(),
                                    [&](const Entry& entry) { return entry.listener->Same(*listener); });
    if (found == list.end()) {
        list.push_back({std::move(listener), std::move(filter), immediate});
    } else {
        found->leaving = false;
        found->active |= immediate;
        found->filter = std::move(filter);
    }
    if (!immediate) MarkChanged(subscribers);
}

void MessageBus::Remove(std::string_view topic, const Listener& listener, bool immediate) {
    Subscribers& subscribers = SubscribersOf(topic);
    List& list = ListToModify(subscribers);
    const auto same = [&](const Entry& entry) { return entry.listener->Same(listener); };
    if (immediate) {
        const List gone = ExtractEntries(list, same);
        return;
    }
    const auto found = std::find_if(list.begin(), list.end(), same);
    if (found == list.end()) return;
    found->leaving = true;
    MarkChanged(subscribers);
}

void MessageBus::UnsubscribeAll(std::string_view topic) {
    const List gone = std::exchange(ListToModify(SubscribersOf(topic)), {});
}

void MessageBus::Post(std::string_view topic, Payload payload, double delay, std::string filter) {
    if (delay > 0) {
        m_delayed.push_back(
            {m_clock.Time() + delay, std::string(topic), std::move(filter), std::move(payload)});
        return;
    }
    const auto found = m_topics.find(topic);
    if (found != m_topics.end()) {
        Deliver(found->second, {found->second.topic, payload, filter});
    } else if (m_trace) {
        const std::string name(topic);
        m_trace({name, payload, filter});
    }
}

void MessageBus::Deliver(Subscribers& subscribers, const Message& message) {
    if (m_trace) m_trace(message);
    const std::shared_ptr<const List> list = subscribers.list;
    for (const Entry& entry : *list) {
        if (!entry.active || (!entry.filter.empty() && entry.filter != message.filter)) continue;
        if (entry.listener->Expired()) {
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
    for (Subscribers* subscribers : std::exchange(m_changed, {})) {
        subscribers->changed = false;
        List& list = ListToModify(*subscribers);
        for (Entry& entry : list) entry.active = true;
        const List gone = ExtractEntries(
            list, [](const Entry& entry) { return entry.leaving || entry.listener->Expired(); });
    }
    if (m_delayed.empty()) return;
    std::vector<Delayed> due;
    std::erase_if(m_delayed, [&](Delayed& delayed) {
        if (delayed.due > m_clock.Time()) return false;
        due.push_back(std::move(delayed));
        return true;
    });
    for (Delayed& delayed : due)
        Post(delayed.topic, std::move(delayed.payload), 0, std::move(delayed.filter));
}

}  // namespace engine
