#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <unordered_map>
#include <utility>

#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Work on entities that may take many frames, such as making an avatar.
///
/// Of one id a single operation runs at a time, in the order added, so that a leave never overtakes its
/// enter; different ids don't wait for each other. An operation that fails ends, and one that isn't done in
/// time is given up: what comes later for its id still counts.
template <typename Operation>
class EntityQueues {
public:
    /// Ends the operation that it was made for. Any further call does nothing.
    using Done = std::function<void()>;
    using Run = std::function<void(const Operation& operation, const Done& done)>;

    /// `limit`: seconds until an operation is given up.
    EntityQueues(double limit, Run run) : m_limit(limit), m_run(std::move(run)) {}

    void Add(uint64_t id, Operation operation, double now) {
        m_now = now;
        m_queues[id].waiting.push_back(std::move(operation));
        Deal(id);
    }

    /// Starts what waits for this id, unless something runs.
    void Deal(uint64_t id) {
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

    bool Dealing(uint64_t id) const {
        const auto found = m_queues.find(id);
        return found != m_queues.end() && found->second.ticket != 0;
    }

    /// Once a frame: gives up what has taken too long.
    void Step(double now) {
        m_now = now;
        while (!m_limits.empty() && m_limits.front().time <= now) {
            const Limit limit = m_limits.front();
            m_limits.pop_front();
            if (!Runs(limit.id, limit.ticket)) continue;
            engine::LogWarning("Nothing came of entity {0} in {1} seconds", limit.id, m_limit);
            End(limit.id, limit.ticket);
        }
    }

    /// Forgets what waits. What runs may end as it likes: it holds nothing up any more.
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
        /// Of the operation that runs; 0 when none does.
        uint64_t ticket = 0;
        /// Its first part runs further up the stack.
        bool starting = false;
    };
    struct Limit {
        double time;
        uint64_t id, ticket;
    };

    void Start(uint64_t id, Queue& queue, const Operation& operation) {
        const uint64_t ticket = queue.ticket = ++m_lastTicket;
        queue.starting = true;
        const bool well = engine::Guarded("Nearby entity", [&] {
            m_run(operation, [this, life = std::weak_ptr(m_life), id, ticket] {
                if (!life.expired()) End(id, ticket);
            });
        });
        queue.starting = false;
        if (!well && queue.ticket == ticket) queue.ticket = 0;
        if (queue.ticket == ticket) m_limits.push_back({m_now + m_limit, id, ticket});
    }

    bool Runs(uint64_t id, uint64_t ticket) const {
        const auto found = m_queues.find(id);
        return found != m_queues.end() && found->second.ticket == ticket;
    }

    void End(uint64_t id, uint64_t ticket) {
        if (!Runs(id, ticket)) return;
        m_queues.find(id)->second.ticket = 0;
        Deal(id);
    }

    const double m_limit;
    const Run m_run;
    std::unordered_map<uint64_t, Queue> m_queues;
    /// In the order in which they fall due.
    std::deque<Limit> m_limits;
    double m_now = 0;
    uint64_t m_lastTicket = 0;
    /// For ends that come later than this goes.
    const std::shared_ptr<bool> m_life = std::make_shared<bool>();
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
