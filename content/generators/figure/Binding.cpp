#include "content/generators/figure/Binding.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <stdexcept>

#include "content/generators/figure/FaceBones.h"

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

/// How much a place above the collar moves with the neck, not with the head.
float OnNeck(Vector3 inHead) {
    return Step(-0.075f, -0.125f, inHead.y + 0.6f * std::max(inHead.z + 0.01f, 0.0f));
}

/// The heaviest four. What the fifth has is taken from each, so that none drops out all at once from one
/// vertex to the next.
BoneWeights FourOf(std::vector<std::pair<float, uint16_t>> found) {
    std::sort(found.rbegin(), found.rend());
    const float least = found.size() > 4 ? found[4].first : 0;
    BoneWeights bound{{}, {}};
    float sum = 0;
    for (size_t i = 0; i < std::min<size_t>(found.size(), 4); ++i) {
        bound.bones[i] = found[i].second;
        sum += bound.weights[i] = found[i].first - least;
    }
    for (float& weight : bound.weights) weight /= sum;
    return bound;
}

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

void BindHead(Surface& surface, const Skeleton& skeleton, const Build& build) {
    const std::vector<FaceBone> bones = FaceBones(build.head);
    struct Holder {
        const FaceBone& bone;
        float side;     // -1 for the left one of a pair
        size_t parent;  // among these
        uint16_t number;
    };
    std::vector<Holder> holders;
    for (const FaceBone& bone : bones) {
        for (const float side : {-1.0f, 1.0f}) {
            if (!bone.pair && side < 0) continue;
            const char* prefix = !bone.pair ? "" : side < 0 ? "left_" : "right_";
            size_t parent = 0;
            for (size_t i = 0; i < holders.size(); ++i) {
                const Holder& above = holders[i];
                if (std::string_view(above.bone.name) == bone.parent &&
                    (!above.bone.pair || above.side == side))
                    parent = i;
            }
            holders.push_back(
                {bone, side, parent, static_cast<uint16_t>(skeleton.Find(prefix + std::string(bone.name)))});
        }
    }

    const auto neck = static_cast<uint16_t>(skeleton.Find("neck"));
    surface.weights.clear();
    for (const Vector3& vertex : surface.positions) {
        const Vector3 place = (vertex - build.headMiddle) / build.headScale;
        const float low = OnNeck(place);
        // The first holds all; each other one takes its share from the one above it.
        std::vector<std::pair<float, uint16_t>> held{{1 - low, holders[0].number}};
        for (size_t i = 1; i < holders.size(); ++i) {
            const Holder& holder = holders[i];
            float& above = held[holder.parent].first;
            const float taken = above * holder.bone.share({place.x * holder.side, place.y, place.z});
            above -= taken;
            held.emplace_back(taken, holder.number);
        }
        held.emplace_back(low, neck);
        surface.weights.push_back(FourOf(std::move(held)));
    }
}

void BindEyes(Surface& eyes, const Skeleton& skeleton) {
    const auto left = static_cast<uint16_t>(skeleton.Find("left_whole_eye")),
               right = static_cast<uint16_t>(skeleton.Find("right_whole_eye"));
    eyes.weights.clear();
    for (const Vector3& place : eyes.positions) eyes.weights.push_back({{place.x < 0 ? left : right}, {1}});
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
