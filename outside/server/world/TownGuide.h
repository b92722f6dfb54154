#pragma once

#include "outside/server/LiveFile.h"
#include "outside/server/world/Town.h"

namespace outside::world {

/// The guide who shows visitors around the town square. The file answers/guide.json says where he goes and
/// what he says. The client of one visitor moves him. This visitor is called his leader.
class TownGuide {
public:
    TownGuide(Town& town, uint64_t copyId, const ServerOptions& options);

    /// Tells the clients about changes in guide.json. If the leader has left, chooses another visitor.
    void Update();

private:
    /// Static id by which the square's scene finds the guide.
    static constexpr uint32_t StaticId = 2;

    uint64_t FindLeader(const Entity& guide) const;

    Town& m_town;
    LiveFile m_file;
    uint64_t m_id;
};

}  // namespace outside::world
