#pragma once

#include <map>
#include <vector>

#include "client/venue/pool/SeatsPool.h"

namespace Hotfix {

/// Puts the avatars of other players on their seats in a theatre, and frees seats when players leave.
class Seating {
public:
    /// Another player's avatar, and the number of their seat. The server counts seats from 1.
    struct Guest {
        int32_t seat = 0;
        engine::SceneObject* avatar = nullptr;
    };

    /// Frees the seats of players who have left, and seats new ones. `guests` are all other players who have
    /// a seat now. Returns the avatars that have just sat down. If a seat is already taken, the player on it
    /// stays there.
    std::vector<engine::SceneObject*> Update(SeatsPool& pool, const std::vector<Guest>& guests);

private:
    void FreeSeats(SeatsPool& pool, const std::vector<Guest>& guests);

    /// The seated avatars, by the numbers of their seats.
    std::map<int32_t, engine::Ref<engine::SceneObject>> m_seated;
};

/// Returns whether all spectators who should be there from the start are visible in the current space. Also
/// returns true if the space has no audience. The loading screen waits for this.
bool IsAudienceComplete();

}  // namespace Hotfix
