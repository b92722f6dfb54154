#include "engine/scene/MessageBus.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace engine {

MessageBus& MessageBus::Get() { return Application::Get().bus; }

/// The topic with a list that may be changed: a copy while a post still walks the old one.
MessageBus::Topic& MessageBus::Own(std::string_view name) {
    auto found = m_topics.find(name);
    if (found == m_topics.end()) {
        found = m_topics.emplace(std::string(name), Topic{std::string(name), nullptr}).first;
        found->second.entries = std::make_shared<std::vector<Entry>>();
    }
    Topic& topic = found->second;
    if (topic.entries.use_count() > 1) topic.entries = std::make_shared<std::vector<Entry>>(*topic.entries);
    return topic;
}

void MessageBus::Subscribe(std::string_view name, Handler handler, bool immediate, std::string filter) {
    if (!handler) return;
    Topic& topic = Own(name);
    const auto found = std::find_if(topic.entries->begin(), topic.entries->end(),
                                    [&](const Entry& entry) { return entry.handler == handler; });
    if (found == topic.entries->end()) {
        topic.entries->push_back({std::move(handler), std::move(filter), immediate});
    } else {
        found->leaving = false;
        found->active |= immediate;
        found->filter = std::move(filter);
    }
    if (!immediate) m_changed.push_back(&topic);
}

void MessageBus::Unsubscribe(std::string_view name, const Handler& handler, bool immediate) {
    Topic& topic = Own(name);
    const auto found = std::find_if(topic.entries->begin(), topic.entries->end(),
                                    [&](const Entry& entry) { return entry.handler == handler; });
    if (found == topic.entries->end()) return;
    if (immediate) {
        topic.entries->erase(found);
    } else {
        found->leaving = true;
        m_changed.push_back(&topic);
    }
}

void MessageBus::UnsubscribeAll(std::string_view name) { Own(name).entries->clear(); }

void MessageBus::Post(std::string_view topic, Payload payload, double delay, std::string filter) {
    if (delay > 0) {
        m_delayed.push_back(
            {m_clock.Time() + delay, std::string(topic), std::move(filter), std::move(payload)});
        return;
    }
    const auto found = m_topics.find(topic);
    if (found != m_topics.end()) {
        Deliver(found->second, {found->second.name, payload, filter});
    } else if (m_trace) {
        const std::string name(topic);
        m_trace({name, payload, filter});
    }
}

void MessageBus::Deliver(const Topic& topic, const Message& message) {
    if (m_trace) m_trace(message);
    const std::shared_ptr<const std::vector<Entry>> entries = topic.entries;
    for (const Entry& entry : *entries) {
        if (!entry.active || (!entry.filter.empty() && entry.filter != message.filter)) continue;
        try {
            entry.handler(message);
        } catch (const std::exception& error) {
            LogException("Message \"" + topic.name + "\"", error);
        } catch (...) {
            LogError("Message \"{0}\": unknown error", topic.name);
        }
    }
}

void MessageBus::Step() {
    for (Topic* changed : std::exchange(m_changed, {})) {
        Topic& topic = Own(changed->name);
        std::erase_if(*topic.entries, [](const Entry& entry) { return entry.leaving; });
        for (Entry& entry : *topic.entries) entry.active = true;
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
