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

/// The subscription of one handler to an event. Its destructor removes the handler from the event. A
/// subscription keeps neither the event nor the handler's owner alive, and may outlive both.
class Subscription {
public:
    Subscription() = default;
    explicit Subscription(std::function<void()> removeHandler) : m_removeHandler(std::move(removeHandler)) {}
    Subscription(Subscription&& other) noexcept
        : m_removeHandler(std::exchange(other.m_removeHandler, nullptr)) {}
    Subscription& operator=(Subscription&& other) noexcept {
        if (this == &other) return *this;
        End();
        m_removeHandler = std::exchange(other.m_removeHandler, nullptr);
        return *this;
    }
    ~Subscription() { End(); }

    void End() {
        // The member is null from here on, so that later calls do nothing.
        const std::function<void()> removeHandler = std::exchange(m_removeHandler, nullptr);
        if (removeHandler) removeHandler();
    }

private:
    std::function<void()> m_removeHandler;
};

/// A list of handlers, called in the order in which they were added. Main thread only; see SharedEvent for
/// other threads.
///
/// Handlers may add and remove handlers while Raise() runs. This takes effect with the next Raise(). Raising
/// allocates no memory. Handlers whose owners are destroyed are removed automatically. A copy of an event
/// starts with the same handlers, and later changes to one don't affect the other.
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
        List& list = ListToModify();
        // Drop expired handlers before the list grows: an event that is never raised would keep them forever.
        if (list.size() == list.capacity()) {
            DropExpired(list);
            list.reserve(list.size() * 2 + 1);
        }
        list.push_back(std::move(handler));
        return *this;
    }
    /// Removes the handler; if it was added several times, only the last one. Does nothing if there is none.
    Event& operator-=(const Handler& handler) {
        Remove(handler);
        return *this;
    }
    /// Adds a handler that is removed when the returned Subscription is destroyed.
    [[nodiscard]] Subscription Subscribe(Handler handler) {
        *this += handler;
        // The subscription may outlive this event. Its weak pointer to `m_self` tells whether the event still
        // exists.
        if (!m_self) m_self = std::make_shared<Event*>(this);
        return Subscription([self = std::weak_ptr<Event*>(m_self), handler = std::move(handler)] {
            const std::shared_ptr<Event*> event = self.lock();
            if (event) (*event)->Remove(handler);
        });
    }
    void Clear() { m_handlers = nullptr; }
    bool Empty() const { return !m_handlers || m_handlers->empty(); }
    size_t Count() const { return m_handlers ? m_handlers->size() : 0; }

    /// Calls all handlers. Logs a handler's exception and goes on with the next handler.
    void Raise(Args... args) const {
        ForEachHandler(
            [&](const Handler& handler) { CatchAndLog("Event handler", [&] { handler(args...); }); });
    }
    /// Calls the handlers until one throws, and passes the exception on to the caller.
    void RaiseOrThrow(Args... args) const {
        ForEachHandler([&](const Handler& handler) { handler(args...); });
    }

private:
    using List = std::vector<Handler>;

    /// Calls `call` for each handler. Doesn't access the event's members once the first handler runs, because
    /// a handler may destroy the event.
    template <typename Call>
    void ForEachHandler(Call&& call) const {
        if (!m_handlers) return;
        if (std::any_of(m_handlers->begin(), m_handlers->end(), std::mem_fn(&Handler::Expired)))
            DropExpired(ListToModify());
        // Share the list during the calls. Then ListToModify() makes handlers that change the event modify a
        // copy, not the list of this loop.
        const std::shared_ptr<const List> handlers = m_handlers;
        for (const Handler& handler : *handlers) call(handler);
    }
    static void DropExpired(List& list) { std::erase_if(list, std::mem_fn(&Handler::Expired)); }
    /// Returns the list to modify. Copies it first if a running Raise() or a copied event uses it.
    List& ListToModify() const {
        if (!m_handlers) m_handlers = std::make_shared<List>();
        if (m_handlers.use_count() > 1) m_handlers = std::make_shared<List>(*m_handlers);
        return *m_handlers;
    }
    /// Removes the handler that equals `handler`; if there are several, the one added last.
    void Remove(const Handler& handler) {
        if (!m_handlers) return;
        const auto last = std::find(m_handlers->rbegin(), m_handlers->rend(), handler);
        if (last == m_handlers->rend()) return;
        // Keep the index instead of the iterator, because ListToModify() copies a list that is in use.
        const auto index = m_handlers->rend() - last - 1;
        List& list = ListToModify();
        list.erase(list.begin() + index);
    }

    mutable std::shared_ptr<List> m_handlers;
    /// Points to this event. Subscriptions hold weak pointers to it, which become null when the event is
    /// destroyed. Null until the first Subscribe(). Copies of the event have their own.
    std::shared_ptr<Event*> m_self;
};

/// An Event that any thread may change and raise. Handlers run on the thread that calls Raise().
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
    /// Returns a copy of the event with its current handlers.
    Event<Args...> Snapshot() const {
        std::lock_guard lock(m_mutex);
        return m_event;
    }

private:
    /// Applies `change` to a copy of the event, then replaces the event by this copy. The old event stays
    /// unchanged, because another thread may be calling its handlers.
    template <typename Change>
    SharedEvent& Edit(Change&& change) {
        // Declare `next` before the lock. In the end it holds the old handlers, which must be destroyed after
        // the mutex is unlocked: their destructors may change this event.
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
