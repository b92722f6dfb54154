#include "engine/render/animation/AnimationClip.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "engine/base/Errors.h"
#include "engine/base/JsonMapping.h"
#include "engine/base/Quaternion.h"

namespace engine {

namespace {

[[noreturn]] void ThrowError(const ClipData::Track& track, const char* reason) {
    throw InvalidArgumentError(
        Format("The animation track \"{0}\" of \"{1}\" {2}", track.value, track.node, reason));
}

bool AreFinite(const std::vector<float>& numbers) {
    return std::all_of(numbers.begin(), numbers.end(), [](float number) { return std::isfinite(number); });
}

/// Throws an InvalidArgumentError if the track can't be played.
void CheckTrack(const ClipData::Track& track) {
    if (!AreFinite(track.times) || !AreFinite(track.numbers))
        ThrowError(track, "contains a number that is infinite or NaN");

    const size_t keyframeCount = track.times.size();
    if (keyframeCount == 0 || !std::is_sorted(track.times.begin(), track.times.end()))
        ThrowError(track, "has no times, or they aren't in ascending order");

    // All keyframes need equally many numbers, and no more than fit into a Vector4.
    const size_t numberCount = track.numbers.size();
    if (numberCount == 0 || numberCount % keyframeCount != 0 || numberCount / keyframeCount > 4)
        ThrowError(track, "has a number of values that doesn't match its times");
}

/// Returns the angles of a keyframe in degrees.
Vector3 AnglesAt(const ClipData::Track& track, size_t keyframe) {
    const float* angles = &track.numbers[keyframe * 3];
    return {angles[0], angles[1], angles[2]};
}

void AddRotation(ClipData::Track& track, float time, Vector3 degrees) {
    const Quaternion rotation = Quaternion::Euler(degrees);
    track.times.push_back(time);
    track.numbers.insert(track.numbers.end(), {rotation.x, rotation.y, rotation.z, rotation.w});
}

/// Converts a track of angles to one of quaternions. Interpolation between two quaternions takes the shorter
/// way, so wide turns get keyframes in between. Without them, a full turn wouldn't move at all.
ClipData::Track EulerToQuaternions(const ClipData::Track& track) {
    // Limits in degrees: between two keyframes of the result, and between two of the given track.
    constexpr float WidestStep = 60, WidestTurn = 10 * 360;
    const size_t keyframeCount = track.times.size();
    if (track.numbers.size() != keyframeCount * 3) ThrowError(track, "needs three angles for each time");

    ClipData::Track result{track.node, "rotation", {}, {}};
    for (size_t i = 0; i + 1 < keyframeCount; ++i) {
        const Vector3 start = AnglesAt(track, i);
        const Vector3 turn = AnglesAt(track, i + 1) - start;
        const float widest = std::max({std::abs(turn.x), std::abs(turn.y), std::abs(turn.z)});
        if (widest > WidestTurn) ThrowError(track, "turns more than ten times between two keyframes");

        const int steps = std::max(static_cast<int>(std::ceil(widest / WidestStep)), 1);
        for (int step = 0; step < steps; ++step) {
            const float progress = static_cast<float>(step) / static_cast<float>(steps);
            const float time = Lerp(track.times[i], track.times[i + 1], progress);
            AddRotation(result, time, start + turn * progress);
        }
    }
    // The loop adds the beginning of each turn, but not the end of the last one.
    AddRotation(result, track.times.back(), AnglesAt(track, keyframeCount - 1));
    return result;
}

/// Merges tracks that have the same number of keyframes. Returns one row for each keyframe, with one entry
/// for each track.
std::vector<Vector4> MergeTracks(const std::vector<const ClipData::Track*>& tracks, size_t keyframeCount) {
    std::vector<Vector4> rows(keyframeCount * tracks.size());
    for (size_t i = 0; i < tracks.size(); ++i) {
        const ClipData::Track& track = *tracks[i];
        const bool isRotation = track.value == "rotation";
        const size_t numbersPerKeyframe = track.numbers.size() / keyframeCount;
        for (size_t k = 0; k < keyframeCount; ++k) {
            Vector4& value = rows[k * tracks.size() + i];
            std::copy_n(&track.numbers[k * numbersPerKeyframe], numbersPerKeyframe, &value.x);
            if (!isRotation || k == 0) continue;

            // A quaternion and its negative are the same rotation. Store whichever is nearer to the previous
            // keyframe.
            const Vector4& previous = rows[(k - 1) * tracks.size() + i];
            if (Dot(value, previous) < 0) value = value * -1;
        }
    }
    return rows;
}

}  // namespace

AnimationClip::AnimationClip(ClipData data)
    : name(std::move(data.name)), loops(data.loops), calls(std::move(data.calls)) {
    // Tracks whose keyframes have the same times are stored together.
    std::map<std::vector<float>, std::vector<const ClipData::Track*>> tracksByTimes;
    for (ClipData::Track& track : data.tracks) {
        CheckTrack(track);
        if (track.value == "euler") track = EulerToQuaternions(track);
        tracksByTimes[track.times].push_back(&track);
        length = std::max(length, track.times.back());
    }

    std::stable_sort(calls.begin(), calls.end(),
                     [](const auto& a, const auto& b) { return a.time < b.time; });
    for (const ClipData::Call& call : calls) length = std::max(length, call.time);
    // By default, the clip ends with its last keyframe or call. The data may give another length, longer or
    // shorter.
    if (data.length > 0) length = data.length;

    for (const auto& [times, tracks] : tracksByTimes) {
        m_timelines.emplace_back(times, MergeTracks(tracks, times.size()), tracks.size());
        for (const ClipData::Track* track : tracks) m_targets.push_back({track->node, track->value});
    }
}

Asset<AnimationClip> AnimationClip::Load(std::string_view json) {
    return Asset<AnimationClip>::Make(FromJson<ClipData>(JsonData::Parse(json)));
}

float AnimationClip::ToClipTime(double time) const {
    const bool startsAgain = loops && length > 0;
    const double startOfLoop = startsAgain ? std::floor(time / length) * length : 0;
    return static_cast<float>(std::min(time - startOfLoop, static_cast<double>(length)));
}

void AnimationClip::Sample(float time, std::vector<Vector4>& values) const {
    values.resize(m_targets.size());
    Vector4* nextValue = values.data();
    // Each timeline has tracks with the same keyframe times, and a row with their values for each time.
    for (const auto& [times, rows, trackCount] : m_timelines) {
        // Find the row of the last keyframe that `time` has reached. Before the first keyframe, use that one.
        const auto next = std::upper_bound(times.begin(), times.end(), time);
        const size_t row = static_cast<size_t>(std::max<ptrdiff_t>(next - times.begin() - 1, 0));
        const Vector4* from = &rows[row * trackCount];

        // Interpolate between two keyframes. Before the first one and after the last one, nothing changes.
        const Vector4* to = from;
        float progress = 0;
        const bool isBetweenKeyframes = next != times.begin() && next != times.end();
        if (isBetweenKeyframes) {
            const float previousTime = *(next - 1);
            to = from + trackCount;
            progress = (time - previousTime) / (*next - previousTime);
        }
        for (size_t i = 0; i < trackCount; ++i) *nextValue++ = from[i] * (1 - progress) + to[i] * progress;
    }
}

/// Returns true if the last pose is the same as the first one, apart from rounding. Such a clip can be
/// looped.
bool AnimationClip::EndsAsItBegins() const {
    std::vector<Vector4> first, last;
    Sample(0, first);
    Sample(length, last);
    for (size_t i = 0; i < m_targets.size(); ++i) {
        const bool isRotation = m_targets[i].value == "rotation";
        bool differs;
        if (isRotation) {
            // The dot product of two quaternions is 1 or -1 if they are the same rotation.
            differs = std::abs(Dot(first[i], last[i])) < 0.9999f;
        } else {
            const Vector4 difference = last[i] - first[i];
            differs = Dot(difference, difference) > 1e-6f;
        }
        if (differs) return false;
    }
    return true;
}

}  // namespace engine
