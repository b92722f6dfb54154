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
/// than half of them are left, the decoder makes up a packet. `MostMixerSamples`: upper limit for
/// `m_mixerSamples`.
constexpr int SpareSamples = 960, MostMixerSamples = 9600;
/// The decoder makes up packets in place of missing ones. Each of them is quieter than the one before by this
/// part of the full volume.
constexpr float FadeStep = 0.34f;
/// Radius of the OpenAL source, whose distance from the listener is at most 1. Because of the radius, the
/// sound's direction is less distinct the closer the source is.
constexpr float Radius = 0.2f;
constexpr float Inaudible = 0.001f;

}  // namespace

Placing Placing::Turned(float angle) const {
    const float cosine = std::cos(angle), sine = std::sin(angle);
    return {x * cosine + z * sine, y, z * cosine - x * sine, loudness};
}

float ListenerHeading() {
    // The listener's forward and up vectors. OpenAL's z axis points backwards.
    ALfloat orientation[6] = {0, 0, -1};
    alGetListenerfv(AL_ORIENTATION, orientation);
    return std::atan2(orientation[0], -orientation[2]);
}

Voice::Voice()
    : m_decoder(opus_decoder_create(Rate, /*channels=*/1, /*error=*/nullptr), opus_decoder_destroy),
      m_samples(Longest) {}

Voice::~Voice() {
    if (!m_source) return;
    constexpr ALint NoBuffer = 0;
    alSourceStop(m_source);
    alSourcei(m_source, AL_BUFFER, NoBuffer);
    alDeleteSources(1, &m_source);
    alDeleteBuffers(Buffers, m_buffers.data());
}

void Voice::Glide(const Placing& target, float seconds) {
    m_target = target;
    m_glideSeconds = seconds;
    // A new sound fades in at its position, instead of moving there.
    if (!m_hasTarget) m_now = {.x = target.x, .y = target.y, .z = target.z, .loudness = 0};
    m_hasTarget = true;
}

bool Voice::IsSilent() const { return m_target.loudness == 0 && m_now.loudness < Inaudible; }

void Voice::Open() {
    alGenSources(1, &m_source);
    if (!m_source) return;

    m_buffers.resize(Buffers);
    alGenBuffers(Buffers, m_buffers.data());
    m_free = m_buffers;
    m_queued = 0;
    m_playing = false;
    m_level = 0;

    // The source's position is relative to the listener, and doesn't affect the volume.
    alSourcei(m_source, AL_SOURCE_RELATIVE, AL_TRUE);
    alSourcef(m_source, AL_ROLLOFF_FACTOR, 0);
    alSourcef(m_source, AL_SOURCE_RADIUS, Radius);
}

void Voice::Play(std::string_view packet) {
    if (!m_source) return;
    const int samples = opus_decode_float(
        m_decoder.get(), reinterpret_cast<const unsigned char*>(packet.data()),
        static_cast<opus_int32>(packet.size()), m_samples.data(), Longest, /*decode_fec=*/0);
    constexpr float FullLevel = 1;
    if (samples > 0) QueueSamples(samples, FullLevel);
}

void Voice::QueueSamples(int samples, float level) {
    ReclaimBuffers();
    if (m_free.empty()) return;

    // Fade from the old level to the new one: quickly if it rises, and otherwise over all samples.
    const int fadeSamples = level > m_level ? std::min(RiseSamples, samples) : samples;
    for (int i = 0; i < samples; ++i) {
        const float progress = std::min(static_cast<float>(i) / static_cast<float>(fadeSamples), 1.0f);
        m_samples[static_cast<size_t>(i)] *= Amplification * (m_level + (level - m_level) * progress);
    }
    m_level = level;

    const ALuint buffer = m_free.back();
    m_free.pop_back();
    alBufferData(buffer, AL_FORMAT_MONO_FLOAT32, m_samples.data(),
                 samples * static_cast<ALsizei>(sizeof(float)), Rate);
    alSourceQueueBuffers(m_source, 1, &buffer);
    m_queued += samples;
    m_total += samples;

    // Begin to play only when enough samples are waiting, or the queue would soon run empty.
    const bool canStart = !m_playing && m_queued >= m_mixerSamples + 2 * SpareSamples;
    if (canStart) {
        alSourcePlay(m_source);
        m_playing = true;
    }
}

void Voice::ReclaimBuffers() {
    ALint state = 0, played = 0;
    alGetSourcei(m_source, AL_SOURCE_STATE, &state);
    alGetSourcei(m_source, AL_BUFFERS_PROCESSED, &played);
    for (; played > 0; --played) {
        ALuint buffer = 0;
        ALint bytes = 0;
        alSourceUnqueueBuffers(m_source, 1, &buffer);
        alGetBufferi(buffer, AL_SIZE, &bytes);
        m_queued -= bytes / static_cast<int>(sizeof(float));
        m_free.push_back(buffer);
    }

    const bool hasStopped = m_playing && state != AL_PLAYING;
    if (hasStopped) ResetStoppedSource();
}

void Voice::ResetStoppedSource() {
    m_playing = false;
    // Let more samples wait next time if the queue ran empty in the middle of speech.
    const bool wasAudible = m_level > 0;
    if (wasAudible) m_mixerSamples = std::min(m_mixerSamples + SpareSamples, MostMixerSamples);
    m_level = 0;
    m_played = m_total;
    // Rewind the source, or OpenAL would treat the next buffers as already played.
    alSourceRewind(m_source);
}

int Voice::WaitingSamples() const {
    ALint offset = 0;
    alGetSourcei(m_source, AL_SAMPLE_OFFSET, &offset);
    return m_queued - offset;
}

void Voice::Update(float seconds, ALCcontext* context) {
    if (context != m_context) {
        // The old context is gone, together with its source and buffers. So only forget them.
        m_context = context;
        m_source = 0;
        m_buffers.clear();
    }
    MoveToTarget(seconds);
    if (context && !m_source) Open();
    if (!m_source) return;

    PositionSource();
    ReclaimBuffers();
    if (!m_playing) return;

    // Keep enough samples in the queue, but not more than needed.
    const int waiting = WaitingSamples();
    EstimateMixerSamples(waiting);
    FillGap(waiting);
    AdjustSpeed(seconds, waiting);
}

void Voice::MoveToTarget(float seconds) {
    // Each step covers a part of the distance that is left, so the movement slows down towards its end.
    const float part = 1 - std::exp(-seconds / m_glideSeconds);
    const auto approach = [part](float& value, float target) { value += (target - value) * part; };
    approach(m_now.x, m_target.x);
    approach(m_now.y, m_target.y);
    approach(m_now.z, m_target.z);
    approach(m_now.loudness, m_target.loudness);
}

void Voice::PositionSource() {
    // Let every sound come from the front, which is -z in OpenAL, and from half as far to the side.
    // Otherwise, OpenAL would play a sound from the side in one ear only, which is unpleasant after a while.
    // The distance stays the same.
    const Placing heard = m_now.Turned(-ListenerHeading());
    const float aside = heard.x / 2;
    const float ahead = std::sqrt(heard.x * heard.x + heard.z * heard.z - aside * aside);
    alSource3f(m_source, AL_POSITION, aside, heard.y, -ahead);
    // QueueSamples() has amplified the samples.
    alSourcef(m_source, AL_GAIN, m_now.loudness / Amplification);
}

void Voice::EstimateMixerSamples(int waiting) {
    // OpenAL's mixer doesn't take single samples, but many at once. See how many it has taken this time.
    const int64_t played = m_total - waiting;
    const int playedSinceLastStep = static_cast<int>(std::min<int64_t>(played - m_played, MostMixerSamples));
    m_played = played;

    // Raise the estimate at once if the mixer has taken more samples than expected, for example after a
    // delay. Lower it only slowly, within some seconds.
    const int slightlyLower = m_mixerSamples - 1 - m_mixerSamples / 500;
    m_mixerSamples = std::max(playedSinceLastStep, slightlyLower);
}

void Voice::FillGap(int waiting) {
    const bool isRunningOut = waiting < m_mixerSamples + SpareSamples / 2;
    const bool hasFadedOut = m_level <= 0;
    if (!isRunningOut || hasFadedOut) return;

    // The next packet is late or lost. Without one, the decoder continues the sound of the previous packets.
    // Let that sound fade out step by step.
    const int samples =
        opus_decode_float(m_decoder.get(), nullptr, 0, m_samples.data(), Packet, /*decode_fec=*/0);
    if (samples > 0) QueueSamples(samples, std::max(m_level - FadeStep, 0.0f));
}

void Voice::AdjustSpeed(float seconds, int waiting) {
    // Once per second, look at the moment in which the fewest samples were waiting.
    m_leastWaiting = std::min(m_leastWaiting, waiting);
    m_sinceAdjustment += seconds;
    if (m_sinceAdjustment < 1) return;

    // Seconds of sound that have waited without need, or are missing if it's negative.
    const float surplus = static_cast<float>(m_leastWaiting - m_mixerSamples - SpareSamples) / Rate;
    // Play at most 3 % faster, or 0.2 % slower, which nobody hears.
    alSourcef(m_source, AL_PITCH, 1 + std::clamp(surplus * 0.25f, -0.002f, 0.03f));
    m_leastWaiting = MoreThanPossible;
    m_sinceAdjustment = 0;
}
