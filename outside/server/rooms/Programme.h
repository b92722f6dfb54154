#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "outside/server/rooms/LightShow.h"
#include "outside/server/rooms/Rooms.h"
#include "outside/server/rooms/SoundLoop.h"

namespace outside::rooms {

/// Sends the server's own sounds and pictures to the voice rooms that have guests. Background rooms get the
/// sounds that the content's file rooms/sounds.json lists, with their positions. Live rooms get a show.
class Programme {
public:
    /// Id of the show's sender. Guests of a live room ask to hear this id.
    static constexpr uint64_t Performer = 1;

    Programme(const LocalServer& server, Rooms& rooms);

private:
    using Clock = std::chrono::steady_clock;

    void SendDuePackets();
    void SendNextPackets();

    const LocalServer& m_server;
    Rooms& m_rooms;
    /// Background sounds. The sender id of each sound is its position in this list, counted from 1.
    std::vector<SoundLoop> m_sounds;
    SoundLoop m_music;
    LightShow m_show;
    /// Time at which the next packets are due.
    Clock::time_point m_nextPacketTime;
    /// Number of music packets that were sent so far. The show's time is calculated from it.
    uint64_t m_musicPackets = 0;
};

}  // namespace outside::rooms
