#pragma once

#include <string>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Describe.h"
#include "engine/base/Vector.h"

namespace engine {

/// The data of an AnimationClip. As JSON:
///
///     {"tracks":[{"node":"Box","value":"position","times":[0,0.3],"numbers":[0,-40,0, 0,0,0]},
///                {"value":"opacity","times":[0,0.3,2,2.5],"numbers":[0,1,1,0]}],
///      "calls":[{"time":2.5,"operation":"Close"}]}
struct ClipData {
    /// Keyframes for one value of one object, with linear interpolation between them.
    struct Track {
        /// Name of the object; empty for the animator's own object.
        std::string node;
        /// Name of an AnimatedValue, or "euler" for a rotation given as angles in degrees.
        std::string value;
        /// Times of the keyframes, in seconds and in ascending order.
        std::vector<float> times;
        /// Numbers of all keyframes, one keyframe after the other: for a position, three per keyframe.
        std::vector<float> numbers;
    };
    /// A call at `time`, in seconds. The clip calls the function `operation` of a component on the animator's
    /// object, and passes `text`.
    struct Call {
        float time = 0;
        std::string operation, text;
    };

    std::string name;
    /// Length in seconds. If it's 0, the clip ends with its last keyframe or call.
    float length = 0;
    bool loops = false;
    std::vector<Track> tracks;
    std::vector<Call> calls;
};
BOOST_DESCRIBE_STRUCT(ClipData::Track, (), (node, value, times, numbers))
BOOST_DESCRIBE_STRUCT(ClipData::Call, (), (time, operation, text))
BOOST_DESCRIBE_STRUCT(ClipData, (), (name, length, loops, tracks, calls))

/// An animation of objects, such as the bones of a character or a panel of the UI. It says how their values
/// change over time, and which functions are called when.
///
/// A clip isn't tied to particular objects: the Animator that plays it finds the tracks' objects by name,
/// among its own object and those below it. Clips come with models, or from files of the kind "animation".
class AnimationClip {
public:
    /// The object and the value that a track changes, by name.
    struct Target {
        std::string node, value;
        bool operator==(const Target&) const = default;
    };

    /// Throws an InvalidArgumentError for tracks that can't be played.
    explicit AnimationClip(ClipData data);
    /// Reads a clip from the JSON text of a file. Throws a JsonError if the text is damaged, or an
    /// InvalidArgumentError if a track can't be played.
    static Asset<AnimationClip> Load(std::string_view json);

    std::string name;
    float length = 0;
    bool loops;
    std::vector<ClipData::Call> calls;

    const std::vector<Target>& Targets() const { return m_targets; }
    /// Returns the position in the clip after `time` seconds of playing. A looping clip starts again at its
    /// end, others stay there.
    float ToClipTime(double time) const;
    /// Writes the numbers of all targets at `time` to `values`, in the order of Targets().
    void Sample(float time, std::vector<Vector4>& values) const;
    bool EndsAsItBegins() const;

private:
    /// Tracks whose keyframes have the same times. Their numbers are stored together, so that one search
    /// finds the keyframe for all of them and one pass reads the numbers.
    struct Timeline {
        std::vector<float> times;
        /// One row for each time, with one entry for each track.
        std::vector<Vector4> rows;
        size_t trackCount;
    };

    std::vector<Timeline> m_timelines;
    /// Targets of all tracks, in the order of `m_timelines` and of the entries in their rows.
    std::vector<Target> m_targets;
};

}  // namespace engine
