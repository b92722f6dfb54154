#include "engine/media/web/Screencast.h"

#include <openssl/evp.h>

#include <charconv>

#include "engine/base/Log.h"

namespace engine {

namespace {

/// Returns the part of `text` behind the first `mark`. Returns an empty string if `text` doesn't contain it.
std::string_view Behind(std::string_view text, std::string_view mark) {
    const size_t position = text.find(mark);
    return position == std::string_view::npos ? std::string_view() : text.substr(position + mark.size());
}

std::string_view UntilQuote(std::string_view text) { return text.substr(0, text.find('"')); }

}  // namespace

std::optional<PictureMessage> PictureMessage::Read(std::string_view message) {
    // Don't parse the message as JSON: that would take too long for each picture.
    if (!message.starts_with(R"({"method":"Page.screencastFrame",)")) return std::nullopt;

    // No value in this message can contain a quote, so each one ends at the next quote.
    PictureMessage found;
    const std::string_view fromPicture = Behind(message, R"("data":")");
    found.picture = UntilQuote(fromPicture);
    if (found.picture.empty()) return std::nullopt;

    // Two values behind the picture are called "sessionId": the screencast's ID, which is a number, and then
    // the window's session, which is a text. So the first one with a quote is the session.
    const std::string_view rest = fromPicture.substr(found.picture.size());
    found.session = UntilQuote(Behind(rest, R"("sessionId":")"));
    const std::string_view number = Behind(rest, R"("sessionId":)");
    const auto parsed = std::from_chars(number.data(), number.data() + number.size(), found.cast);
    const bool hasScreencastId = parsed.ec == std::errc();
    if (found.session.empty() || !hasScreencastId) return std::nullopt;
    return found;
}

void Screencast::Add(const PictureMessage& message) {
    // Base64 text has four characters for three bytes. Leave room for an incomplete group at its end.
    m_jpeg.resize(message.picture.size() / 4 * 3 + 3);
    const int size = EVP_DecodeBlock(reinterpret_cast<unsigned char*>(m_jpeg.data()),
                                     reinterpret_cast<const unsigned char*>(message.picture.data()),
                                     static_cast<int>(message.picture.size()));
    // The size is negative if the text is no Base64. DecodePicture() then throws, as for all damaged
    // pictures.
    const std::string_view jpeg(m_jpeg.data(), static_cast<size_t>(std::max(size, 0)));
    const bool isDecoded = CatchAndLog("Image of a web page", [&] { DecodePicture(jpeg, m_decodedPicture); });

    std::lock_guard lock(m_mutex);
    // Count the pictures that ChromiumPage has to acknowledge. The browser also waits for the acknowledgement
    // of damaged ones.
    const bool isSameScreencast = message.cast == m_arrived.screencastId;
    m_arrived = {.screencastId = message.cast, .count = isSameScreencast ? m_arrived.count + 1 : 1};
    if (!isDecoded) return;
    std::swap(m_decodedPicture, m_latestPicture);
    m_hasNewPicture = true;
}

bool Screencast::UpdateTexture(Asset<Texture>& texture) {
    std::lock_guard lock(m_mutex);
    if (!m_hasNewPicture) return false;
    m_hasNewPicture = false;

    const bool hasSameSize =
        texture && texture->Width() == m_latestPicture.width && texture->Height() == m_latestPicture.height;
    // Swap instead of copying. A later picture then reuses the memory of the previous one.
    if (hasSameSize)
        texture->SwapBytes(m_latestPicture.pixels);
    else
        texture = Asset<Texture>::Make(m_latestPicture.width, m_latestPicture.height,
                                       std::move(m_latestPicture.pixels));
    return true;
}

void Screencast::DiscardPicture() {
    std::lock_guard lock(m_mutex);
    m_hasNewPicture = false;
}

/// Returns how many pictures have arrived since the last call, so that the caller can acknowledge them.
Screencast::Arrived Screencast::TakeArrived() {
    std::lock_guard lock(m_mutex);
    const Arrived arrived = m_arrived;
    m_arrived.count = 0;
    return arrived;
}

}  // namespace engine
