#include "engine/media/web/Screencast.h"

#include <openssl/evp.h>

#include <charconv>

#include "engine/base/Log.h"

namespace engine {

std::optional<PictureMessage> PictureMessage::Read(std::string_view message) {
    if (!message.starts_with(R"({"method":"Page.screencastFrame",)")) return std::nullopt;
    // No value in this message can contain a quote, so each one ends at the next quote.
    const auto behind = [&](std::string_view name, size_t from) {
        const size_t place = message.find(name, from);
        return place == std::string_view::npos ? std::string_view() : message.substr(place + name.size());
    };
    const auto text = [](std::string_view rest) { return rest.substr(0, rest.find('"')); };
    PictureMessage found;
    found.picture = text(behind(R"("data":")", 0));
    const size_t end = static_cast<size_t>(found.picture.data() + found.picture.size() - message.data());
    if (found.picture.empty()) return std::nullopt;
    found.session = text(behind(R"("sessionId":")", end));
    const std::string_view rest = behind(R"("sessionId":)", end);
    const auto read = std::from_chars(rest.data(), rest.data() + rest.size(), found.cast);
    if (found.session.empty() || read.ec != std::errc()) return std::nullopt;
    return found;
}

void Screencast::Add(const PictureMessage& message) {
    m_jpeg.resize(message.picture.size() / 4 * 3 + 3);
    const int size = EVP_DecodeBlock(reinterpret_cast<unsigned char*>(m_jpeg.data()),
                                     reinterpret_cast<const unsigned char*>(message.picture.data()),
                                     static_cast<int>(message.picture.size()));
    const bool decoded = CatchAndLog("Image of a web page", [&] {
        DecodePicture({m_jpeg.data(), static_cast<size_t>(std::max(size, 0))}, m_decoding);
    });
    std::lock_guard lock(m_mutex);
    m_arrived = {message.cast, message.cast == m_arrived.cast ? m_arrived.count + 1 : 1};
    if (!decoded) return;
    std::swap(m_decoding, m_latest);
    m_fresh = true;
}

bool Screencast::UpdateTexture(Asset<Texture>& texture) {
    std::lock_guard lock(m_mutex);
    if (!m_fresh) return false;
    m_fresh = false;
    if (texture && texture->Width() == m_latest.width && texture->Height() == m_latest.height)
        texture->SwapBytes(m_latest.pixels);
    else
        texture = Asset<Texture>::Make(m_latest.width, m_latest.height, std::move(m_latest.pixels));
    return true;
}

void Screencast::DiscardPicture() {
    std::lock_guard lock(m_mutex);
    m_fresh = false;
}

Screencast::Arrived Screencast::TakeArrived() {
    std::lock_guard lock(m_mutex);
    const Arrived arrived = m_arrived;
    m_arrived.count = 0;
    return arrived;
}

}  // namespace engine
