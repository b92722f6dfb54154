#include "outside/server/world/Venue.h"

#include "outside/server/Clock.h"

namespace outside::world {

namespace {

/// Names of the variables of the theatre's object.
constexpr auto HeadCountsVariable = "npc.meeting.area_hot_msg", FilmsVariable = "usr.media.uri",
               ShowStartVariable = "npc.show.began";
/// Length of a show's song, length of the whole show with its applause, and time from the start of a show to
/// the start of the next one if no user asks for one earlier.
constexpr uint64_t SongMilliseconds = 32'500, ShowMilliseconds = 48'000,
                   UsualMillisecondsBetweenShows = 180'000;

}  // namespace

Venue::Venue(Town& town, const LocalServer& server)
    : m_town(town),
      m_server(server),
      m_audience(server.Options(), "audience.json"),
      m_films(server.Options(), "screen.json"),
      m_id(town.NewId()) {
    Entity venue;
    venue.id = m_id;
    venue.staticId = StaticId;
    venue.copy = SpaceWithScene("Theatre").CopyId();
    venue.onCommand = [this](const std::string& command) {
        if (command == "#gong") OnGong();
    };
    m_town.Add(venue);
}

void Venue::Update() {
    const Json& headCounts = m_audience.Read();
    if (headCounts.is_object()) SetVariable(HeadCountsVariable, headCounts.dump());
    const Json& films = m_films.Read();
    if (films.is_object()) SetVariable(FilmsVariable, m_server.InsertServerAddress(films.dump()));
    BeginShowIfDue();
}

/// Handles a user's stroke of the gong, which asks for a show.
void Venue::OnGong() {
    // While a song is playing, the gong has no effect. During the applause after it, users can ask for the
    // next show.
    const bool hasSongEnded = UtcMilliseconds() - m_lastShowStart >= SongMilliseconds;
    if (hasSongEnded) m_isShowRequested = true;
    BeginShowIfDue();
}

/// Begins a show if it's time for the next one.
void Venue::BeginShowIfDue() {
    const uint64_t now = UtcMilliseconds();
    // A show that a user has asked for begins as soon as the last one is over.
    const uint64_t timeBetweenShows = m_isShowRequested ? ShowMilliseconds : UsualMillisecondsBetweenShows;
    const bool isDue = now - m_lastShowStart >= timeBetweenShows;
    if (!isDue) return;
    m_isShowRequested = false;
    m_lastShowStart = now;
    SetVariable(ShowStartVariable, std::to_string(now));
}

/// Sets a variable of the theatre's object. Tells the clients there if it has changed.
void Venue::SetVariable(const char* variable, std::string text) {
    Entity& venue = m_town.entities.at(m_id);
    std::string& current = venue.texts[variable];
    if (current == text) return;
    current = std::move(text);
    m_town.SendUpdate(venue);
}

}  // namespace outside::world
