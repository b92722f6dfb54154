#include "content/generators/figure/Binding.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <stdexcept>

#include "content/generators/figure/FaceBones.h"

namespace content {

namespace {

float DistanceTo(const BoneCapsule& capsule, Vector3 p) {
    const Vector3 axis = capsule.to - capsule.from;
    const float t = engine::Clamp01(Dot(p - capsule.from, axis) / std::max(axis.SquaredLength(), 1e-8f));
    return Distance(p, capsule.from + axis * t) - capsule.radius;
}

/// Returns the end of a bone: the next joint or, for the last bone of a chain, a point a little beyond its
/// own joint.
Vector3 BoneEnd(const Skeleton& skeleton, const BodyMeasures& measures, const std::string& name, float side) {
    const auto on = [&](Vector3 p) { return Vector3{p.x * side, p.y, p.z}; };
    const auto next = [&](const char* bone) {
        return skeleton.JointPosition((side < 0 ? "left_" : "right_") + std::string(bone));
    };
    if (name == "hips") return skeleton.JointPosition("spine");
    if (name == "spine") return skeleton.JointPosition("chest");
    if (name == "chest") return skeleton.JointPosition("neck");
    if (name == "neck") return skeleton.JointPosition("head");
    if (name == "shoulder") return next("upper_arm");
    if (name == "upper_arm") return next("lower_arm");
    if (name == "lower_arm") return next("hand");
    if (name == "hand") return on(FromHand(measures, {0.075f, 0, 0}));
    if (name == "upper_leg") return next("lower_leg");
    if (name == "lower_leg") return next("foot");
    if (name == "foot") return next("toes");
    if (name == "toes") return next("toes") + Vector3{0, 0, 0.06f};
    for (const Finger& finger : Fingers(measures)) {
        for (int joint = 0; joint < 3; ++joint) {
            if (name == std::string(finger.name) + "_" + std::to_string(joint + 1))
                return on(finger.joints[joint + 1]);
        }
    }
    throw std::out_of_range("the position of the end of the bone " + name + " isn't defined");
}

float BoneRadius(const std::string& name) {
    static const std::map<std::string, float> radii{
        {"hips", 0.110f},      {"spine", 0.095f},     {"chest", 0.105f},     {"neck", 0.045f},
        {"shoulder", 0.040f},  {"upper_arm", 0.040f}, {"lower_arm", 0.030f}, {"hand", 0.022f},
        {"upper_leg", 0.070f}, {"lower_leg", 0.050f}, {"foot", 0.035f},      {"toes", 0.030f}};
    const auto found = radii.find(name);
    return found == radii.end() ? 0.009f : found->second;
}

using Weights = std::map<uint16_t, float>;

/// Returns the neck bone's weight at a position in head space, from 0 to 1. The bones of the head share the
/// rest.
float NeckWeight(Vector3 inHead) {
    return SmoothStep(-0.075f, -0.125f, inHead.y + 0.6f * std::max(inHead.z + 0.01f, 0.0f));
}

/// Returns the four bones with the largest weights. Subtracts the fifth-largest weight from each of them, so
/// that a bone's influence fades to 0 before the bone is left out. Otherwise, weights would jump between
/// neighbouring vertices.
BoneWeights FourStrongest(std::vector<std::pair<float, uint16_t>> found) {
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

std::vector<BoneCapsule> BoneCapsules(const Skeleton& skeleton, const BodyMeasures& measures,
                                      std::span<const char* const> bones) {
    std::vector<BoneCapsule> result;
    for (const std::string name : bones) {
        const bool middle = name == "hips" || name == "spine" || name == "chest" || name == "neck";
        for (const float side : {-1.0f, 1.0f}) {
            if (middle && side > 0) continue;
            const int bone = skeleton.Find(middle ? name : (side < 0 ? "left_" : "right_") + name);
            result.push_back({bone, skeleton.bones[bone].position, BoneEnd(skeleton, measures, name, side),
                              BoneRadius(name)});
        }
    }
    return result;
}

void Bind(Surface& surface, const std::vector<BoneCapsule>& capsules, float softness) {
    std::vector<Weights> weights(surface.VertexCount());
    for (size_t i = 0; i < weights.size(); ++i) {
        const auto nearest = std::min_element(
            capsules.begin(), capsules.end(), [&](const BoneCapsule& a, const BoneCapsule& b) {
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
    // In each round, mix the weights of every vertex with those of its neighbours. The weights spread like
    // heat: it takes n * n rounds until they have spread over n edges.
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

void BindHead(Surface& surface, const Skeleton& skeleton, const BodyMeasures& measures) {
    const std::vector<FaceBone> bones = FaceBones(measures.head);
    struct Holder {
        const FaceBone& bone;
        float side;     // -1 for the left bone of a pair, else 1
        size_t parent;  // index in `holders`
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
        const Vector3 position = (vertex - measures.headMiddle) / measures.headScale;
        const float low = NeckWeight(position);
        // The neck gets the weight `low`, and the head's first bone gets the rest. Each further bone then
        // takes its share from the weight of its parent.
        std::vector<std::pair<float, uint16_t>> held{{1 - low, holders[0].number}};
        for (size_t i = 1; i < holders.size(); ++i) {
            const Holder& holder = holders[i];
            float& above = held[holder.parent].first;
            const float taken = above * holder.bone.share({position.x * holder.side, position.y, position.z});
            above -= taken;
            held.emplace_back(taken, holder.number);
        }
        held.emplace_back(low, neck);
        surface.weights.push_back(FourStrongest(std::move(held)));
    }
}

void BindEyes(Surface& eyes, const Skeleton& skeleton) {
    const auto left = static_cast<uint16_t>(skeleton.Find("left_whole_eye")),
               right = static_cast<uint16_t>(skeleton.Find("right_whole_eye"));
    eyes.weights.clear();
    for (const Vector3& position : eyes.positions)
        eyes.weights.push_back({{position.x < 0 ? left : right}, {1}});
}

std::vector<int> RemoveUnusedBones(const std::vector<Surface*>& surfaces) {
    // Smallest weight that is kept. It is the same for all meshes, so that vertices where two meshes meet
    // lose the same bones. Otherwise, a gap would open between the meshes.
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
