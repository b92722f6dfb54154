#include "outside/server/rooms/Programme.h"

#include "outside/server/File.h"

namespace outside::rooms {

using Json = nlohmann::json;

namespace {

constexpr auto IdlePause = std::chrono::milliseconds(200);
/// Number of music packets for each picture of the show.
constexpr uint64_t PacketsPerPicture = 2;

std::string PackPicture(const std::string& planes) {
    std::string picture;
    for (const int side : {LightShow::Width, LightShow::Height}) {
        picture += static_cast<char>(side);
        picture += static_cast<char>(side >> 8);
    }
    return picture + planes;
}

/// Loads a sound from the content's folder rooms/. If that fails, logs it and returns silence.
SoundLoop Open(const LocalServer& server, const std::string& name) {
    try {
        return SoundLoop(server.Options().contentFolder / "rooms" / name);
    } catch (const std::exception& error) {
        server.Options().log("rooms/" + name + ": " + error.what());
        return SoundLoop();
    }
}

}  // namespace

Programme::Programme(const LocalServer& server, Rooms& rooms)
    : m_server(server), m_rooms(rooms), m_music(Open(server, "Show.wav")) {
    Json sounds = Json::parse(ReadFile(server.Options().contentFolder / "rooms/sounds.json"), nullptr, false);
    if (!sounds.is_array()) sounds = Json::array();
    for (Json& sound : sounds) {
        m_sounds.push_back(Open(server, sound.value("file", "")));
        sound["id"] = m_sounds.size();
    }
    m_rooms.SetJoinData(Kind::Background, {{"sounds", std::move(sounds)}});
    SendDuePackets();
}

void Programme::SendDuePackets() {
    const bool needed = m_rooms.IsOccupied(Kind::Background) || m_rooms.IsOccupied(Kind::Live);
    const auto now = Clock::now();
    if (!needed) m_next = now;
    // Skip packets that are long overdue.
    if (now - m_next > IdlePause) m_next = now;
    for (; needed && m_next <= now; m_next += SoundLoop::PacketTime) SendNextPackets();
    m_server.After(needed ? SoundLoop::PacketTime / 2 : IdlePause, [this] { SendDuePackets(); });
}

void Programme::SendNextPackets() {
    if (m_rooms.IsOccupied(Kind::Background)) {
        for (size_t i = 0; i < m_sounds.size(); ++i)
            m_rooms.SendToRooms(Kind::Background, Content::Sound, i + 1, m_sounds[i].NextPacket());
    }
    if (!m_rooms.IsOccupied(Kind::Live)) return;
    m_rooms.SendToRooms(Kind::Live, Content::Sound, Performer, m_music.NextPacket());
    if (++m_packets % PacketsPerPicture != 0) return;
    const double seconds = std::chrono::duration<double>(m_packets * SoundLoop::PacketTime).count();
    m_rooms.SendToRooms(Kind::Live, Content::Picture, Performer,
                        PackPicture(m_show.Paint(seconds, m_music.Loudness())));
}

}  // namespace outside::rooms
