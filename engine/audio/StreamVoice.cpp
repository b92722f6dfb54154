#include "engine/audio/StreamVoice.h"

#include <AL/alext.h>

#include <cmath>
#include <numbers>

namespace engine {

StreamVoice::StreamVoice(std::shared_ptr<SoundStream> stream, bool mono)
    : m_stream(std::move(stream)),
      m_mono(mono || m_stream->Channels() > 2),
      m_channels(static_cast<size_t>(m_stream->Channels())),
      m_flushCount(m_stream->FlushCount()),
      m_samples(static_cast<size_t>(m_stream->Rate()) / PiecesPerSecond * m_channels) {
    alGenSources(1, &m_source);
    alGenBuffers(Pieces, m_buffers.data());
}

StreamVoice::~StreamVoice() {
    alDeleteSources(1, &m_source);
    alDeleteBuffers(Pieces, m_buffers.data());
}

ALint StreamVoice::GetSourceValue(ALenum what) const {
    ALint answer = 0;
    alGetSourcei(m_source, what, &answer);
    return answer;
}

bool StreamVoice::FillBuffers() {
    const bool flushed = m_flushCount != m_stream->FlushCount();
    // If the stream was flushed and has ended, it was stopped early. Keep its queued sound, so that the mixer
    // can fade it out.
    if (flushed && m_stream->Ended()) return false;
    if (flushed) Flush();
    UnqueueHeard();
    const bool holds = m_stream->Paused();
    while (!holds && m_count < Pieces && ReadPiece()) {
    }
    const ALint state = GetSourceValue(AL_SOURCE_STATE);
    if (holds && state == AL_PLAYING) alSourcePause(m_source);
    if (!holds && state != AL_PLAYING && m_count > 0) alSourcePlay(m_source);
    if (!m_mono && m_channels == 2) {
        constexpr float Degree = std::numbers::pi_v<float> / 180;
        const float yaw = m_stream->Yaw();
        const float angles[] = {(yaw + 30) * Degree, (yaw - 30) * Degree};
        alSourcefv(m_source, AL_STEREO_ANGLES, angles);
    }
    const double rate = m_stream->Rate();
    const double ahead = static_cast<double>(m_queued) - GetSourceValue(AL_SAMPLE_OFFSET);
    m_heard = (static_cast<double>(m_read) - ahead) / rate;
    m_stream->OnReadAhead(ahead / rate);
    return m_count > 0 || !m_stream->Ended();
}

void StreamVoice::UnqueueHeard() {
    for (ALint heard = GetSourceValue(AL_BUFFERS_PROCESSED); heard > 0 && m_count > 0; --heard) {
        ALuint buffer = 0;
        alSourceUnqueueBuffers(m_source, 1, &buffer);
        m_queued -= m_sizes[m_first];
        m_first = (m_first + 1) % Pieces;
        --m_count;
    }
}

void StreamVoice::Flush() {
    m_flushCount = m_stream->FlushCount();
    alSourceStop(m_source);
    alSourcei(m_source, AL_BUFFER, 0);
    m_count = m_queued = 0;
}

bool StreamVoice::ReadPiece() {
    const size_t frames = m_stream->Read(m_samples);
    if (frames == 0) return false;
    const std::span<float> piece = std::span(m_samples).first(frames * m_channels);
    if (filter) filter(piece, static_cast<int>(m_channels));
    // Replace NaN, infinite and absurdly loud samples by 0. A single NaN would silence the mixer for good.
    constexpr float Loudest = 100;
    for (float& sample : piece)
        if (!(std::abs(sample) <= Loudest)) sample = 0;
    if (m_mono && m_channels > 1) {
        for (size_t i = 0; i < frames; ++i) {
            float sum = 0;
            for (size_t c = 0; c < m_channels; ++c) sum += m_samples[i * m_channels + c];
            m_samples[i] = sum / static_cast<float>(m_channels);
        }
    }
    const size_t place = (m_first + m_count) % Pieces, channels = m_mono ? 1 : m_channels;
    alBufferData(m_buffers[place], channels == 1 ? AL_FORMAT_MONO_FLOAT32 : AL_FORMAT_STEREO_FLOAT32,
                 m_samples.data(), static_cast<ALsizei>(frames * channels * sizeof(float)), m_stream->Rate());
    alSourceQueueBuffers(m_source, 1, &m_buffers[place]);
    m_sizes[place] = frames;
    m_queued += frames;
    m_read += frames;
    ++m_count;
    return true;
}

}  // namespace engine
