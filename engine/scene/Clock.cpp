#include "engine/scene/Clock.h"

#include <algorithm>

namespace engine {

Clock::Clock() = default;

double Clock::RealTime() const {
    if (m_manual) return m_manualTime;
    return std::chrono::duration<double>(Steady::now() - m_start).count();
}

int64_t Clock::UtcMilliseconds() const {
    if (m_manual) return m_manualUtc + static_cast<int64_t>(m_manualTime * 1000);
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

std::tm Clock::LocalTime(int64_t utcMilliseconds) {
    using namespace std::chrono;
    const std::time_t seconds = floor<std::chrono::seconds>(milliseconds(utcMilliseconds)).count();
    std::tm local{};
    localtime_r(&seconds, &local);
    return local;
}

void Clock::SetManual(int64_t utcMilliseconds) {
    // RealTime() continues from its current value. The wall clock shows `m_manualUtc` plus RealTime(), which
    // is `utcMilliseconds` now.
    m_manualTime = RealTime();
    m_manualUtc = utcMilliseconds - static_cast<int64_t>(m_manualTime * 1000);
    m_manual = true;
}

void Clock::BeginFrame() {
    double passed;
    if (m_manual) {
        // AddTime() has set the length of this frame.
        passed = m_nextFrameLength.exchange(0);
        m_manualTime = m_manualTime + passed;
    } else {
        const double now = RealTime();
        passed = std::min(now - m_lastReal, LongestFrame);
        m_lastReal = now;
    }
    // Other threads only read the clocks, so adding to them needs no atomic `+=`.
    m_unscaledFrameTime = static_cast<float>(passed);
    m_unscaledTime = m_unscaledTime + passed;
    m_frameTime = static_cast<float>(passed * m_scale);
    m_time = m_time + passed * m_scale;
    ++m_frames;
}

}  // namespace engine
