#include "outside/server/rooms/Programme.h"

#include "outside/server/File.h"

namespace outside::rooms {

using Json = nlohmann::json;

namespace {

/// Time between two checks whether somebody has come to listen.
constexpr auto IdlePause = std::chrono::milliseconds(200);
/// Number of music packets for each picture of the show.
constexpr uint64_t PacketsPerPicture = 2;

/// Returns a message's content for a picture: width and height as 2 bytes each, the lower one first, and then
/// the pixels.
std::string PackPicture(const std::string& pixels) {
    std::string picture;
    for (const int side : {LightShow::Width, LightShow::Height}) {
        picture += static_cast<char>(side);
        picture += static_cast<char>(side >> 8);
    }
    return picture + pixels;
}

/// Loads a sound from the content's folder rooms/. If that fails, logs it and returns silence.
SoundLoop LoadSound(const LocalServer& server, const std::string& name) {
    try {
        return SoundLoop(server.Options().contentFolder / "rooms" / name);
    } catch (const std::exception& error) {
        server.Options().log("rooms/" + name + ": " + error.what());
        return SoundLoop();
    }
}

}  // namespace

/// Loads all sounds, and then starts to send them.
Programme::Programme(const LocalServer& server, Rooms& rooms)
    : m_server(server), m_rooms(rooms), m_music(LoadSound(server, "Show.wav")) {
    const std::string list = ReadFile(server.Options().contentFolder / "rooms/sounds.json");
    Json sounds = Json::parse(list, /*callback=*/nullptr, /*allow_exceptions=*/false);
    if (!sounds.is_array()) sounds = Json::array();
    for (Json& sound : sounds) {
        m_sounds.push_back(LoadSound(server, sound.value("file", "")));
        // Guests recognise the packets of a sound by this id (see SendNextPackets()).
        sound["id"] = m_sounds.size();
    }
    m_rooms.SetJoinData(Kind::Background, {{"sounds", std::move(sounds)}});
    SendDuePackets();
}

/// Sends the voice rooms all sounds and pictures that are due. From the first call on, this function runs
/// again and again.
void Programme::SendDuePackets() {
    const auto continueLater = [this] { SendDuePackets(); };
    const bool hasListeners = m_rooms.IsOccupied(Kind::Background) || m_rooms.IsOccupied(Kind::Live);
    const auto now = Clock::now();
    if (!hasListeners) {
        m_nextPacketTime = now;
        m_server.After(IdlePause, continueLater);
        return;
    }

    // Skip packets that are long overdue.
    if (now - m_nextPacketTime > IdlePause) m_nextPacketTime = now;
    while (m_nextPacketTime <= now) {
        SendNextPackets();
        m_nextPacketTime += SoundLoop::PacketTime;
    }
    // Check twice in each packet's time, so that no packet is much too late.
    m_server.After(SoundLoop::PacketTime / 2, continueLater);
}

/// Sends background rooms the next packet of each sound. Sends live rooms the next packet of the show's
/// music, and a picture if one is due.
void Programme::SendNextPackets() {
    if (m_rooms.IsOccupied(Kind::Background)) {
        for (size_t i = 0; i < m_sounds.size(); ++i) {
            const uint64_t soundId = i + 1;  // as in the list that guests have got from the constructor
            m_rooms.SendToRooms(Kind::Background, Content::Sound, soundId, m_sounds[i].NextPacket());
        }
    }

    if (!m_rooms.IsOccupied(Kind::Live)) return;
    m_rooms.SendToRooms(Kind::Live, Content::Sound, Performer, m_music.NextPacket());
    ++m_musicPackets;

    const bool isPictureDue = m_musicPackets % PacketsPerPicture == 0;
    if (!isPictureDue) return;
    const double seconds = std::chrono::duration<double>(m_musicPackets * SoundLoop::PacketTime).count();
    const std::string& pixels = m_show.Paint(seconds, m_music.Loudness());
    m_rooms.SendToRooms(Kind::Live, Content::Picture, Performer, PackPicture(pixels));
}

}  // namespace outside::rooms
