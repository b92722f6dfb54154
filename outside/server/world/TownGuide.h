#pragma once

#include "outside/server/LiveFile.h"
#include "outside/server/world/Town.h"

namespace outside::world {

/// The man who shows visitors around on the square. What he says and where he goes, answers/guide.json says;
/// the client of one visitor leads him there.
class TownGuide {
public:
    TownGuide(Town& town, uint64_t copy, const ServerOptions& options);

    /// Publishes what the file says, and gives him to another visitor when his has left.
    void Step();

private:
    /// By this number the square's scene knows him.
    static constexpr uint32_t StaticId = 2;

    uint64_t FindLeader(const Being& guide) const;

    Town& m_town;
    LiveFile m_file;
    uint64_t m_id;
};

}  // namespace outside::world
