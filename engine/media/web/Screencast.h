#pragma once

#include <mutex>
#include <optional>
#include <string_view>

#include "engine/render/Pixels.h"

namespace engine {

/// The browser's message with a picture of a page. Taken apart without a copy: it comes for every frame of a
/// page that moves.
struct PictureMessage {
    std::string_view session, picture;  // the picture is a JPEG as Base64 text
    int cast = 0;

    /// None for any other message.
    static std::optional<PictureMessage> Read(std::string_view message);
};

/// The pictures of one page on their way from the pipe's thread to the main one.
///
/// Only the latest is kept. Three pictures' memory goes round: one is decoded, one waits, one is shown.
class Screencast {
public:
    /// Decodes it, on the pipe's thread.
    void Add(const PictureMessage& message);

    /// Puts the latest picture into the texture, or into a new one of its size; false when there is none.
    bool Take(Asset<Texture>& texture);
    /// Nobody is to see the latest picture.
    void Drop();
    /// How many pictures have come since the last call, and from which cast. The browser sends no more than
    /// two beyond those that it's told of.
    struct Arrived {
        int cast = 0, count = 0;
    };
    Arrived TakeArrived();

private:
    std::string m_jpeg;
    DecodedPicture m_decoding;

    std::mutex m_mutex;
    DecodedPicture m_latest;
    bool m_fresh = false;
    Arrived m_arrived;
};

}  // namespace engine
