#pragma once

#include <AL/al.h>
#include <AL/alc.h>
#include <opus/opus.h>

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

/// The direction and volume of a sound. The vector (x, y, z) points from the listener to the sound. Its axes
/// don't turn with the listener: for a listener who hasn't turned, x is to the right, y up and z ahead. Its
/// length says how distinct the direction is: 1 is clearest, and with 0 the sound comes from all sides.
struct Placing {
    float x = 0, y = 0, z = 0;
    float loudness = 0;

    /// Returns the same sound with its direction turned to the right by `angle`, in radians.
    Placing Turned(float angle) const;
};

/// Returns how far OpenAL's listener is turned to the right, in radians.
float ListenerHeading();

/// Plays a sound that arrives in Opus packets, with an OpenAL source. Position and volume change smoothly, so
/// that nothing clicks.
///
/// Packets don't arrive at regular times. To make up for that, some of them always wait in OpenAL's queue.
/// The queue is kept as short as possible by playing a little faster or slower, which nobody hears. If a
/// packet is missing, the decoder makes up sound that fades out.
class Voice {
public:
    Voice();
    ~Voice();
    Voice(const Voice&) = delete;
    Voice& operator=(const Voice&) = delete;

    /// Moves the sound's position and volume smoothly to `target`. After `seconds`, most of the change is
    /// done.
    void Glide(const Placing& target, float seconds = 0.2f);
    void Play(std::string_view packet);
    /// Moves position and volume on towards the target that Glide() has set, and keeps OpenAL's queue filled.
    /// `seconds`: time since the last step. `context`: the current OpenAL context, or null.
    void Update(float seconds, ALCcontext* context);
    /// Returns whether the target volume is 0 and the sound has faded out.
    bool IsSilent() const;

private:
    /// `Rate`: samples per second. `Packet`: samples in a packet that this library sends. `Longest`: samples
    /// in the longest packet that may arrive.
    static constexpr int Rate = 48000, Packet = Rate / 50, Longest = Rate * 120 / 1000;
    /// Value of `m_leastWaiting` at the start of each second, larger than any real number of waiting samples.
    static constexpr int MoreThanPossible = 1 << 30;

    /// Creates the OpenAL source and its buffers.
    void Open();
    /// Moves `m_now` towards `m_target`.
    void MoveToTarget(float seconds);
    /// Gives the source the position and volume in `m_now`.
    void PositionSource();
    /// Adds the first `samples` of `m_samples` to the source's queue. Their volume changes smoothly from that
    /// of the samples before them to `level`, which is from 0 to 1.
    void QueueSamples(int samples, float level);
    /// Removes played buffers from the source's queue, so that they can be used again.
    void ReclaimBuffers();
    /// Prepares the source for the next samples after its queue has run empty, which has stopped it.
    void ResetStoppedSource();
    /// Returns how many samples wait to be played.
    int WaitingSamples() const;
    /// The next three functions get the number of waiting samples. This one updates `m_mixerSamples`.
    void EstimateMixerSamples(int waiting);
    /// Makes up a packet if too few samples are waiting.
    void FillGap(int waiting);
    /// Once per second, sets how fast the source plays, so that the queue gets neither empty nor long.
    void AdjustSpeed(float seconds, int waiting);

    std::unique_ptr<OpusDecoder, void (*)(OpusDecoder*)> m_decoder;
    std::vector<float> m_samples;
    ALCcontext* m_context = nullptr;
    ALuint m_source = 0;
    std::vector<ALuint> m_buffers;
    /// `m_free`: buffers that aren't in the source's queue. `m_queued`: number of samples in the queue.
    std::vector<ALuint> m_free;
    int m_queued = 0;

    /// Position and volume at this moment, and those that Glide() has set.
    Placing m_now, m_target;
    float m_glideSeconds = 0.2f;
    /// Whether Glide() was called before.
    bool m_hasTarget = false;

    /// Volume at the end of the queue, from 0 to 1. If packets are missing, it falls to 0 step by step.
    float m_level = 0;
    bool m_playing = false;
    /// Estimate of how many samples OpenAL's mixer takes at once. The queue must always hold more than that.
    int m_mixerSamples = 1024;
    /// Numbers of samples since the beginning. `m_total`: queued. `m_played`: played.
    int64_t m_total = 0, m_played = 0;
    /// The smallest number of samples that have waited in the queue during the current second.
    int m_leastWaiting = MoreThanPossible;
    /// Seconds since AdjustSpeed() last set the speed, which it does once per second.
    float m_sinceAdjustment = 0;
};
