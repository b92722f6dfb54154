#pragma once

#include <map>
#include <vector>

#include "client/venue/pool/SeatsPool.h"

namespace Hotfix {

/// Where users sit in a theatre: takes others to their seats, and frees the seats of those who have gone.
class Seating {
public:
    /// Somebody's avatar, and the seat as the world counts: from 1.
    struct Guest {
        int32_t seat = 0;
        engine::SceneObject* avatar = nullptr;
    };

    /// These are there now. Answers who has just sat down. A seat that is taken already stays as it is.
    std::vector<engine::SceneObject*> Follow(SeatsPool& pool, const std::vector<Guest>& guests);

private:
    std::map<int32_t, engine::Ref<engine::SceneObject>> m_taken;
};

/// Of the present space's audience, whoever should be there from the start can be seen.
bool AudienceIsComplete();

}  // namespace Hotfix
