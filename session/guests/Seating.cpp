#include "session/guests/Seating.h"

#include <algorithm>

#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/quads/RenderQuadsManager.h"

namespace Hotfix {

using engine::SceneObject;

std::vector<SceneObject*> Seating::Update(SeatsPool& pool, const std::vector<Guest>& guests) {
    FreeSeats(pool, guests);

    std::vector<SceneObject*> newlySeated;
    for (const Guest& guest : guests) {
        const bool isValidSeat = guest.seat >= 1 && guest.seat <= pool.SeatCount();
        if (!isValidSeat || m_seated.contains(guest.seat)) continue;
        // All other real people are in `m_seated`, so this is the seat of the local player.
        if (pool.StatusOf(SeatNumber(guest.seat)) == SeatStatus::RealPerson) continue;

        // If the player had a distant seat before, UserAdd() has hidden the avatar there. Show it again.
        guest.avatar->SetActive(true);
        pool.UserAdd(guest.avatar, SeatNumber(guest.seat));
        m_seated[guest.seat] = guest.avatar;
        newlySeated.push_back(guest.avatar);
    }
    return newlySeated;
}

/// Frees the seats of players who have left or changed their seat.
void Seating::FreeSeats(SeatsPool& pool, const std::vector<Guest>& guests) {
    for (auto entry = m_seated.begin(); entry != m_seated.end();) {
        const int32_t seat = entry->first;
        const engine::Ref<SceneObject>& avatar = entry->second;
        const auto sitsHere = [&](const Guest& guest) {
            return guest.seat == seat && avatar == guest.avatar;
        };
        const bool isStillThere = avatar && std::ranges::any_of(guests, sitsHere);
        if (isStillThere) {
            ++entry;
        } else {
            pool.UserDelete(SeatNumber(seat));
            entry = m_seated.erase(entry);
        }
    }
}

bool IsAudienceComplete() {
    // Find inactive objects too: networked objects are hidden until the server reports them.
    const engine::Scenes& scenes = engine::Scenes::Get();
    const auto pool = scenes.FindFirst<SeatsPool>(/*withInactive=*/true);
    // Don't wait for an empty pool. SeatsPool only creates seats when the local player gets one. If the
    // theatre was full, the user stands in front of the first row, and the pool stays empty.
    if (pool && pool->SeatCount() > 0 && !pool->InitComplete) return false;

    // Besides the SeatsPool, a theatre can have two kinds of stands, with spectators who are farther away.
    const auto highStands = scenes.FindFirst<RenderParticlesManager>(/*withInactive=*/true);
    if (highStands && !highStands->Filled()) return false;
    const auto ringStands = scenes.FindFirst<RenderQuadsManager>(/*withInactive=*/true);
    return !ringStands || ringStands->Filled();
}

}  // namespace Hotfix
