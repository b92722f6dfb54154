#pragma once

#include "content/generators/figure/Rig.h"

namespace content {

/// An animation clip, as poses at equal intervals. It doesn't move the figure through the scene. If the clip
/// loops, its last pose equals the first.
struct Clip {
    std::string name;
    float seconds;
    bool loops;
    std::vector<Rig::State> poses;
};

/// Returns all clips. Feet don't slide on the ground if the figure moves at the clip's speed.
///
///     idle
///     idle2         looks around; begins and ends with the first pose of "idle"
///     point         points ahead; begins and ends like "idle2"
///     walk, run     for speeds of 2 and 5 m/s
///     jump          from leaving the ground to touching it again
///     land          from touching the ground to standing
///     sit_down_1    from standing to sitting on a seat behind the figure, 45 cm high
///     sit_down_2    sits there
///     clap          sits there and claps twice a second
///     stand_up      from sitting to standing
std::vector<Clip> MakeClips(const BodyMeasures& measures, const Skeleton& skeleton);

}  // namespace content
