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

void Check(const ClipData::Track& track) {
    const auto finite = [](const std::vector<float>& list) {
        return std::all_of(list.begin(), list.end(), [](float number) { return std::isfinite(number); });
    };
    const size_t moments = track.times.size(), numbers = track.numbers.size();
    if (!finite(track.times) || !finite(track.numbers))
        ThrowError(track, "contains a number that is infinite or NaN");
    if (moments == 0 || !std::is_sorted(track.times.begin(), track.times.end()))
        ThrowError(track, "has no times, or they aren't in ascending order");
    if (numbers == 0 || numbers % moments != 0 || numbers / moments > 4)
        ThrowError(track, "has a number of values that doesn't match its times");
}

/// Converts a track of angles to one of quaternions. Interpolation between two quaternions takes the shorter
/// way, so wide turns get keyframes in between. Without them, a full turn wouldn't move at all.
ClipData::Track FromEuler(const ClipData::Track& track) {
    constexpr float Widest = 60, MostTurns = 10;
    ClipData::Track turns{track.node, "rotation", {}, {}};
    if (track.numbers.size() != track.times.size() * 3) ThrowError(track, "needs three angles for each time");
    const auto angles = [&](size_t i) {
        return Vector3{track.numbers[i * 3], track.numbers[i * 3 + 1], track.numbers[i * 3 + 2]};
    };
    const auto add = [&](float time, Vector3 degrees) {
        const Quaternion rotation = Quaternion::Euler(degrees);
        turns.times.push_back(time);
        turns.numbers.insert(turns.numbers.end(), {rotation.x, rotation.y, rotation.z, rotation.w});
    };
    for (size_t i = 0; i + 1 < track.times.size(); ++i) {
        const Vector3 way = angles(i + 1) - angles(i);
        const float widest = std::max({std::abs(way.x), std::abs(way.y), std::abs(way.z)});
        if (widest > MostTurns * 360) ThrowError(track, "turns more than ten times between two keyframes");
        const int steps = std::max(static_cast<int>(std::ceil(widest / Widest)), 1);
        for (int k = 0; k < steps; ++k) {
            const float part = static_cast<float>(k) / static_cast<float>(steps);
            add(Lerp(track.times[i], track.times[i + 1], part), angles(i) + way * part);
        }
    }
    add(track.times.back(), angles(track.times.size() - 1));
    return turns;
}

}  // namespace

AnimationClip::AnimationClip(ClipData data)
    : name(std::move(data.name)), loops(data.loops), calls(std::move(data.calls)) {
    std::map<std::vector<float>, std::vector<const ClipData::Track*>> byTimes;
    for (ClipData::Track& track : data.tracks) {
        Check(track);
        if (track.value == "euler") track = FromEuler(track);
        byTimes[track.times].push_back(&track);
        length = std::max(length, track.times.back());
    }
    std::stable_sort(calls.begin(), calls.end(),
                     [](const auto& a, const auto& b) { return a.time < b.time; });
    for (const ClipData::Call& call : calls) length = std::max(length, call.time);
    if (data.length > 0) length = data.length;
    for (const auto& [times, tracks] : byTimes) {
        Timeline& line = m_timelines.emplace_back(times, std::vector<Vector4>(), tracks.size());
        line.rows.resize(times.size() * tracks.size());
        for (size_t i = 0; i < tracks.size(); ++i) {
            const ClipData::Track& track = *tracks[i];
            m_targets.push_back({track.node, track.value});
            const size_t count = track.numbers.size() / times.size();
            for (size_t k = 0; k < times.size(); ++k) {
                Vector4& value = line.rows[k * tracks.size() + i];
                std::copy_n(&track.numbers[k * count], count, &value.x);
                // A quaternion and its negative are the same rotation. Store whichever is nearer to the
                // previous keyframe.
                if (k == 0 || track.value != "rotation") continue;
                if (Dot(value, line.rows[(k - 1) * tracks.size() + i]) < 0) value = value * -1;
            }
        }
    }
}

Asset<AnimationClip> AnimationClip::Load(std::string_view json) {
    return Asset<AnimationClip>::Make(FromJson<ClipData>(JsonData::Parse(json)));
}

float AnimationClip::ToClipTime(double time) const {
    const double round = loops && length > 0 ? std::floor(time / length) * length : 0;
    return static_cast<float>(std::min(time - round, static_cast<double>(length)));
}

void AnimationClip::Sample(float time, std::vector<Vector4>& values) const {
    values.resize(m_targets.size());
    Vector4* out = values.data();
    for (const auto& [times, rows, tracks] : m_timelines) {
        const auto next = std::upper_bound(times.begin(), times.end(), time);
        const bool between = next != times.begin() && next != times.end();
        const size_t key = static_cast<size_t>(std::max<ptrdiff_t>(next - times.begin() - 1, 0));
        const Vector4* from = &rows[key * tracks];
        const Vector4* to = between ? from + tracks : from;
        const float part = between ? (time - next[-1]) / (*next - next[-1]) : 0;
        for (size_t i = 0; i < tracks; ++i) *out++ = from[i] * (1 - part) + to[i] * part;
    }
}

bool AnimationClip::EndsAsItBegins() const {
    std::vector<Vector4> first, last;
    Sample(0, first);
    Sample(length, last);
    for (size_t i = 0; i < m_targets.size(); ++i) {
        const bool turns = m_targets[i].value == "rotation";
        const Vector4 way = last[i] - first[i];
        if (turns ? std::abs(Dot(first[i], last[i])) < 0.9999f : Dot(way, way) > 1e-6f) return false;
    }
    return true;
}

}  // namespace engine
