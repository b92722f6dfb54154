#pragma once

#include <cstddef>
#include <span>

namespace engine {

/// Sound that is made while it plays: the track of a film, a voice from the network. See
/// AudioSource::PlayStream.
///
/// The mixer reads on the main thread, a little ahead of what is heard.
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
};

}  // namespace engine
