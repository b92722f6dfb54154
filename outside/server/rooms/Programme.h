#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "outside/server/rooms/Loop.h"
#include "outside/server/rooms/Rooms.h"
#include "outside/server/rooms/Show.h"

namespace outside::rooms {

/// What the server itself plays while somebody is there: the sounds of the square, as the content's file
/// rooms/sounds.json lists them with their places, and the live room's show.
class Programme {
public:
    /// Whom guests of a live room ask for.
    static constexpr uint64_t Performer = 1;

    Programme(const LocalServer& server, Rooms& rooms);

private:
    using Clock = std::chrono::steady_clock;

    void Wait();
    void Step();

    const LocalServer& m_server;
    Rooms& m_rooms;
    /// The guests know them by their numbers, from 1.
    std::vector<Loop> m_sounds;
    Loop m_music;
    Show m_show;
    Clock::time_point m_next;
    uint64_t m_packets = 0;
};

}  // namespace outside::rooms
