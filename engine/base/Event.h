#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "engine/base/Delegate.h"
#include "engine/base/Log.h"

namespace engine {

/// Ends a subscription when it goes. Holds nothing alive and may outlast the event.
class Subscription {
public:
    Subscription() = default;
    explicit Subscription(std::function<void()> end) : m_end(std::move(end)) {}
    Subscription(Subscription&& other) noexcept : m_end(std::exchange(other.m_end, nullptr)) {}
    Subscription& operator=(Subscription&& other) noexcept {
        if (this == &other) return *this;
        End();
        m_end = std::exchange(other.m_end, nullptr);
        return *this;
    }
    ~Subscription() { End(); }

    void End() {
        if (auto end = std::exchange(m_end, nullptr)) end();
    }

private:
    std::function<void()> m_end;
};

/// A list of handlers that are called in the order in which they were added. Main thread only; see
/// SharedEvent for other threads.
///
/// A raise works on the list as it stood when it began: whatever handlers add or remove counts from the next
/// one. Raising allocates nothing. Handlers whose owners are gone leave the list by themselves. A copy of an
/// event has the same handlers and goes its own way.
template <typename... Args>
class Event {
public:
    using Handler = Delegate<void(Args...)>;

    Event() = default;
    Event(const Event& other) : m_handlers(other.m_handlers) {}
    Event& operator=(const Event& other) {
        m_handlers = other.m_handlers;
        return *this;
    }
    /// Replaces all handlers by this one.
    Event& operator=(Handler handler) {
        Clear();
        return *this += std::move(handler);
    }

    Event& operator+=(Handler handler) {
        if (!handler) return *this;
        List& list = Own();
        // Where nobody raises, growing is the moment to see who is still there.
        if (list.size() == list.capacity()) {
            DropExpired(list);
            list.reserve(list.size() * 2 + 1);
        }
        list.push_back(std::move(handler));
        return *this;
    }
    /// Removes the last equal handler; none is no mistake.
    Event& operator-=(const Handler& handler) {
        Remove(handler);
        return *this;
    }
    /// Adds a handler that goes with the subscription.
    [[nodiscard]] Subscription Subscribe(Handler handler) {
        *this += handler;
        if (!m_self) m_self = std::make_shared<Event*>(this);
        return Subscription([self = std::weak_ptr<Event*>(m_self), handler = std::move(handler)] {
            if (const auto event = self.lock()) **event -= handler;
        });
    }
    void Clear() { m_handlers = nullptr; }
    bool Empty() const { return !m_handlers || m_handlers->empty(); }
    size_t Count() const { return m_handlers ? m_handlers->size() : 0; }

    /// A handler's error is logged, the others still run.
    void Raise(Args... args) const {
        Walk([&](const Handler& handler) { Guarded("Event handler", [&] { handler(args...); }); });
    }
    /// The first error skips the rest and reaches the caller.
    void RaiseOrThrow(Args... args) const {
        Walk([&](const Handler& handler) { handler(args...); });
    }

private:
    using List = std::vector<Handler>;

    /// Nothing of this event is touched once the first handler runs: it may end whoever has the event.
    template <typename Call>
    void Walk(Call&& call) const {
        if (!m_handlers) return;
        if (std::any_of(m_handlers->begin(), m_handlers->end(), std::mem_fn(&Handler::Expired)))
            DropExpired(Own());
        const std::shared_ptr<const List> handlers = m_handlers;
        for (const Handler& handler : *handlers) call(handler);
    }
    static void DropExpired(List& list) { std::erase_if(list, std::mem_fn(&Handler::Expired)); }
    /// The list for a change: a copy while a raise still walks the old one.
    List& Own() const {
        if (!m_handlers) m_handlers = std::make_shared<List>();
        if (m_handlers.use_count() > 1) m_handlers = std::make_shared<List>(*m_handlers);
        return *m_handlers;
    }
    void Remove(const Handler& handler) {
        if (!m_handlers) return;
        const auto last = std::find(m_handlers->rbegin(), m_handlers->rend(), handler);
        if (last == m_handlers->rend()) return;
        const auto index = m_handlers->rend() - last - 1;
        List& list = Own();
        list.erase(list.begin() + index);
    }

    mutable std::shared_ptr<List> m_handlers;
    std::shared_ptr<Event*> m_self;
};

/// The same rules with a list that any thread may edit; a raise runs on the thread that calls it.
template <typename... Args>
class SharedEvent {
public:
    using Handler = typename Event<Args...>::Handler;

    SharedEvent& operator+=(Handler handler) {
        return Edit([&](Event<Args...>& event) { event += std::move(handler); });
    }
    SharedEvent& operator-=(const Handler& handler) {
        return Edit([&](Event<Args...>& event) { event -= handler; });
    }
    SharedEvent& operator=(Handler handler) {
        return Edit([&](Event<Args...>& event) { event = std::move(handler); });
    }
    void Clear() {
        Edit([](Event<Args...>& event) { event.Clear(); });
    }
    void Raise(Args... args) const { Snapshot().Raise(args...); }
    void RaiseOrThrow(Args... args) const { Snapshot().RaiseOrThrow(args...); }
    /// The handlers as they are now.
    Event<Args...> Snapshot() const {
        std::lock_guard lock(m_mutex);
        return m_event;
    }

private:
    /// Changes a copy, since a raise on another thread may still walk the list.
    template <typename Change>
    SharedEvent& Edit(Change&& change) {
        // The old list goes after the lock: the end of a handler may edit the event.
        Event<Args...> next;
        std::lock_guard lock(m_mutex);
        next = m_event;
        change(next);
        std::swap(m_event, next);
        return *this;
    }

    mutable std::mutex m_mutex;
    Event<Args...> m_event;
};

}  // namespace engine
