#include "outside/server/world/TownGuide.h"

#include "outside/server/world/Visit.h"

namespace outside::world {

TownGuide::TownGuide(Town& town, uint64_t copy, const ServerOptions& options)
    : m_town(town), m_file(options, "guide.json"), m_id(town.NewId()) {
    Entity guide;
    guide.id = m_id;
    guide.staticId = StaticId;
    guide.isShared = true;
    guide.name = "向导阿远";
    guide.copy = copy;
    guide.position = {-0.5f, 0, -13.2f};
    m_town.Add(guide);
    m_town.portraits[m_id] = "/content/portraits/" +
                             looks::LookGenerator::PictureName(looks::LookGenerator::TownGuide, false) +
                             ".png";
    Update();
}

void TownGuide::Update() {
    Entity& guide = m_town.entities.at(m_id);
    auto texts = guide.texts;
    const Json& file = m_file.Read();
    for (const char* part : {"tips", "walk"}) {
        if (file.contains(part)) texts[std::string("usr.guide.") + part] = file[part].dump();
    }
    const uint64_t leader = FindLeader(guide);
    if (leader == guide.owner && texts == guide.texts) return;
    guide.owner = leader;
    guide.texts = std::move(texts);
    m_town.SendUpdate(guide);
}

/// Returns the role id of the visitor whose client moves the guide: the current leader, if still there, or
/// another visitor. Returns 0 if there are no visitors.
uint64_t TownGuide::FindLeader(const Entity& guide) const {
    uint64_t leader = 0;
    for (const Visit* visit : m_town.visits) {
        if (!visit->IsActiveIn(guide.copy)) continue;
        if (visit->CurrentRole()->id == guide.owner) return guide.owner;
        leader = visit->CurrentRole()->id;
    }
    return leader;
}

}  // namespace outside::world
