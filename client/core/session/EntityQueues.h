#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <unordered_map>
#include <utility>

#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Queues of operations that may take many frames, such as creating an avatar. There's one queue for each
/// entity id.
///
/// Operations on the same id run one after the other, in the order in which they were added: a player's exit
/// never runs before the entry. Different ids don't wait for each other. If an operation throws or takes too
/// long, the queue goes on with the next one.
template <typename Operation>
class EntityQueues {
public:
    /// Callback with which an operation reports its end. Further calls do nothing.
    using Done = std::function<void()>;
    using Run = std::function<void(const Operation& operation, const Done& done)>;

    /// `maxSeconds`: time after which the queue stops waiting for an operation.
    EntityQueues(double maxSeconds, Run run) : m_maxSeconds(maxSeconds), m_run(std::move(run)) {}

    /// Adds an operation, and starts it unless another one for this id is running. `now`: time in seconds.
    void Add(uint64_t id, Operation operation, double now) {
        m_now = now;
        m_queues[id].waiting.push_back(std::move(operation));
        StartNext(id);
    }

    /// Starts the next operation for this id, unless one is running.
    void StartNext(uint64_t id) {
        // Some operations end before Start() returns. Go on until one keeps running, or none is left.
        while (true) {
            const auto found = m_queues.find(id);
            if (found == m_queues.end()) return;
            Queue& queue = found->second;
            // An operation that ends before Start() returns calls this function a second time. Leave the next
            // operation to the first call.
            const bool isBusy = queue.runningTicket != NoTicket || queue.isStarting;
            if (isBusy) return;

            if (queue.waiting.empty()) {
                m_queues.erase(found);
                return;
            }
            const Operation operation = std::move(queue.waiting.front());
            queue.waiting.pop_front();
            Start(id, queue, operation);
        }
    }

    bool IsRunning(uint64_t id) const {
        const auto found = m_queues.find(id);
        return found != m_queues.end() && found->second.runningTicket != NoTicket;
    }

    /// Stops waiting for operations that have reached the time limit. Call this once per frame.
    void CheckTimeouts(double now) {
        m_now = now;
        while (!m_deadlines.empty() && m_deadlines.front().time <= now) {
            const Deadline deadline = m_deadlines.front();
            m_deadlines.pop_front();
            const bool hasFinished = !IsRunning(deadline.id, deadline.ticket);
            if (hasFinished) continue;

            engine::LogWarning(
                "An operation on the entity {0} didn't finish within {1} seconds; the next one may start",
                deadline.id, m_maxSeconds);
            End(deadline.id, deadline.ticket);
        }
    }

    /// Removes all waiting operations. Running operations continue, but new ones no longer wait for them.
    void Clear() {
        for (auto& [id, queue] : m_queues) {
            queue.waiting.clear();
            queue.runningTicket = NoTicket;
        }
        // An operation may call this while Start() still uses its queue. StartNext() erases that queue later.
        std::erase_if(m_queues, [](const auto& idAndQueue) { return !idAndQueue.second.isStarting; });
        m_deadlines.clear();
    }

private:
    /// Each operation has a ticket: a number of its own, from 1 on.
    static constexpr uint64_t NoTicket = 0;

    struct Queue {
        std::deque<Operation> waiting;
        /// Ticket of the running operation. NoTicket if none is running.
        uint64_t runningTicket = NoTicket;
        /// True while Start() calls an operation of this queue. The queue must not be erased during this
        /// call.
        bool isStarting = false;
    };
    /// When the queue stops waiting for the operation with this ticket.
    struct Deadline {
        double time;
        uint64_t id, ticket;
    };

    /// Starts an operation. It may end before this returns, or keep running. If it has ended, the caller,
    /// StartNext(), starts the next one.
    void Start(uint64_t id, Queue& queue, const Operation& operation) {
        const uint64_t ticket = ++m_lastTicket;
        const Done done = [this, life = std::weak_ptr(m_life), id, ticket] {
            if (!life.expired()) End(id, ticket);
        };

        queue.runningTicket = ticket;
        // Keep `queue` from being erased if the operation calls `done` or Clear().
        queue.isStarting = true;
        const bool hasThrown = !engine::CatchAndLog("Can't add, change or remove a nearby entity",
                                                    [&] { m_run(operation, done); });
        queue.isStarting = false;

        // False if the operation has called `done` already, or Clear().
        const bool isRunning = queue.runningTicket == ticket;
        if (!isRunning) return;
        if (hasThrown)
            queue.runningTicket = NoTicket;
        else
            m_deadlines.push_back({m_now + m_maxSeconds, id, ticket});
    }

    bool IsRunning(uint64_t id, uint64_t ticket) const {
        const auto found = m_queues.find(id);
        return found != m_queues.end() && found->second.runningTicket == ticket;
    }

    /// Ends the operation with this ticket, and starts the next one.
    void End(uint64_t id, uint64_t ticket) {
        // Ignore an operation that ends twice or too late: the next one may be running.
        if (!IsRunning(id, ticket)) return;
        m_queues.find(id)->second.runningTicket = NoTicket;
        StartNext(id);
    }

    const double m_maxSeconds;
    const Run m_run;
    std::unordered_map<uint64_t, Queue> m_queues;
    /// Deadlines of the operations, the earliest first.
    std::deque<Deadline> m_deadlines;
    /// Time of the last call of Add() or CheckTimeouts(), in seconds.
    double m_now = 0;
    uint64_t m_lastTicket = 0;
    /// Expires with this object, so that late Done callbacks notice that it's gone.
    const std::shared_ptr<bool> m_life = std::make_shared<bool>();
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
