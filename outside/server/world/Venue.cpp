#include "outside/server/world/Venue.h"

#include "outside/server/Clock.h"

namespace outside::world {

namespace {

constexpr auto HeadCounts = "npc.meeting.area_hot_msg", Films = "usr.media.uri", ShowBegan = "npc.show.began";
/// Milliseconds from the beginning of a show: to the end of the song, to that of the applause, and to the
/// next show if nobody wishes for one.
constexpr uint64_t SongLasts = 32'500, ShowLasts = 48'000, Interval = 180'000;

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
    venue.copy = SpaceWith("Theatre").Copy();
    venue.obey = [this](const std::string& command) {
        if (command != "#gong") return;
        m_isWished |= UtcMilliseconds() - m_began >= SongLasts;
        BeginDueShow();
    };
    m_town.Enter(venue);
}

void Venue::Step() {
    if (const Json& counts = m_audience.Read(); counts.is_object()) Tell(HeadCounts, counts.dump());
    if (const Json& films = m_films.Read(); films.is_object())
        Tell(Films, m_server.WithAddress(films.dump()));
    BeginDueShow();
}

void Venue::BeginDueShow() {
    const uint64_t now = UtcMilliseconds();
    if (now - m_began < (m_isWished ? ShowLasts : Interval)) return;
    m_isWished = false;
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
