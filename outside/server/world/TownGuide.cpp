#include "outside/server/world/TownGuide.h"

#include "outside/server/world/Visit.h"

namespace outside::world {

TownGuide::TownGuide(Town& town, uint64_t copyId, const ServerOptions& options)
    : m_town(town), m_file(options, "guide.json"), m_id(town.NewId()) {
    Entity guide;
    guide.id = m_id;
    guide.staticId = StaticId;
    // Let the client of any visitor take over the guide and move him.
    guide.isShared = true;
    guide.name = "向导阿远";
    guide.copy = copyId;
    guide.position = {-0.5f, 0, -13.2f};
    m_town.Add(guide);
    const std::string picture =
        looks::LookGenerator::PictureName(looks::LookGenerator::TownGuide, /*isWoman=*/false);
    m_town.portraits[m_id] = "/content/portraits/" + picture + ".png";
    Update();
}

void TownGuide::Update() {
    Entity& guide = m_town.entities.at(m_id);
    // Clients get what the guide says, and where he goes, as variables of the guide's object.
    std::map<std::string, std::string> texts = guide.texts;
    const Json& file = m_file.Read();
    for (const char* key : {"tips", "walk"}) {
        if (file.contains(key)) texts[std::string("usr.guide.") + key] = file[key].dump();
    }
    // The leader is the visitor whose client moves the guide. Only the owner of an object can do that.
    const uint64_t leader = FindLeader(guide);
    const bool hasChanged = leader != guide.owner || texts != guide.texts;
    if (!hasChanged) return;
    guide.owner = leader;
    guide.texts = std::move(texts);
    m_town.SendUpdate(guide);
}

/// Returns the role id of the visitor whose client moves the guide: the current leader, if still there, or
/// another visitor. Returns 0 if there are no visitors.
uint64_t TownGuide::FindLeader(const Entity& guide) const {
    uint64_t anyVisitor = 0;
    for (const Visit* visit : m_town.visits) {
        if (!visit->GetsEventsFrom(guide.copy)) continue;
        const uint64_t visitor = visit->CurrentRole()->id;
        const bool isCurrentLeader = visitor == guide.owner;
        if (isCurrentLeader) return visitor;
        anyVisitor = visitor;
    }
    return anyVisitor;
}

}  // namespace outside::world
