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
struct Placement {
    float x = 0, y = 0, z = 0;
    float volume = 0;

    /// Returns the same sound with its direction turned to the right by `angle`, in radians.
    Placement Turned(float angle) const;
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
    void GlideTo(const Placement& target, float seconds = 0.2f);
    void Play(std::string_view packet);
    /// Moves position and volume on towards the target that GlideTo() has set, and keeps OpenAL's queue
    /// filled. `seconds`: time since the last step. `context`: the current OpenAL context, or null.
    void Update(float seconds, ALCcontext* context);
    /// Returns whether the target volume is 0 and the sound has faded out.
    bool IsSilent() const;

private:
    /// `SampleRate`: samples per second. `PacketSamples`: samples in a packet that this library sends, which
    /// lasts 20 ms. `LongestPacketSamples`: samples in the longest packet that may arrive, which lasts 120
    /// ms.
    static constexpr int SampleRate = 48000, PacketSamples = SampleRate / 50,
                         LongestPacketSamples = SampleRate * 120 / 1000;
    /// Value of `m_leastWaitingSamples` at the start of each second, larger than any real number of waiting
    /// samples.
    static constexpr int MoreThanPossible = 1 << 30;

    void CreateSource();
    void MoveToTarget(float seconds);
    void PositionSource();
    void QueueSamples(int samples, float level);
    void ReclaimBuffers();
    void ResetStoppedSource();
    int WaitingSamples() const;
    void EstimateSamplesPerMix(int waiting);
    void FillGap(int waiting);
    void AdjustSpeed(float seconds, int waiting);

    std::unique_ptr<OpusDecoder, void (*)(OpusDecoder*)> m_decoder;
    std::vector<float> m_samples;
    ALCcontext* m_context = nullptr;
    ALuint m_source = 0;
    std::vector<ALuint> m_buffers;
    /// `m_freeBuffers`: buffers that aren't in the source's queue. `m_queuedSamples`: number of samples in
    /// the queue.
    std::vector<ALuint> m_freeBuffers;
    int m_queuedSamples = 0;

    /// Position and volume at this moment, and those that GlideTo() has set.
    Placement m_current, m_target;
    float m_glideSeconds = 0.2f;
    /// Whether GlideTo() was called before.
    bool m_hasTarget = false;

    /// Volume at the end of the queue, from 0 to 1. If packets are missing, it falls to 0 step by step.
    float m_lastLevel = 0;
    bool m_isPlaying = false;
    /// Estimate of how many samples OpenAL's mixer takes at once. The queue must always hold more than that.
    int m_samplesPerMix = 1024;
    /// Numbers of samples since the beginning. `m_samplesEverQueued`: queued. `m_samplesEverPlayed`: played.
    int64_t m_samplesEverQueued = 0, m_samplesEverPlayed = 0;
    /// The smallest number of samples that have waited in the queue during the current second.
    int m_leastWaitingSamples = MoreThanPossible;
    /// Seconds since AdjustSpeed() last set the speed, which it does once per second.
    float m_secondsSinceAdjustment = 0;
};
