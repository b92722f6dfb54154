#include "content/generators/figure/Binding.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <stdexcept>

namespace content {

namespace {

float DistanceTo(const BoneReach& reach, Vector3 p) {
    const Vector3 axis = reach.to - reach.from;
    const float t = engine::Clamp01(Dot(p - reach.from, axis) / std::max(axis.SquaredLength(), 1e-8f));
    return Distance(p, reach.from + axis * t) - reach.radius;
}

/// Where a bone ends when no joint of the same chain follows it.
Vector3 EndOf(const Skeleton& skeleton, const Build& build, const std::string& name, float side) {
    const auto on = [&](Vector3 p) { return Vector3{p.x * side, p.y, p.z}; };
    const auto next = [&](const char* bone) {
        return skeleton.Place((side < 0 ? "left_" : "right_") + std::string(bone));
    };
    if (name == "hips") return skeleton.Place("spine");
    if (name == "spine") return skeleton.Place("chest");
    if (name == "chest") return skeleton.Place("neck");
    if (name == "neck") return skeleton.Place("head");
    if (name == "shoulder") return next("upper_arm");
    if (name == "upper_arm") return next("lower_arm");
    if (name == "lower_arm") return next("hand");
    if (name == "hand") return on(InHand(build, {0.075f, 0, 0}));
    if (name == "upper_leg") return next("lower_leg");
    if (name == "lower_leg") return next("foot");
    if (name == "foot") return next("toes");
    if (name == "toes") return next("toes") + Vector3{0, 0, 0.06f};
    for (const Finger& finger : Fingers(build)) {
        for (int joint = 0; joint < 3; ++joint) {
            if (name == std::string(finger.name) + "_" + std::to_string(joint + 1))
                return on(finger.joints[joint + 1]);
        }
    }
    throw std::out_of_range("nobody knows where " + name + " ends");
}

float RadiusOf(const std::string& name) {
    static const std::map<std::string, float> radii{
        {"hips", 0.110f},      {"spine", 0.095f},     {"chest", 0.105f},     {"neck", 0.045f},
        {"shoulder", 0.040f},  {"upper_arm", 0.040f}, {"lower_arm", 0.030f}, {"hand", 0.022f},
        {"upper_leg", 0.070f}, {"lower_leg", 0.050f}, {"foot", 0.035f},      {"toes", 0.030f}};
    const auto found = radii.find(name);
    return found == radii.end() ? 0.009f : found->second;
}

using Weights = std::map<uint16_t, float>;

}  // namespace

std::vector<BoneReach> ReachOf(const Skeleton& skeleton, const Build& build,
                               std::span<const char* const> bones) {
    std::vector<BoneReach> result;
    for (const std::string name : bones) {
        const bool middle = name == "hips" || name == "spine" || name == "chest" || name == "neck";
        for (const float side : {-1.0f, 1.0f}) {
            if (middle && side > 0) continue;
            const int bone = skeleton.Find(middle ? name : (side < 0 ? "left_" : "right_") + name);
            result.push_back(
                {bone, skeleton.bones[bone].place, EndOf(skeleton, build, name, side), RadiusOf(name)});
        }
    }
    return result;
}

void Bind(Surface& surface, const std::vector<BoneReach>& reach, float softness) {
    std::vector<Weights> weights(surface.VertexCount());
    for (size_t i = 0; i < weights.size(); ++i) {
        const auto nearest =
            std::min_element(reach.begin(), reach.end(), [&](const BoneReach& a, const BoneReach& b) {
                return DistanceTo(a, surface.positions[i]) < DistanceTo(b, surface.positions[i]);
            });
        weights[i][nearest->bone] = 1;
    }
    std::vector<std::vector<uint32_t>> neighbours(surface.VertexCount());
    double length = 0;
    for (size_t corner = 0; corner < surface.triangles.size(); ++corner) {
        const uint32_t a = surface.triangles[corner],
                       b = surface.triangles[corner % 3 == 2 ? corner - 2 : corner + 1];
        neighbours[a].push_back(b);
        length += Distance(surface.positions[a], surface.positions[b]);
    }
    // Heat spreads with the square root of the time; each round brings it about one edge further.
    const double edge = length / static_cast<double>(surface.triangles.size());
    const int rounds = std::clamp(static_cast<int>(std::lround(std::pow(softness / edge, 2.0))), 1, 60);
    for (int round = 0; round < rounds; ++round) {
        const std::vector<Weights> old = weights;
        for (size_t i = 0; i < old.size(); ++i) {
            if (neighbours[i].empty()) continue;
            Weights& mine = weights[i];
            for (auto& [bone, weight] : mine) weight *= 0.5f;
            for (const uint32_t other : neighbours[i]) {
                for (const auto& [bone, weight] : old[other]) {
                    mine[bone] += weight * 0.5f / static_cast<float>(neighbours[i].size());
                }
            }
        }
    }
    surface.weights.clear();
    for (const Weights& mine : weights) surface.weights.push_back(BoneWeights::Strongest(mine));
}

void BindTo(Surface& surface, int bone) {
    BoneWeights weights;
    weights.bones[0] = static_cast<uint16_t>(bone);
    surface.weights.assign(surface.VertexCount(), weights);
}

std::vector<int> KeepBones(const std::vector<Surface*>& surfaces) {
    // The same at each vertex of two surfaces that meet, or a gap would open between them.
    constexpr float Least = 0.02f;
    std::map<uint16_t, uint16_t> numbers;
    for (Surface* surface : surfaces) {
        for (BoneWeights& bound : surface->weights) {
            float sum = 0;
            for (float& weight : bound.weights) {
                if (weight < Least) weight = 0;
                sum += weight;
            }
            for (size_t i = 0; i < bound.weights.size(); ++i) {
                bound.weights[i] /= sum;
                if (bound.weights[i] > 0) numbers.emplace(bound.bones[i], 0);
            }
        }
    }
    std::vector<int> kept;
    for (auto& [bone, number] : numbers) {
        number = static_cast<uint16_t>(kept.size());
        kept.push_back(bone);
    }
    for (Surface* surface : surfaces) {
        for (BoneWeights& bound : surface->weights) {
            for (size_t i = 0; i < bound.weights.size(); ++i)
                bound.bones[i] = bound.weights[i] > 0 ? numbers.at(bound.bones[i]) : 0;
        }
    }
    return kept;
}

}  // namespace content
