#include "outside/server/world/Venue.h"

#include "outside/server/Clock.h"

namespace outside::world {

namespace {

constexpr auto HeadCounts = "npc.meeting.area_hot_msg", Films = "usr.media.uri", ShowBegan = "npc.show.began";
/// Times in milliseconds since the start of a show: when the song ends, when the applause ends, and when the
/// next show starts if no user asks for one earlier.
constexpr uint64_t SongEnds = 32'500, ShowEnds = 48'000, Interval = 180'000;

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
        if (command != "#gong") return;
        m_isShowRequested |= UtcMilliseconds() - m_began >= SongEnds;
        BeginDueShow();
    };
    m_town.Add(venue);
}

void Venue::Update() {
    if (const Json& counts = m_audience.Read(); counts.is_object()) SetVariable(HeadCounts, counts.dump());
    if (const Json& films = m_films.Read(); films.is_object())
        SetVariable(Films, m_server.InsertAddress(films.dump()));
    BeginDueShow();
}

void Venue::BeginDueShow() {
    const uint64_t now = UtcMilliseconds();
    if (now - m_began < (m_isShowRequested ? ShowEnds : Interval)) return;
    m_isShowRequested = false;
    m_began = now;
    SetVariable(ShowBegan, std::to_string(now));
}

void Venue::SetVariable(const char* variable, std::string text) {
    Entity& venue = m_town.entities.at(m_id);
    std::string& told = venue.texts[variable];
    if (told == text) return;
    told = std::move(text);
    m_town.SendUpdate(venue);
}

}  // namespace outside::world
