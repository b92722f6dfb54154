#pragma once

#include <AL/al.h>

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "engine/audio/SoundStream.h"

namespace engine {

/// An OpenAL source that plays a SoundStream, with the buffers for the short pieces that are read ahead.
class StreamVoice {
public:
    /// If `mixToMono` is true, all channels are mixed into one: OpenAL gives only single-channel sound a
    /// position.
    StreamVoice(std::shared_ptr<SoundStream> stream, bool mixToMono);
    ~StreamVoice();
    StreamVoice(const StreamVoice&) = delete;

    /// Called with each piece of sound that was read from the stream. May change the samples.
    std::function<void(std::span<float> samples, int channels)> filter;

    ALuint Source() const { return m_source; }
    SoundStream& Stream() const { return *m_stream; }
    /// Refills the buffers that have been heard with new sound from the stream. Returns false once the stream
    /// has ended and its sound has been heard or flushed.
    bool FillBuffers();
    /// Returns how many seconds of the stream have been heard.
    double HeardSeconds() const { return m_heardSeconds; }

private:
    /// `Pieces`: number of pieces of sound that are read ahead. They last for 0.32 seconds, so the sound
    /// continues even if the next frame comes late.
    static constexpr size_t Pieces = 16, PiecesPerSecond = 50;

    void UnqueueHeard();
    void Flush();
    void ReadAhead();
    bool ReadPiece();
    void QueuePiece(size_t frames);
    void PauseOrPlay(bool isPaused);
    void TurnStereo(float yaw);
    void ReportProgress();
    ALint GetSourceValue(ALenum property) const;

    const std::shared_ptr<SoundStream> m_stream;
    const bool m_isMixedToMono;
    const size_t m_channels;
    ALuint m_source = 0;
    std::array<ALuint, Pieces> m_buffers{};
    /// Number of frames in each of the `m_buffers`. Both arrays are ring buffers: `m_queuedPieces` elements
    /// are queued, beginning at index `m_firstPiece`.
    std::array<size_t, Pieces> m_pieceFrames{};
    size_t m_firstPiece = 0, m_queuedPieces = 0;
    /// `m_queuedFrames`: number of frames in the queued pieces. `m_readFrames`: number of frames read from
    /// the stream.
    size_t m_queuedFrames = 0, m_readFrames = 0;
    double m_heardSeconds = 0;
    /// Value of SoundStream::FlushCount() when the queued sound was last dropped.
    uint32_t m_flushCount;
    /// The piece that is being read.
    std::vector<float> m_samples;
};

}  // namespace engine
