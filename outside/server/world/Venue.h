#pragma once

#include "outside/server/LiveFile.h"
#include "outside/server/world/Town.h"

namespace outside::world {

/// The theatre as one object of the world, whose variables say what all who sit there see alike: the people
/// in the stands, the films for its screen, and when the last show began.
///
/// The first two are as answers/audience.json and answers/screen.json say at the moment. Parts 0 to 47 of the
/// house are the high stands, from 48 on come the ring stands.
class Venue {
public:
    Venue(Town& town, const LocalServer& server);

    /// Publishes what has changed, and begins a show when it's time for one.
    void Step();

private:
    /// By this number the theatre's scene knows it.
    static constexpr uint32_t StaticId = 201;

    void BeginDueShow();
    void Tell(const char* variable, std::string text);

    Town& m_town;
    const LocalServer& m_server;
    LiveFile m_audience, m_films;
    uint64_t m_id;
    /// In milliseconds since 1970.
    uint64_t m_began = 0;
    /// Somebody has struck the gong after the song.
    bool m_isWished = false;
};

}  // namespace outside::world
