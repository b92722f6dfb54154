#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <set>
#include <utility>

#include "outside/server/Limits.h"

namespace outside {

/// Tracks how many bytes of messages one connection holds in memory: incomplete incoming messages, and data
/// that isn't sent yet.
///
/// When all connections together hold more than limits::BufferedBytes, the server closes the one that has
/// held the most for the longest (bytes times age). A large transfer survives as long as it makes progress,
/// while even a small one is closed at some point if it has stalled. Use this on the server's thread.
class MemoryUse {
public:
    struct Sum {
        std::set<MemoryUse*> connections;
        size_t bytes = 0;
    };

    /// `closeConnection`: closes the connection and frees the data that it holds.
    MemoryUse(Sum& sum, std::function<void()> closeConnection)
        : m_sum(sum), m_closeConnection(std::move(closeConnection)) {
        sum.connections.insert(this);
    }
    ~MemoryUse() {
        m_sum.bytes -= m_bytes;
        m_sum.connections.erase(this);
    }
    MemoryUse(const MemoryUse&) = delete;

    /// Sets how many bytes the connection holds now. If all connections together hold too many, this closes
    /// one of them, which may be this one.
    void Set(size_t bytes) {
        const auto now = Clock::now();
        if (bytes > m_bytes) {
            // The new bytes have just arrived, so they lower the average age. Thus a slow connection that
            // always holds a few bytes doesn't count as stalled.
            const Clock::duration averageAge(int64_t(BytesTimesAge(now) / double(bytes)));
            m_averageArrival = now - averageAge;
        }

        m_sum.bytes += bytes - m_bytes;
        m_bytes = bytes;
        if (m_sum.bytes > limits::BufferedBytes) CloseWorstConnection(now);
    }

private:
    using Clock = std::chrono::steady_clock;

    double BytesTimesAge(Clock::time_point now) const {
        return double(m_bytes) * double((now - m_averageArrival).count());
    }

    void CloseWorstConnection(Clock::time_point now) {
        const auto cost = [now](const MemoryUse* use) { return use->BytesTimesAge(now); };
        MemoryUse& worst = **std::ranges::max_element(m_sum.connections, {}, cost);
        m_sum.bytes -= worst.m_bytes;
        worst.m_bytes = 0;
        worst.m_closeConnection();
    }

    Sum& m_sum;
    std::function<void()> m_closeConnection;
    size_t m_bytes = 0;
    /// Average time at which the bytes have arrived.
    Clock::time_point m_averageArrival;
};

}  // namespace outside
