#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <set>
#include <utility>

#include "outside/server/Limits.h"

namespace outside {

/// What one line keeps in memory: bytes that haven't come to their end, and bytes that haven't left yet.
///
/// When all lines together keep more than limits::Held, one is cut off: who has kept the most for the
/// longest. So what goes on its way stays, however large, and what stands still goes, however small. On the
/// server's thread.
class Held {
public:
    struct Sum {
        std::set<Held*> lines;
        size_t bytes = 0;
    };

    /// `cutOff` closes the line, and drops what waits there.
    Held(Sum& sum, std::function<void()> cutOff) : m_sum(sum), m_cutOff(std::move(cutOff)) {
        sum.lines.insert(this);
    }
    ~Held() {
        m_sum.bytes -= m_bytes;
        m_sum.lines.erase(this);
    }
    Held(const Held&) = delete;

    void Set(size_t bytes) {
        const auto now = Clock::now();
        const auto cost = [now](const Held* line) {
            return double(line->m_bytes) * double((now - line->m_since).count());
        };
        // What comes anew is young: a slow line that always keeps a little isn't one that stands still.
        if (bytes > m_bytes) m_since = now - Clock::duration(int64_t(cost(this) / double(bytes)));
        m_sum.bytes += bytes - m_bytes;
        m_bytes = bytes;
        if (m_sum.bytes <= limits::Held) return;
        Held& most = **std::ranges::max_element(m_sum.lines, {}, cost);
        m_sum.bytes -= std::exchange(most.m_bytes, 0);
        most.m_cutOff();
    }

private:
    using Clock = std::chrono::steady_clock;

    Sum& m_sum;
    std::function<void()> m_cutOff;
    size_t m_bytes = 0;
    /// When what it keeps has come, on average.
    Clock::time_point m_since;
};

}  // namespace outside
