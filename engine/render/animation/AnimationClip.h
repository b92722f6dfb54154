#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/base/Quaternion.h"

namespace engine {

/// How parts of a figure move over time: places, turns and sizes of named objects, and calls at set moments.
///
/// Belongs to no figure; an Animator plays it on the objects below its own that have the tracks' names.
class AnimationClip {
public:
    /// Each list is empty or has a value for every moment of the track's timeline.
    struct Track {
        std::string node;
        size_t timeline = 0;
        std::vector<Vector3> positions;
        std::vector<Quaternion> turns;
        std::vector<Vector3> scales;
    };
    /// Calls an operation of a component beside the animator.
    struct Call {
        float time = 0;
        std::string operation, text;
    };
    /// Where a moment lies on a timeline: between this key and the next, `part` of the way.
    struct Key {
        uint32_t index = 0;
        float part = 0;
    };

    std::string name;
    /// Seconds.
    float length = 0;
    bool loops = false;
    /// Rising times in seconds. Tracks share them, so that a moment is looked up once for all.
    std::vector<std::vector<float>> timelines;
    std::vector<Track> tracks;
    std::vector<Call> calls;

    /// One key for each timeline.
    void Find(float time, std::vector<Key>& keys) const;
};

}  // namespace engine
