#include "outside/server/rooms/Programme.h"

#include "outside/server/File.h"

namespace outside::rooms {

using Json = nlohmann::json;

namespace {

constexpr auto IdlePause = std::chrono::milliseconds(200);
/// A picture comes with every second packet of the music.
constexpr uint64_t PacketsPerPicture = 2;

std::string Picture(const std::string& planes) {
    std::string picture;
    for (const int side : {Show::Width, Show::Height}) {
        picture += static_cast<char>(side);
        picture += static_cast<char>(side >> 8);
    }
    return picture + planes;
}

/// Silent when the file can't be used.
Loop Open(const LocalServer& server, const std::string& name) {
    try {
        return Loop(server.Options().contentFolder / "rooms" / name);
    } catch (const std::exception& error) {
        server.Options().log("rooms/" + name + ": " + error.what());
        return Loop();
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
    m_rooms.Describe(Kind::Background, {{"sounds", std::move(sounds)}});
    Wait();
}

void Programme::Wait() {
    const bool needed = m_rooms.Occupied(Kind::Background) || m_rooms.Occupied(Kind::Live);
    const auto now = Clock::now();
    if (!needed) m_next = now;
    // What couldn't be sent in time for long is left out.
    if (now - m_next > IdlePause) m_next = now;
    for (; needed && m_next <= now; m_next += Loop::PacketTime) Step();
    m_server.After(needed ? Loop::PacketTime / 2 : IdlePause, [this] { Wait(); });
}

void Programme::Step() {
    if (m_rooms.Occupied(Kind::Background)) {
        for (size_t i = 0; i < m_sounds.size(); ++i)
            m_rooms.Play(Kind::Background, Content::Sound, i + 1, m_sounds[i].Next());
    }
    if (!m_rooms.Occupied(Kind::Live)) return;
    m_rooms.Play(Kind::Live, Content::Sound, Performer, m_music.Next());
    if (++m_packets % PacketsPerPicture != 0) return;
    const double seconds = std::chrono::duration<double>(m_packets * Loop::PacketTime).count();
    m_rooms.Play(Kind::Live, Content::Picture, Performer, Picture(m_show.Paint(seconds, m_music.Loudness())));
}

}  // namespace outside::rooms
