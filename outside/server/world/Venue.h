#pragma once

#include "outside/server/LiveFile.h"
#include "outside/server/world/Town.h"

namespace outside::world {

/// The theatre as an object in the world. Its variables are the same for all clients in the theatre: how many
/// people sit in each part of the stands, the films for the screen, and when the last show began.
///
/// The numbers of people come from answers/audience.json, the films from answers/screen.json. Both files may
/// be edited while the server runs. Parts 0 to 47 are the high stands, the parts from 48 on are the ring
/// stands.
class Venue {
public:
    Venue(Town& town, const LocalServer& server);

    /// Tells the clients about changes in audience.json and screen.json, and begins a show if one is due.
    void Update();

private:
    /// Static id of the theatre's object in the world. The theatre's scene finds the object by this id.
    static constexpr uint32_t StaticId = 201;

    void OnGong();
    void BeginShowIfDue();
    void SetVariable(const char* variable, std::string text);

    Town& m_town;
    const LocalServer& m_server;
    LiveFile m_audience, m_films;
    uint64_t m_id;
    /// Start of the last show, in milliseconds since 1970; 0 before the first one.
    uint64_t m_lastShowStart = 0;
    /// Whether a user has struck the gong since the last song ended, to ask for another show.
    bool m_isShowRequested = false;
};

}  // namespace outside::world
