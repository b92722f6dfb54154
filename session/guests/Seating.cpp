#include "session/guests/Seating.h"

#include <algorithm>

#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/quads/RenderQuadsManager.h"

namespace Hotfix {

using engine::SceneObject;

std::vector<SceneObject*> Seating::Update(SeatsPool& pool, const std::vector<Guest>& guests) {
    // First free the seats of players who have left or changed their seat.
    std::erase_if(m_taken, [&](const auto& taken) {
        const bool stays = taken.second && std::ranges::any_of(guests, [&](const Guest& guest) {
                               return guest.seat == taken.first && taken.second == guest.avatar;
                           });
        if (!stays) pool.UserDelete(SeatNumber(taken.first));
        return !stays;
    });
    std::vector<SceneObject*> seated;
    for (const Guest& guest : guests) {
        if (guest.seat < 1 || guest.seat > pool.SeatCount() || m_taken.contains(guest.seat)) continue;
        // Skip the seat of the local player.
        if (pool.StatusOf(SeatNumber(guest.seat)) == SeatStatus::RealPerson) continue;
        // Show the avatar. It may still be hidden, because pictures of spectators replace avatars on distant
        // seats.
        guest.avatar->SetActive(true);
        pool.UserAdd(guest.avatar, SeatNumber(guest.seat));
        m_taken[guest.seat] = guest.avatar;
        seated.push_back(guest.avatar);
    }
    return seated;
}

bool IsAudienceComplete() {
    // Find inactive objects too: networked objects are hidden until the server reports them.
    const engine::Scenes& scenes = engine::Scenes::Get();
    const auto pool = scenes.FindFirst<SeatsPool>(true);
    // Don't wait for an empty pool. SeatsPool only creates seats when the local player gets one. If the
    // theatre was full, the user stands in front of the first row, and the pool stays empty.
    if (pool && pool->SeatCount() > 0 && !pool->InitComplete) return false;
    const auto stands = scenes.FindFirst<RenderParticlesManager>(true);
    if (stands && !stands->Filled()) return false;
    const auto rings = scenes.FindFirst<RenderQuadsManager>(true);
    return !rings || rings->Filled();
}

}  // namespace Hotfix
