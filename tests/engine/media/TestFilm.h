#pragma once

#include <string>

#include "engine/render/Texture.h"

namespace engine::test {

/// A small film made on the spot. Each picture is grey, by its number, but for its top quarter, which is
/// white; a tone is in the left ear during the first half and in the right one afterwards.
struct TestFilm {
    static constexpr int Rate = 25;

    int width = 64, height = 48;
    /// At most 70; 0 for sound alone.
    int pictures = 50;
    /// 0 for none.
    double seconds = 2;
    /// From this picture on it's twice as wide; 0 for never.
    int growsAt = 0;
    /// The camera was held on its side, and the top is at its left.
    bool sideways = false;
    /// Seconds that its own times begin with.
    int begins = 0;
    /// As FFmpeg calls it.
    std::string container = "mpegts";

    /// The bytes of the whole file.
    std::string Make() const;
    /// The same as a file in the folder for such things; gives its path.
    std::string Write(const std::string& name) const;
};

/// Which picture of such a film this is; -1 for none, -2 when it's upside down.
int NumberOf(const Asset<Texture>& picture);

}  // namespace engine::test
