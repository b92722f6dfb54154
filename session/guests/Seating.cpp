#include "session/guests/Seating.h"

#include <algorithm>

#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/quads/RenderQuadsManager.h"

namespace Hotfix {

using engine::SceneObject;

std::vector<SceneObject*> Seating::Follow(SeatsPool& pool, const std::vector<Guest>& guests) {
    // Whoever moves on leaves the old seat first.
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
        // The own player sits there.
        if (pool.StatusOf(SeatNumber(guest.seat)) == SeatStatus::RealPerson) continue;
        // Who sat far away was hidden.
        guest.avatar->SetActive(true);
        pool.UserAdd(guest.avatar, SeatNumber(guest.seat));
        m_taken[guest.seat] = guest.avatar;
        seated.push_back(guest.avatar);
    }
    return seated;
}

bool AudienceIsComplete() {
    // What the world speaks of is hidden until it does.
    const engine::Scenes& scenes = engine::Scenes::Get();
    const auto pool = scenes.FindFirst<SeatsPool>(true);
    // Who found no seat stands before the first row, and sees nobody around.
    if (pool && pool->SeatCount() > 0 && !pool->InitComplete) return false;
    const auto stands = scenes.FindFirst<RenderParticlesManager>(true);
    if (stands && !stands->Filled()) return false;
    const auto rings = scenes.FindFirst<RenderQuadsManager>(true);
    return !rings || rings->Filled();
}

}  // namespace Hotfix
