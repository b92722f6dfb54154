#pragma once

#include <AL/al.h>

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "engine/audio/SoundStream.h"

namespace engine {

/// An OpenAL source that plays a stream, with the short pieces that were read ahead for it.
class StreamVoice {
public:
    /// With `mono` the channels are mixed into one, which can have a place.
    StreamVoice(std::shared_ptr<SoundStream> stream, bool mono);
    ~StreamVoice();
    StreamVoice(const StreamVoice&) = delete;

    /// Works over what was read.
    std::function<void(std::span<float> samples, int channels)> filter;

    ALuint Source() const { return m_source; }
    SoundStream& Stream() const { return *m_stream; }
    /// Takes back the pieces that were heard and reads others. False once all was heard and nothing more
    /// comes.
    bool Fill();
    /// Seconds that have been heard.
    double Heard() const { return m_heard; }

private:
    /// So much must last until the next frame, also when that one is slow.
    static constexpr size_t Pieces = 16, PiecesPerSecond = 50;

    void TakeBack();
    void Drop();
    bool ReadPiece();
    ALint Ask(ALenum what) const;

    const std::shared_ptr<SoundStream> m_stream;
    const bool m_mono;
    const size_t m_channels;
    ALuint m_source = 0;
    std::array<ALuint, Pieces> m_buffers{};
    /// Of each piece, in frames; those from m_first on are queued, in a ring.
    std::array<size_t, Pieces> m_sizes{};
    size_t m_first = 0, m_count = 0;
    size_t m_queued = 0, m_read = 0;
    double m_heard = 0;
    uint32_t m_jumps;
    std::vector<float> m_samples;
};

}  // namespace engine
