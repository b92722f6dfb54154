#pragma once

#include "content/generators/figure/Rig.h"

namespace content {

/// A movement of the figure on the spot, as poses in even steps. The last pose of one that loops is its
/// first.
struct Clip {
    std::string name;
    float seconds;
    bool loops;
    std::vector<Rig::State> poses;
};

/// "idle", "idle2" (looks around) and "point" (ahead), both from idle's first pose back to it, "walk" (at 2
/// m/s), "run" (at 5 m/s), "jump" (from leaving the ground to meeting it), "land" (back to standing),
/// "sit_down_1" (from standing onto a seat 45 cm high behind the figure), "sit_down_2" (sitting there),
/// "clap" (the same with applause, twice a second) and "stand_up". The feet stay in place where they touch
/// the ground.
std::vector<Clip> MakeClips(const Build& build, const Skeleton& skeleton);

}  // namespace content
