#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <ctime>

namespace engine {

/// All of the application's clocks. Frame values stay the same within a frame and may be read from any
/// thread.
///
/// A test makes the clock manual and steps it: then every clock, the wall clock included, stands still
/// between steps.
class Clock {
public:
    /// Seconds. A frame that took longer (a debugger, a sleeping device) would throw physics and movement off,
    /// and counts as this.
    static constexpr double LongestFrame = 1.0 / 3;

    Clock();

    /// Seconds of game time since start, following TimeScale.
    double Time() const { return m_time; }
    /// Seconds of game time that the last frame took.
    float FrameTime() const { return m_frameTime; }
    double UnscaledTime() const { return m_unscaledTime; }
    float UnscaledFrameTime() const { return m_unscaledFrameTime; }
    uint64_t FrameCount() const { return m_frames; }

    float TimeScale() const { return m_scale; }
    void SetTimeScale(float scale) { m_scale = scale; }

    /// Seconds since start, running on within a frame.
    double RealTime() const;
    int64_t UtcMilliseconds() const;
    /// The device's local date and time, now or at another moment.
    std::tm LocalTime() const { return LocalTime(UtcMilliseconds()); }
    static std::tm LocalTime(int64_t utcMilliseconds);

    /// From now on time passes only by Step().
    void SetManual(int64_t utcMilliseconds = 1'700'000'000'000);
    bool Manual() const { return m_manual; }
    /// The next frame takes this long.
    void Step(double seconds) { m_pending = m_pending + seconds; }

    /// Called once at the start of each frame.
    void BeginFrame();

private:
    using Steady = std::chrono::steady_clock;

    Steady::time_point m_start = Steady::now();
    std::atomic<double> m_time{0}, m_unscaledTime{0}, m_pending{0}, m_manualTime{0};
    std::atomic<float> m_frameTime{0}, m_unscaledFrameTime{0}, m_scale{1};
    std::atomic<uint64_t> m_frames{0};
    std::atomic<bool> m_manual{false};
    std::atomic<int64_t> m_manualUtc{0};
    double m_lastReal = 0;
};

}  // namespace engine
