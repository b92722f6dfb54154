#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace engine {

/// Sound that is produced while it plays, such as the soundtrack of a film or a voice from the network. Play
/// it with AudioSource::PlayStream() or audio::Play().
///
/// The mixer calls all functions on the main thread, every frame. It reads a little ahead of what is heard.
class SoundStream {
public:
    virtual ~SoundStream() = default;

    /// Channels() and Rate() must not change during the stream's life.
    virtual int Channels() const = 0;
    virtual int Rate() const = 0;
    /// Fills `samples` with the available sound, channels interleaved. Returns the number of frames written.
    virtual size_t Read(std::span<float> samples) = 0;
    /// Returns whether the stream is over: Read() will return no more sound. Playing ends when everything
    /// that was read has been heard.
    virtual bool Ended() const = 0;
    /// Called in every frame with the seconds of sound that have been read but not heard yet. Films use this
    /// to keep the video in step with the sound.
    virtual void OnReadAhead(double) {}

    // --- The values below take effect at once, even on sound that has already been read.

    /// Returns the volume of the stream, which is multiplied by the volume of its source.
    virtual float Volume() const { return 1; }
    /// Returns the angle in degrees by which stereo sound is turned to the left around the listener. Ignored
    /// if the source is spatial.
    virtual float Yaw() const { return 0; }
    /// Returns whether the stream is paused. During a pause, sound that has already been read isn't played
    /// either.
    virtual bool Paused() const { return false; }
    /// Returns a counter. When it increases, sound that was read but not heard yet is dropped, for example
    /// after a seek in a film.
    virtual uint32_t FlushCount() const { return 0; }
};

}  // namespace engine
