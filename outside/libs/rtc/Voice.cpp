#include "outside/libs/rtc/Voice.h"

#include <AL/alext.h>

#include <algorithm>
#include <cmath>

namespace {

constexpr ALsizei Buffers = 20;
/// OpenAL can only make sounds quieter. So the samples are amplified by this factor, and the source's volume
/// is divided by it.
constexpr float Headroom = 4;
/// Length of the fade-in after a pause, in samples.
constexpr int RiseSamples = 240;
/// `Spare`: samples that should wait in the queue besides those that the mixer takes at once. If less than
/// half of them are left, the decoder makes up a packet. `LongestStride`: upper limit for `m_mixerSamples`.
constexpr int Spare = 960, LongestStride = 9600;
/// The decoder makes up packets in place of missing ones. Each of them is quieter than the one before by this
/// part of the full volume.
constexpr float FadeStep = 0.34f;
/// Radius of the OpenAL source, whose distance from the listener is at most 1. Because of the radius, the
/// sound's direction is less distinct the closer the source is.
constexpr float Radius = 0.2f;
constexpr float Inaudible = 0.001f;

}  // namespace

Placing Placing::Turned(float angle) const {
    const float across = std::cos(angle), along = std::sin(angle);
    return {x * across + z * along, y, z * across - x * along, loudness};
}

float ListenerHeading() {
    // The listener's forward and up vectors. OpenAL's z axis points backwards.
    ALfloat orientation[6] = {0, 0, -1};
    alGetListenerfv(AL_ORIENTATION, orientation);
    return std::atan2(orientation[0], -orientation[2]);
}

Voice::Voice() : m_decoder(opus_decoder_create(Rate, 1, nullptr), opus_decoder_destroy), m_samples(Longest) {}

Voice::~Voice() {
    if (!m_source) return;
    alSourceStop(m_source);
    alSourcei(m_source, AL_BUFFER, 0);
    alDeleteSources(1, &m_source);
    alDeleteBuffers(Buffers, m_buffers.data());
}

void Voice::Glide(const Placing& target, float seconds) {
    m_target = target;
    m_glideSeconds = seconds;
    if (m_placed) return;
    m_placed = true;
    m_now = {target.x, target.y, target.z, 0};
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
    alSourcei(m_source, AL_SOURCE_RELATIVE, AL_TRUE);
    alSourcef(m_source, AL_ROLLOFF_FACTOR, 0);
    alSourcef(m_source, AL_SOURCE_RADIUS, Radius);
}

void Voice::Play(std::string_view packet) {
    if (!m_source) return;
    const int samples =
        opus_decode_float(m_decoder.get(), reinterpret_cast<const unsigned char*>(packet.data()),
                          static_cast<opus_int32>(packet.size()), m_samples.data(), Longest, 0);
    if (samples > 0) QueueSamples(samples, 1);
}

void Voice::QueueSamples(int samples, float level) {
    ReclaimBuffers();
    if (m_free.empty()) return;
    const int ramp = level > m_level ? std::min(RiseSamples, samples) : samples;
    for (int i = 0; i < samples; ++i) {
        const float way = std::min(static_cast<float>(i) / static_cast<float>(ramp), 1.0f);
        m_samples[static_cast<size_t>(i)] *= Headroom * (m_level + (level - m_level) * way);
    }
    m_level = level;
    const ALuint buffer = m_free.back();
    m_free.pop_back();
    alBufferData(buffer, AL_FORMAT_MONO_FLOAT32, m_samples.data(),
                 samples * static_cast<ALsizei>(sizeof(float)), Rate);
    alSourceQueueBuffers(m_source, 1, &buffer);
    m_queued += samples;
    m_total += samples;
    if (m_playing || m_queued < m_mixerSamples + 2 * Spare) return;
    alSourcePlay(m_source);
    m_playing = true;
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
    if (!m_playing || state == AL_PLAYING) return;
    m_playing = false;
    // Let more samples wait next time if the queue ran empty in the middle of speech.
    if (m_level > 0) m_mixerSamples = std::min(m_mixerSamples + Spare, LongestStride);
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
    const float part = 1 - std::exp(-seconds / m_glideSeconds);
    for (float Placing::*value : {&Placing::x, &Placing::y, &Placing::z, &Placing::loudness})
        m_now.*value += (m_target.*value - m_now.*value) * part;
    if (context && !m_source) Open();
    if (!m_source) return;
    // Let every sound come from the front, which is -z in OpenAL, and from half as far to the side.
    // Otherwise, OpenAL would play a sound from the side in one ear only, which is unpleasant after a while.
    const Placing seen = m_now.Turned(-ListenerHeading());
    const float aside = seen.x / 2, away = seen.x * seen.x + seen.z * seen.z - aside * aside;
    alSource3f(m_source, AL_POSITION, aside, seen.y, -std::sqrt(away));
    alSourcef(m_source, AL_GAIN, m_now.loudness / Headroom);
    ReclaimBuffers();
    if (m_playing) AdjustQueue(seconds, WaitingSamples());
}

void Voice::AdjustQueue(float seconds, int waiting) {
    const int64_t played = m_total - waiting;
    // Raise `m_mixerSamples` at once if the mixer has taken more samples than expected, for example after a
    // delay. Lower it only slowly, within some seconds.
    m_mixerSamples = std::max(static_cast<int>(std::min<int64_t>(played - m_played, LongestStride)),
                              m_mixerSamples - 1 - m_mixerSamples / 500);
    m_played = played;
    if (waiting < m_mixerSamples + Spare / 2 && m_level > 0) {
        const int samples = opus_decode_float(m_decoder.get(), nullptr, 0, m_samples.data(), Packet, 0);
        if (samples > 0) QueueSamples(samples, std::max(m_level - FadeStep, 0.0f));
    }
    m_leastWaiting = std::min(m_leastWaiting, waiting);
    m_second += seconds;
    if (m_second < 1) return;
    const float tooMuch = static_cast<float>(m_leastWaiting - m_mixerSamples - Spare) / Rate;
    alSourcef(m_source, AL_PITCH, 1 + std::clamp(tooMuch * 0.25f, -0.002f, 0.03f));
    m_leastWaiting = Plenty;
    m_second = 0;
}
