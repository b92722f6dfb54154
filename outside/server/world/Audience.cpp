#include "outside/server/world/Audience.h"

namespace outside::world {

Audience::Audience(Town& town, const ServerOptions& options)
    : m_town(town), m_file(options, "audience.json"), m_id(town.NewId()) {
    Being audience;
    audience.id = m_id;
    audience.staticId = StaticId;
    audience.copy = Town::Theatre.copy;
    m_town.Enter(audience);
    Step();
}

void Audience::Step() {
    const LiveFile::Json& counts = m_file.Read();
    const auto being = m_town.beings.find(m_id);
    if (!counts.is_object() || being == m_town.beings.end()) return;
    std::string& told = being->second.texts[HeadCounts];
    const std::string text = counts.dump();
    if (told == text) return;
    told = text;
    m_town.Changed(being->second);
}

}  // namespace outside::world
