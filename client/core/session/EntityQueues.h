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

    /// `limit`: seconds after which the queue stops waiting for an operation.
    EntityQueues(double limit, Run run) : m_limit(limit), m_run(std::move(run)) {}

    void Add(uint64_t id, Operation operation, double now) {
        m_now = now;
        m_queues[id].waiting.push_back(std::move(operation));
        StartNext(id);
    }

    /// Starts the next operation for this id, unless one is running.
    void StartNext(uint64_t id) {
        while (true) {
            const auto found = m_queues.find(id);
            if (found == m_queues.end() || found->second.ticket != 0 || found->second.starting) return;
            Queue& queue = found->second;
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
        return found != m_queues.end() && found->second.ticket != 0;
    }

    /// Stops waiting for operations that have reached the time limit. Call this once per frame.
    void CheckTimeouts(double now) {
        m_now = now;
        while (!m_limits.empty() && m_limits.front().time <= now) {
            const Limit limit = m_limits.front();
            m_limits.pop_front();
            if (!IsCurrent(limit.id, limit.ticket)) continue;
            engine::LogWarning(
                "An operation on the entity {0} didn't finish within {1} seconds; the next one may start",
                limit.id, m_limit);
            End(limit.id, limit.ticket);
        }
    }

    /// Removes all waiting operations. Running operations continue, but new ones no longer wait for them.
    void Clear() {
        for (auto& [id, queue] : m_queues) {
            queue.waiting.clear();
            queue.ticket = 0;
        }
        std::erase_if(m_queues, [](const auto& entry) { return !entry.second.starting; });
        m_limits.clear();
    }

private:
    struct Queue {
        std::deque<Operation> waiting;
        /// Number of the running operation; 0 if none is running.
        uint64_t ticket = 0;
        /// True while Start() calls an operation of this queue. The queue must not be erased during this
        /// call.
        bool starting = false;
    };
    struct Limit {
        double time;
        uint64_t id, ticket;
    };

    void Start(uint64_t id, Queue& queue, const Operation& operation) {
        const uint64_t ticket = queue.ticket = ++m_lastTicket;
        queue.starting = true;
        const bool well = engine::CatchAndLog("Can't add, change or remove a nearby entity", [&] {
            m_run(operation, [this, life = std::weak_ptr(m_life), id, ticket] {
                if (!life.expired()) End(id, ticket);
            });
        });
        queue.starting = false;
        if (!well && queue.ticket == ticket) queue.ticket = 0;
        if (queue.ticket == ticket) m_limits.push_back({m_now + m_limit, id, ticket});
    }

    bool IsCurrent(uint64_t id, uint64_t ticket) const {
        const auto found = m_queues.find(id);
        return found != m_queues.end() && found->second.ticket == ticket;
    }

    void End(uint64_t id, uint64_t ticket) {
        if (!IsCurrent(id, ticket)) return;
        m_queues.find(id)->second.ticket = 0;
        StartNext(id);
    }

    const double m_limit;
    const Run m_run;
    std::unordered_map<uint64_t, Queue> m_queues;
    /// Time limits of the operations, the earliest first.
    std::deque<Limit> m_limits;
    double m_now = 0;
    uint64_t m_lastTicket = 0;
    /// Expires with this object, so that late Done callbacks notice that it's gone.
    const std::shared_ptr<bool> m_life = std::make_shared<bool>();
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
