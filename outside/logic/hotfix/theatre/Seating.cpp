#include "outside/logic/hotfix/theatre/Seating.h"

#include <algorithm>

#include "client/venue/seats/HeadCounts.h"
#include "engine/base/JsonMapping.h"

namespace Hotfix {

using engine::SceneObject;

std::vector<SceneObject*> Seating::Follow(SeatsPool& pool, const std::vector<Guest>& guests) {
    // Whoever moves on leaves the old seat first.
    std::erase_if(m_taken, [&](const auto& taken) {
        const bool stays = taken.second && std::ranges::any_of(guests, [&](const Guest& guest) {
                               return guest.seat == taken.first && taken.second == guest.avatar;
                           });
        if (!stays) pool.UserDelete(taken.first - 1);
        return !stays;
    });
    std::vector<SceneObject*> seated;
    for (const Guest& guest : guests) {
        if (guest.seat < 1 || guest.seat > pool.SeatCount() || m_taken.contains(guest.seat)) continue;
        // The own player sits there.
        if (pool.StatusOf(guest.seat - 1) == SeatStatus::RealPerson) continue;
        // Who sat far away was hidden.
        guest.avatar->SetActive(true);
        pool.UserAdd(guest.avatar, guest.seat - 1);
        m_taken[guest.seat] = guest.avatar;
        seated.push_back(guest.avatar);
    }
    return seated;
}

std::vector<int32_t> ReadHeadCounts(const std::string& text, int32_t stands) {
    // The first numbers are those of the high stands.
    constexpr int64_t HighStands = 48;
    return ::ReadHeadCounts(text, HighStands, stands);
}

}  // namespace Hotfix
