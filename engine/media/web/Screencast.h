#pragma once

#include <mutex>
#include <optional>
#include <string_view>

#include "engine/render/Pixels.h"

namespace engine {

/// A message from the browser with a picture of a page. The fields point into the message: copying it would
/// cost too much, since there is one for every frame while the page scrolls or plays an animation.
struct PictureMessage {
    std::string_view session, picture;  // the picture is a JPEG as Base64 text
    int cast = 0;                       // ID of the screencast to which the picture belongs

    /// Parses a message. Returns `std::nullopt` if it contains no picture.
    static std::optional<PictureMessage> Read(std::string_view message);
};

/// Passes the pictures of one page from BrowserPipe's thread to the main thread.
///
/// Only the latest picture is kept. Three buffers take turns: one for decoding, one for the latest picture,
/// and one in the texture that is shown.
class Screencast {
public:
    /// Decodes a picture and keeps it as the latest one. Called on BrowserPipe's thread.
    void Add(const PictureMessage& message);

    /// Puts the latest picture into `texture`, or into a new one if the size has changed. Returns false if
    /// there is no new picture.
    bool UpdateTexture(Asset<Texture>& texture);
    /// Discards the latest picture, so that it's never shown.
    void DiscardPicture();
    /// `count`: number of pictures that have arrived since the last call of TakeArrived().
    /// `screencastId`: ID of the screencast that they belong to. Acknowledge each of them, since the browser
    /// sends at most two unacknowledged pictures.
    struct Arrived {
        int screencastId = 0, count = 0;
    };
    Arrived TakeArrived();

private:
    std::string m_jpeg;
    DecodedPicture m_decodedPicture;

    /// Protects everything below.
    std::mutex m_mutex;
    DecodedPicture m_latestPicture;
    /// Whether `m_latestPicture` still has to be shown.
    bool m_hasNewPicture = false;
    Arrived m_arrived;
};

}  // namespace engine
