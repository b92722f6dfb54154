#pragma once

#include "outside/server/LiveFile.h"
#include "outside/server/world/Town.h"

namespace outside::world {

/// The theatre's audience, as one object of the world: how many people sit in each part of the house, as
/// answers/audience.json says at the moment. Parts 0 to 47 are the high stands, from 48 on come the ring
/// stands.
class Audience {
public:
    Audience(Town& town, const ServerOptions& options);

    /// Publishes the head counts when they have changed.
    void Step();

private:
    /// By this number the theatre's scene knows it.
    static constexpr uint32_t StaticId = 201;
    static constexpr auto HeadCounts = "npc.meeting.area_hot_msg";

    Town& m_town;
    LiveFile m_file;
    uint64_t m_id;
};

}  // namespace outside::world
