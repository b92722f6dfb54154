#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace engine {

/// Sound that is made while it plays: the track of a film, a voice from the network. See
/// AudioSource::PlayStream and audio::Play.
///
/// The mixer reads on the main thread, a little ahead of what is heard, and asks for the rest once a frame.
class SoundStream {
public:
    virtual ~SoundStream() = default;

    /// Both stay as they are.
    virtual int Channels() const = 0;
    virtual int Rate() const = 0;
    /// Fills in what there is, the channels of each frame side by side, and answers how many frames that was.
    virtual size_t Read(std::span<float> samples) = 0;
    /// True when nothing more will come; a source that has played all of it ends.
    virtual bool Ended() const = 0;
    /// How many seconds of what was read haven't been heard yet. Said after each reading, so that pictures
    /// can keep in step.
    virtual void OnAhead(double) {}

    // --- These count at once, also for what was read already.

    /// On top of the source's own.
    virtual float Volume() const { return 1; }
    /// Degrees by which all of it is turned to the left around the listener, unless its source has a place.
    virtual float Yaw() const { return 0; }
    /// True while it stands still; what was read waits, too.
    virtual bool Holds() const { return false; }
    /// Counts up when what was read is to be heard no more, as after a jump within a film.
    virtual uint32_t Jumps() const { return 0; }
};

}  // namespace engine
