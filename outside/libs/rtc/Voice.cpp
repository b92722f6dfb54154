#include "outside/libs/rtc/Voice.h"

#include <AL/alext.h>

#include <algorithm>
#include <cmath>

namespace {

constexpr ALsizei Buffers = 20;
/// OpenAL can only make sounds quieter. So the samples are amplified by this factor, and the source's volume
/// is divided by it.
constexpr float Amplification = 4;
/// Length of the fade-in after a pause, in samples.
constexpr int RiseSamples = 240;
/// `SpareSamples`: samples that should wait in the queue besides those that the mixer takes at once. If less
/// than half of them are left, the decoder makes up a packet. `MostSamplesPerMix`: upper limit for
/// `m_samplesPerMix`.
constexpr int SpareSamples = 960, MostSamplesPerMix = 9600;
/// The decoder makes up packets in place of missing ones. Each of them is quieter than the one before by this
/// part of the full volume.
constexpr float FadeStep = 0.34f;
/// Radius of the OpenAL source, whose distance from the listener is at most 1. Because of the radius, the
/// sound's direction is less distinct the closer the source is.
constexpr float Radius = 0.2f;
constexpr float Inaudible = 0.001f;

}  // namespace

Placement Placement::Turned(float angle) const {
    const float cosine = std::cos(angle), sine = std::sin(angle);
    return {x * cosine + z * sine, y, z * cosine - x * sine, volume};
}

float ListenerHeading() {
    // The listener's forward and up vectors. OpenAL's z axis points backwards. Without a context, this stays
    // the direction ahead.
    ALfloat orientation[6] = {0, 0, -1};
    alGetListenerfv(AL_ORIENTATION, orientation);
    return std::atan2(orientation[0], -orientation[2]);
}

Voice::Voice()
    : m_decoder(opus_decoder_create(SampleRate, /*channels=*/1, /*error=*/nullptr), opus_decoder_destroy),
      m_samples(LongestPacketSamples) {}

Voice::~Voice() {
    if (!m_source) return;
    constexpr ALint NoBuffer = 0;
    alSourceStop(m_source);
    alSourcei(m_source, AL_BUFFER, NoBuffer);
    alDeleteSources(1, &m_source);
    alDeleteBuffers(Buffers, m_buffers.data());
}

void Voice::GlideTo(const Placement& target, float seconds) {
    m_target = target;
    m_glideSeconds = seconds;
    // A new sound fades in at its position, instead of moving there.
    if (!m_hasTarget) m_current = {.x = target.x, .y = target.y, .z = target.z, .volume = 0};
    m_hasTarget = true;
}

bool Voice::IsSilent() const { return m_target.volume == 0 && m_current.volume < Inaudible; }

/// Creates the OpenAL source and its buffers.
void Voice::CreateSource() {
    alGenSources(1, &m_source);
    if (!m_source) return;

    m_buffers.resize(Buffers);
    alGenBuffers(Buffers, m_buffers.data());
    m_freeBuffers = m_buffers;
    m_queuedSamples = 0;
    m_isPlaying = false;
    m_lastLevel = 0;

    // The source's position is relative to the listener, and doesn't affect the volume. Because of the
    // radius, the direction of a close sound is less distinct.
    alSourcei(m_source, AL_SOURCE_RELATIVE, AL_TRUE);
    alSourcef(m_source, AL_ROLLOFF_FACTOR, 0);
    alSourcef(m_source, AL_SOURCE_RADIUS, Radius);
}

// Decodes an Opus packet and queues its sound.
void Voice::Play(std::string_view packet) {
    if (!m_source) return;
    const int samples = opus_decode_float(
        m_decoder.get(), reinterpret_cast<const unsigned char*>(packet.data()),
        static_cast<opus_int32>(packet.size()), m_samples.data(), LongestPacketSamples, /*decode_fec=*/0);
    constexpr float FullLevel = 1;
    if (samples > 0) QueueSamples(samples, FullLevel);
}

/// Adds the first `samples` of `m_samples` to the source's queue. Their volume changes smoothly from that of
/// the samples before them to `level`, which is from 0 to 1.
void Voice::QueueSamples(int samples, float level) {
    ReclaimBuffers();
    if (m_freeBuffers.empty()) return;

    // Fade from the previous samples' level to the new one: quickly if it rises, otherwise over all samples.
    const int fadeSamples = level > m_lastLevel ? std::min(RiseSamples, samples) : samples;
    for (int i = 0; i < samples; ++i) {
        const float progress = std::min(static_cast<float>(i) / static_cast<float>(fadeSamples), 1.0f);
        // Amplify the samples here, since OpenAL can only make them quieter.
        m_samples[static_cast<size_t>(i)] *= Amplification * (m_lastLevel + (level - m_lastLevel) * progress);
    }
    m_lastLevel = level;

    const ALuint buffer = m_freeBuffers.back();
    m_freeBuffers.pop_back();
    alBufferData(buffer, AL_FORMAT_MONO_FLOAT32, m_samples.data(),
                 samples * static_cast<ALsizei>(sizeof(float)), SampleRate);
    alSourceQueueBuffers(m_source, 1, &buffer);
    m_queuedSamples += samples;
    m_samplesEverQueued += samples;

    // Begin to play only when enough samples are waiting, or the queue would soon run empty.
    const bool canStart = !m_isPlaying && m_queuedSamples >= m_samplesPerMix + 2 * SpareSamples;
    if (canStart) {
        alSourcePlay(m_source);
        m_isPlaying = true;
    }
}

/// Removes played buffers from the source's queue, so that they can be used again.
void Voice::ReclaimBuffers() {
    ALint state = 0, played = 0;
    alGetSourcei(m_source, AL_SOURCE_STATE, &state);
    alGetSourcei(m_source, AL_BUFFERS_PROCESSED, &played);
    // Take the played buffers out of the source's queue, so that they can be used again.
    for (; played > 0; --played) {
        ALuint buffer = 0;
        ALint bytes = 0;
        alSourceUnqueueBuffers(m_source, 1, &buffer);
        alGetBufferi(buffer, AL_SIZE, &bytes);
        m_queuedSamples -= bytes / static_cast<int>(sizeof(float));
        m_freeBuffers.push_back(buffer);
    }

    // OpenAL stops a source whose queue runs empty.
    const bool hasStopped = m_isPlaying && state != AL_PLAYING;
    if (hasStopped) ResetStoppedSource();
}

/// Prepares the source for the next samples after its queue has run empty, which has stopped it.
void Voice::ResetStoppedSource() {
    m_isPlaying = false;
    // Let more samples wait next time if the queue ran empty in the middle of speech.
    const bool wasAudible = m_lastLevel > 0;
    if (wasAudible) m_samplesPerMix = std::min(m_samplesPerMix + SpareSamples, MostSamplesPerMix);
    m_lastLevel = 0;
    m_samplesEverPlayed = m_samplesEverQueued;
    // Rewind the source, or OpenAL would treat the next buffers as already played.
    alSourceRewind(m_source);
}

/// Returns how many samples wait to be played.
int Voice::WaitingSamples() const {
    ALint offset = 0;
    alGetSourcei(m_source, AL_SAMPLE_OFFSET, &offset);
    return m_queuedSamples - offset;
}

void Voice::Update(float seconds, ALCcontext* context) {
    if (context != m_context) {
        // The old context is gone, together with its source and buffers. So only forget them.
        m_context = context;
        m_source = 0;
        m_buffers.clear();
    }
    MoveToTarget(seconds);
    if (context && !m_source) CreateSource();
    if (!m_source) return;

    PositionSource();
    ReclaimBuffers();
    if (!m_isPlaying) return;

    // Keep enough samples in the queue, but not more than needed.
    const int waiting = WaitingSamples();
    EstimateSamplesPerMix(waiting);
    FillGap(waiting);
    AdjustSpeed(seconds, waiting);
}

/// Moves `m_current` towards `m_target`.
void Voice::MoveToTarget(float seconds) {
    // Each step covers a part of the distance that is left, so the movement slows down towards its end.
    const float part = 1 - std::exp(-seconds / m_glideSeconds);
    const auto approach = [part](float& value, float target) { value += (target - value) * part; };
    approach(m_current.x, m_target.x);
    approach(m_current.y, m_target.y);
    approach(m_current.z, m_target.z);
    approach(m_current.volume, m_target.volume);
}

/// Gives the source the position and volume in `m_current`.
void Voice::PositionSource() {
    // OpenAL plays a sound from the side in one ear only, which is unpleasant after a while. So halve the
    // distance to the side, and move the sound to the front, which is -z, until it's as far away as before.
    const Placement heard = m_current.Turned(-ListenerHeading());
    const float aside = heard.x / 2;
    const float ahead = std::sqrt(heard.x * heard.x + heard.z * heard.z - aside * aside);
    alSource3f(m_source, AL_POSITION, aside, heard.y, -ahead);
    // QueueSamples() has amplified the samples.
    alSourcef(m_source, AL_GAIN, m_current.volume / Amplification);
}

/// Updates `m_samplesPerMix`. `waiting`: the number of waiting samples.
void Voice::EstimateSamplesPerMix(int waiting) {
    // OpenAL's mixer doesn't take single samples, but many at once. See how many it has taken this time.
    const int64_t played = m_samplesEverQueued - waiting;
    const int playedSinceLastStep =
        static_cast<int>(std::min<int64_t>(played - m_samplesEverPlayed, MostSamplesPerMix));
    m_samplesEverPlayed = played;

    // Raise the estimate at once if the mixer has taken more samples than expected, for example after a
    // delay. Lower it only slowly, over about 5 seconds: there are 100 steps per second.
    const int slightlyLower = m_samplesPerMix - 1 - m_samplesPerMix / 500;
    m_samplesPerMix = std::max(playedSinceLastStep, slightlyLower);
}

/// Makes up a packet if too few samples are waiting to be played.
void Voice::FillGap(int waiting) {
    // Besides the samples that the mixer takes at once, half of the spare ones have to be left.
    const bool isRunningOut = waiting < m_samplesPerMix + SpareSamples / 2;
    const bool hasFadedOut = m_lastLevel <= 0;
    if (!isRunningOut || hasFadedOut) return;

    // The next packet is late or lost. Without one, the decoder continues the sound of the previous packets.
    // Let that sound fade out step by step.
    const int samples = opus_decode_float(m_decoder.get(), /*data=*/nullptr, /*len=*/0, m_samples.data(),
                                          PacketSamples, /*decode_fec=*/0);
    if (samples > 0) QueueSamples(samples, std::max(m_lastLevel - FadeStep, 0.0f));
}

/// Once per second, sets how fast the source plays, so that the queue gets neither empty nor long.
void Voice::AdjustSpeed(float seconds, int waiting) {
    // Once per second, look at the moment in which the fewest samples were waiting.
    m_leastWaitingSamples = std::min(m_leastWaitingSamples, waiting);
    m_secondsSinceAdjustment += seconds;
    if (m_secondsSinceAdjustment < 1) return;

    // Seconds of sound that have waited without need, or are missing if it's negative.
    const float surplus =
        static_cast<float>(m_leastWaitingSamples - m_samplesPerMix - SpareSamples) / SampleRate;
    // Use up a quarter of the surplus per second. Play at most 3 % faster, or 0.2 % slower, which nobody
    // hears.
    alSourcef(m_source, AL_PITCH, 1 + std::clamp(surplus * 0.25f, -0.002f, 0.03f));
    m_leastWaitingSamples = MoreThanPossible;
    m_secondsSinceAdjustment = 0;
}
