#include "outside/server/world/Venue.h"

#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

constexpr auto HeadCounts = "npc.meeting.area_hot_msg", Films = "usr.media.uri", ShowBegan = "npc.show.began";
/// Milliseconds: how long a show takes, with the applause, and from the beginning of one to the next.
constexpr uint64_t ShowLasts = 48'000, Interval = 180'000;

}  // namespace

Venue::Venue(Town& town, const LocalServer& server)
    : m_town(town),
      m_server(server),
      m_audience(server.Options(), "audience.json"),
      m_films(server.Options(), "screen.json"),
      m_id(town.NewId()) {
    Being venue;
    venue.id = m_id;
    venue.staticId = StaticId;
    venue.copy = Town::Theatre.copy;
    venue.obey = [this](const std::string& command) {
        if (command == "#gong") BeginShow();
    };
    m_town.Enter(venue);
}

void Venue::Step() {
    if (const LiveFile::Json& counts = m_audience.Read(); counts.is_object()) Tell(HeadCounts, counts.dump());
    if (const LiveFile::Json& films = m_films.Read(); films.is_object())
        Tell(Films, m_server.WithAddress(films.dump()));
    if (Now() - m_began >= Interval) BeginShow();
}

void Venue::BeginShow() {
    const uint64_t now = Now();
    if (now - m_began < ShowLasts) return;
    m_began = now;
    Tell(ShowBegan, std::to_string(now));
}

void Venue::Tell(const char* variable, std::string text) {
    Being& venue = m_town.beings.at(m_id);
    std::string& told = venue.texts[variable];
    if (told == text) return;
    told = std::move(text);
    m_town.Changed(venue);
}

}  // namespace outside::world
