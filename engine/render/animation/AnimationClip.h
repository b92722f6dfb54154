#pragma once

#include <string>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Describe.h"
#include "engine/base/Vector.h"

namespace engine {

/// What a clip is made from, and how it is written in data:
///
///     {"tracks":[{"node":"Box","value":"position","times":[0,0.3],"numbers":[0,-40,0, 0,0,0]},
///                {"value":"opacity","times":[0,0.3,2,2.5],"numbers":[0,1,1,0]}],
///      "calls":[{"time":2.5,"operation":"Close"}]}
struct ClipData {
    /// How one value of one object changes, straight from each time to the next.
    struct Track {
        /// The object's name; empty is the animator's own.
        std::string node;
        /// See AnimatedValue.h; also "euler", in degrees.
        std::string value;
        /// In seconds, rising.
        std::vector<float> times;
        /// For each time as many as the value has.
        std::vector<float> numbers;
    };
    /// Calls an operation of a component beside the animator.
    struct Call {
        float time = 0;
        std::string operation, text;
    };

    std::string name;
    /// In seconds; 0 ends with what comes last.
    float length = 0;
    bool loops = false;
    std::vector<Track> tracks;
    std::vector<Call> calls;
};
BOOST_DESCRIBE_STRUCT(ClipData::Track, (), (node, value, times, numbers))
BOOST_DESCRIBE_STRUCT(ClipData::Call, (), (time, operation, text))
BOOST_DESCRIBE_STRUCT(ClipData, (), (name, length, loops, tracks, calls))

/// How parts of a figure or a panel move over time, and calls at set moments.
///
/// Belongs to none of them; an Animator plays it on the objects below its own that have the tracks' names. It
/// comes with a model, or from a file of the kind "animation".
class AnimationClip {
public:
    /// What a track turns.
    struct Target {
        std::string node, value;
        bool operator==(const Target&) const = default;
    };

    /// Throws an InvalidArgumentError for tracks that can't be played.
    explicit AnimationClip(ClipData data);
    /// From the text of a file. Throws a JsonError too.
    static Asset<AnimationClip> Load(std::string_view json);

    std::string name;
    float length = 0;
    bool loops;
    std::vector<ClipData::Call> calls;

    const std::vector<Target>& Targets() const { return m_targets; }
    /// Where in the clip it stands after playing for so long.
    float MomentAfter(double time) const;
    /// The numbers of all targets at this moment.
    void Sample(float time, std::vector<Vector4>& values) const;
    bool EndsAsItBegins() const;

private:
    /// Tracks with the same times lie together, so that a moment is looked up once for all and their numbers
    /// are read in one go.
    struct Timeline {
        std::vector<float> times;
        /// For each time a row with the numbers of each track.
        std::vector<Vector4> rows;
        size_t tracks;
    };

    std::vector<Timeline> m_timelines;
    /// In the order of the timelines and their rows.
    std::vector<Target> m_targets;
};

}  // namespace engine
