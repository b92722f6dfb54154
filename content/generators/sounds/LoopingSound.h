#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace content {

/// A sound that can be played in a loop without a break: notes that last beyond the end of the loop continue
/// at its beginning.
class LoopingSound {
public:
    static constexpr int Rate = 24000;

    explicit LoopingSound(double seconds) : m_samples(static_cast<size_t>(seconds * Rate)) {}

    double Seconds() const { return static_cast<double>(m_samples.size()) / Rate; }

    // Notes are MIDI numbers, where 69 is 440 hertz. Times are in seconds.

    /// Adds a note of a struck bar of wood and metal. `decay`: time until the note has faded to a third of
    /// its volume.
    void AddChime(double start, int note, double loudness, double decay = 1.2);
    /// Adds a note of strings, which fades in and out.
    void AddBowedNote(double start, double duration, int note, double loudness);
    /// Adds a deep, round note of a plucked bass.
    void AddBassNote(double start, int note, double loudness);
    void AddDrumBeat(double start, double loudness);
    /// Adds the short hiss of a brush on a drum.
    void AddBrushStroke(double start, double loudness);

    /// Returns a random number from 0 to 1.
    double Random() { return (Noise() + 1) / 2; }

    /// Adds a bird's note, which glides from one pitch to another, in hertz.
    void AddChirp(double start, double duration, double firstPitch, double lastPitch, double loudness);
    /// Adds a sentence of meaningless speech. `pitch`: pitch of the voice in hertz.
    void AddSpeech(double start, double duration, double pitch, double loudness);
    /// Adds a small wave that breaks and runs out.
    void AddWaterWave(double start, double duration, double loudness);
    /// Adds an air bubble that rises in water. `pitch` is in hertz. `decay`: time until the sound has faded
    /// to a third of its volume.
    void AddBubble(double start, double pitch, double loudness, double decay);
    /// Adds noise with frequencies between `deepest` and `sharpest`, in hertz. It lasts for the whole loop,
    /// and its volume changes a little.
    void AddNoise(double loudness, double deepest, double sharpest);

    /// Adds the echo of a hall to all sounds so far.
    void AddEcho(double loudness);
    /// Returns the samples of the loop. `loudness`: their average volume, from 0 to 1.
    std::vector<float> ToSamples(double loudness) const;

private:
    /// Adds a sound. `wave` returns the sample for a time in seconds since `start`.
    template <typename Wave>
    void Add(double start, double duration, Wave&& wave);
    /// Returns a random number from -1 to 1.
    double Noise();

    std::vector<double> m_samples;
    uint32_t m_random = 1;  // state of the random number generator
};

}  // namespace content
