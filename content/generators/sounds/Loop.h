#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace content {

/// A sound whose end meets its beginning: what reaches over the end goes on at the start.
class Loop {
public:
    static constexpr int Rate = 24000;

    explicit Loop(double seconds) : m_samples(static_cast<size_t>(seconds * Rate)) {}

    double Seconds() const { return static_cast<double>(m_samples.size()) / Rate; }

    // Notes, by their number on a piano that begins with 21. Times in seconds.

    /// A struck bar of wood and metal.
    void Strike(double start, int note, double loudness, double lasts = 1.2);
    /// Strings that swell and go.
    void Swell(double start, double lasts, int note, double loudness);
    /// Deep and round.
    void Pluck(double start, int note, double loudness);
    void Drum(double start, double loudness);
    void Brush(double start, double loudness);

    /// Anything from 0 to 1.
    double Any() { return (Noise() + 1) / 2; }

    /// A bird's note, which glides from one pitch to the other, in hertz.
    void Chirp(double start, double lasts, double from, double to, double loudness);
    /// A sentence in nobody's language, by a voice of this pitch.
    void Talk(double start, double lasts, double pitch, double loudness);
    /// A small wave that runs out.
    void Lap(double start, double lasts, double loudness);
    /// A bubble of air that rises in water.
    void Drop(double start, double pitch, double loudness, double lasts);
    /// Noise without its deep and sharp parts, which comes and goes a little.
    void Rush(double loudness, double deepest, double sharpest);

    /// The hall around it.
    void Echo(double loudness);
    /// At this loudness on average, from 0 to 1.
    std::vector<float> Finish(double loudness) const;

private:
    /// Adds what `wave` answers for each moment, in seconds since the start.
    template <typename Wave>
    void Add(double start, double lasts, Wave&& wave);
    double Noise();

    std::vector<double> m_samples;
    uint32_t m_random = 1;
};

}  // namespace content
