#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <ctime>

namespace engine {

/// All clocks of the application. They can be read on any thread. During a frame, they stand still, except
/// for the real time and the date.
///
/// Tests call SetManual(): then all clocks, including the wall clock, stand still between calls of AddTime().
class Clock {
public:
    /// Maximum length of a frame on the clocks, in seconds. If a frame took longer, because of a debugger or
    /// a sleeping device, it counts as this long, so that physics and movement don't go wrong.
    static constexpr double LongestFrame = 1.0 / 3;

    Clock();

    /// Returns the game time since the start, in seconds. It runs faster or slower with TimeScale().
    double Time() const { return m_time; }
    /// Returns the game time that the last frame took, in seconds.
    float FrameTime() const { return m_frameTime; }
    double UnscaledTime() const { return m_unscaledTime; }
    float UnscaledFrameTime() const { return m_unscaledFrameTime; }
    uint64_t FrameCount() const { return m_frames; }

    float TimeScale() const { return m_scale; }
    void SetTimeScale(float scale) { m_scale = scale; }

    /// Returns the real time since the start, in seconds. Unlike Time(), it also advances within a frame.
    double RealTime() const;
    int64_t UtcMilliseconds() const;
    /// Returns the device's local date and time, for now or for the given moment.
    std::tm LocalTime() const { return LocalTime(UtcMilliseconds()); }
    static std::tm LocalTime(int64_t utcMilliseconds);

    /// Makes the clock manual: from now on, time passes only by calls of AddTime(). Sets the wall clock to
    /// `utcMilliseconds`.
    void SetManual(int64_t utcMilliseconds = 1'700'000'000'000);
    bool IsManual() const { return m_manual; }
    /// Adds `seconds` to the length of the next frame. Only for a manual clock.
    void AddTime(double seconds) { m_nextFrameLength = m_nextFrameLength + seconds; }

    /// Advances the clocks. Called once at the start of each frame.
    void BeginFrame();

private:
    using Steady = std::chrono::steady_clock;

    Steady::time_point m_start = Steady::now();
    std::atomic<double> m_time{0}, m_unscaledTime{0}, m_nextFrameLength{0}, m_manualTime{0};
    std::atomic<float> m_frameTime{0}, m_unscaledFrameTime{0}, m_scale{1};
    std::atomic<uint64_t> m_frames{0};
    std::atomic<bool> m_manual{false};
    /// What the manual wall clock showed, or would have shown, at the application's start. In milliseconds.
    std::atomic<int64_t> m_manualUtc{0};
    /// RealTime() at the start of the last frame. Not used by a manual clock.
    double m_lastReal = 0;
};

}  // namespace engine
