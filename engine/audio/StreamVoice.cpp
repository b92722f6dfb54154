#include "engine/audio/StreamVoice.h"

#include <AL/alext.h>

#include <cmath>
#include <numbers>

namespace engine {

namespace {

/// Replaces NaN, infinite and absurdly loud samples by 0. A single NaN would silence the mixer for good.
void RemoveBrokenSamples(std::span<float> samples) {
    constexpr float Loudest = 100;
    for (float& sample : samples) {
        // This is also false for NaN.
        const bool isValid = std::abs(sample) <= Loudest;
        if (!isValid) sample = 0;
    }
}

/// Mixes interleaved channels into one, and writes it to the beginning of `samples`.
void MixToMonoInPlace(std::span<float> samples, size_t channels) {
    const size_t frames = samples.size() / channels;
    for (size_t i = 0; i < frames; ++i) {
        float sum = 0;
        for (size_t c = 0; c < channels; ++c) sum += samples[i * channels + c];
        samples[i] = sum / static_cast<float>(channels);
    }
}

}  // namespace

StreamVoice::StreamVoice(std::shared_ptr<SoundStream> stream, bool mixToMono)
    : m_stream(std::move(stream)),
      // QueuePiece() has formats for one and two channels only.
      m_isMixedToMono(mixToMono || m_stream->Channels() > 2),
      m_channels(static_cast<size_t>(m_stream->Channels())),
      m_flushCount(m_stream->FlushCount()),
      // Room for one piece.
      m_samples(static_cast<size_t>(m_stream->Rate()) / PiecesPerSecond * m_channels) {
    alGenSources(1, &m_source);
    alGenBuffers(Pieces, m_buffers.data());
}

StreamVoice::~StreamVoice() {
    alDeleteSources(1, &m_source);
    alDeleteBuffers(Pieces, m_buffers.data());
}

ALint StreamVoice::GetSourceValue(ALenum property) const {
    ALint value = 0;
    alGetSourcei(m_source, property, &value);
    return value;
}

bool StreamVoice::FillBuffers() {
    // A stream is flushed when the sound that was read ahead isn't wanted any more, for example after a seek.
    const bool wasFlushed = m_flushCount != m_stream->FlushCount();
    // If the stream was flushed and has ended, it was stopped early. Keep its queued sound, so that the mixer
    // can fade it out.
    if (wasFlushed && m_stream->Ended()) return false;
    if (wasFlushed) Flush();

    UnqueueHeard();
    const bool isPaused = m_stream->Paused();
    if (!isPaused) ReadAhead();
    PauseOrPlay(isPaused);

    const bool isStereo = !m_isMixedToMono && m_channels == 2;
    if (isStereo) TurnStereo(m_stream->Yaw());

    ReportProgress();
    return m_queuedPieces > 0 || !m_stream->Ended();
}

/// Reads sound until all buffers are full or the stream has no more for now.
void StreamVoice::ReadAhead() {
    bool hasMore = true;
    while (hasMore && m_queuedPieces < Pieces) hasMore = ReadPiece();
}

/// Pauses or plays the OpenAL source, if it isn't in that state already.
void StreamVoice::PauseOrPlay(bool isPaused) {
    const bool isPlaying = GetSourceValue(AL_SOURCE_STATE) == AL_PLAYING;
    if (isPaused && isPlaying) alSourcePause(m_source);
    // This also restarts a source that has stopped because the stream had no sound for a while.
    if (!isPaused && !isPlaying && m_queuedPieces > 0) alSourcePlay(m_source);
}

/// Turns stereo sound around the listener. `yaw`: angle in degrees, to the left.
void StreamVoice::TurnStereo(float yaw) {
    constexpr float RadiansPerDegree = std::numbers::pi_v<float> / 180;
    // Without a turn, the left channel is heard from 30 degrees to the left, the right one from the opposite
    // side.
    const float leftAndRight[] = {(yaw + 30) * RadiansPerDegree, (yaw - 30) * RadiansPerDegree};
    alSourcefv(m_source, AL_STEREO_ANGLES, leftAndRight);
}

/// Calculates how much has been heard, and tells the stream how much is read ahead.
void StreamVoice::ReportProgress() {
    const double rate = m_stream->Rate();
    // OpenAL's offset counts from the beginning of the queued pieces.
    const double framesAhead = static_cast<double>(m_queuedFrames) - GetSourceValue(AL_SAMPLE_OFFSET);
    m_heardSeconds = (static_cast<double>(m_readFrames) - framesAhead) / rate;
    m_stream->OnReadAhead(framesAhead / rate);
}

/// Frees the buffers that have been heard, for new sound.
void StreamVoice::UnqueueHeard() {
    const ALint heardPieces = GetSourceValue(AL_BUFFERS_PROCESSED);
    for (ALint i = 0; i < heardPieces && m_queuedPieces > 0; ++i) {
        // OpenAL returns the buffer that was queued first, which is the one at `m_firstPiece`.
        ALuint buffer = 0;
        alSourceUnqueueBuffers(m_source, 1, &buffer);
        m_queuedFrames -= m_pieceFrames[m_firstPiece];
        m_firstPiece = (m_firstPiece + 1) % Pieces;
        --m_queuedPieces;
    }
}

/// Drops all sound that has been read but not heard yet.
void StreamVoice::Flush() {
    m_flushCount = m_stream->FlushCount();
    alSourceStop(m_source);
    // Removes all buffers from the source's queue.
    alSourcei(m_source, AL_BUFFER, 0);
    m_queuedPieces = 0;
    m_queuedFrames = 0;
}

/// Reads and queues a single piece. Returns false if the stream has no sound for now.
bool StreamVoice::ReadPiece() {
    const size_t frames = m_stream->Read(m_samples);
    if (frames == 0) return false;

    const std::span<float> piece = std::span(m_samples).first(frames * m_channels);
    if (filter) filter(piece, static_cast<int>(m_channels));
    RemoveBrokenSamples(piece);
    if (m_isMixedToMono && m_channels > 1) MixToMonoInPlace(piece, m_channels);

    QueuePiece(frames);
    return true;
}

/// Queues the first `frames` frames of `m_samples`.
void StreamVoice::QueuePiece(size_t frames) {
    const size_t index = (m_firstPiece + m_queuedPieces) % Pieces;
    const size_t channels = m_isMixedToMono ? 1 : m_channels;
    const ALenum format = channels == 1 ? AL_FORMAT_MONO_FLOAT32 : AL_FORMAT_STEREO_FLOAT32;
    const auto size = static_cast<ALsizei>(frames * channels * sizeof(float));
    alBufferData(m_buffers[index], format, m_samples.data(), size, m_stream->Rate());
    alSourceQueueBuffers(m_source, 1, &m_buffers[index]);

    m_pieceFrames[index] = frames;
    m_queuedFrames += frames;
    m_readFrames += frames;
    ++m_queuedPieces;
}

}  // namespace engine
