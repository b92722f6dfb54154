#pragma once

#include <random>
#include <vector>

#include "outside/server/world/Town.h"

namespace outside::world {

/// People who walk the paths of a space by themselves, with pauses and soft turns, and a guide who welcomes
/// visitors and changes clothes now and then.
class Residents {
public:
    Residents(Town& town, uint64_t copy, int count);

    /// Half a second's walk for each.
    void Step();

    static constexpr double StepSeconds = 0.5;
    static constexpr uint32_t GuideStaticId = 1;

private:
    struct Resident {
        uint64_t id;
        size_t from, to;
        float speed;
        /// Steps that it still stands.
        int pause;
    };
    void Walk(Resident& resident);

    Town& m_town;
    std::vector<Resident> m_residents;
    uint64_t m_guide = 0;
    int m_steps = 0;
    std::minstd_rand m_random{7};
};

}  // namespace outside::world
