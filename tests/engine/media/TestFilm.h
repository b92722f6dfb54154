#pragma once

#include <string>

#include "engine/render/Texture.h"

namespace engine::test {

/// Makes a small film for tests. Each video frame has a white top quarter, and below it a shade of grey from
/// which NumberOf() gets the frame's number. The sound is a tone, on the left in the first half of the film
/// and on the right in the second.
struct TestFilm {
    static constexpr int Rate = 25;

    int width = 64, height = 48;
    /// Number of video frames, at most 70. 0 for a film with sound only.
    int pictures = 50;
    /// Length of the sound in seconds, or 0 for a silent film.
    double soundSeconds = 2;
    /// Number of the first video frame that is twice as wide as the frames before it. If this is 0, the width
    /// never changes.
    int growsAt = 0;
    /// Whether the camera was held on its side. The top of the picture is then on the left.
    bool sideways = false;
    /// First timestamp in the file, in seconds.
    int firstTimestamp = 0;
    /// The container's name in FFmpeg.
    std::string container = "mpegts";

    /// Returns the bytes of the film's file.
    std::string Make() const;
    /// Writes the film to a file in the folder for temporary files, and returns its path.
    std::string Write(const std::string& name) const;
};

/// Returns the number of the video frame that the texture shows. Returns -1 if the texture is null, and -2 if
/// it's upside down.
int NumberOf(const Asset<Texture>& picture);

}  // namespace engine::test
