#include "content/generators/figure/Binding.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <stdexcept>

#include "content/generators/figure/FaceBones.h"

namespace content {

namespace {

/// Returns the distance from a point to the volume around a bone, negative inside.
float DistanceTo(const BoneCapsule& capsule, Vector3 p) {
    const Vector3 axis = capsule.to - capsule.from;
    const float t = engine::Clamp01(Dot(p - capsule.from, axis) / std::max(axis.SquaredLength(), 1e-8f));
    return Distance(p, capsule.from + axis * t) - capsule.radius;
}

/// Returns the end of a bone: the next joint or, for the last bone of a chain, a point a little beyond its
/// own joint. `name` is without "left_" or "right_"; `side` is -1 for left bones.
Vector3 BoneEnd(const Skeleton& skeleton, const BodyMeasures& measures, const std::string& name, float side) {
    const auto mirrorForLeft = [&](Vector3 p) { return Vector3{p.x * side, p.y, p.z}; };
    const auto pairedJoint = [&](const char* bone) {
        return skeleton.JointPosition((side < 0 ? "left_" : "right_") + std::string(bone));
    };
    if (name == "hips") return skeleton.JointPosition("spine");
    if (name == "spine") return skeleton.JointPosition("chest");
    if (name == "chest") return skeleton.JointPosition("neck");
    if (name == "neck") return skeleton.JointPosition("head");
    if (name == "shoulder") return pairedJoint("upper_arm");
    if (name == "upper_arm") return pairedJoint("lower_arm");
    if (name == "lower_arm") return pairedJoint("hand");
    if (name == "hand") return mirrorForLeft(FromHand(measures, {0.075f, 0, 0}));  // near the knuckles
    if (name == "upper_leg") return pairedJoint("lower_leg");
    if (name == "lower_leg") return pairedJoint("foot");
    if (name == "foot") return pairedJoint("toes");
    if (name == "toes") return pairedJoint("toes") + Vector3{0, 0, 0.06f};
    for (const Finger& finger : Fingers(measures)) {
        for (int joint = 0; joint < 3; ++joint) {
            if (name == std::string(finger.name) + "_" + std::to_string(joint + 1))
                return mirrorForLeft(finger.joints[joint + 1]);
        }
    }
    throw std::out_of_range("the position of the end of the bone " + name + " isn't defined");
}

/// Returns the BoneCapsule::radius of a bone. Those of the fingers, which aren't in the table, are equal.
float BoneRadius(const std::string& name) {
    static const std::map<std::string, float> radii{
        {"hips", 0.110f},      {"spine", 0.095f},     {"chest", 0.105f},     {"neck", 0.045f},
        {"shoulder", 0.040f},  {"upper_arm", 0.040f}, {"lower_arm", 0.030f}, {"hand", 0.022f},
        {"upper_leg", 0.070f}, {"lower_leg", 0.050f}, {"foot", 0.035f},      {"toes", 0.030f}};
    const auto found = radii.find(name);
    return found == radii.end() ? 0.009f : found->second;
}

using Weights = std::map<uint16_t, float>;  // the weight of each bone

/// Returns the neck bone's weight at a position in head space, from 0 to 1. The bones of the head share the
/// rest.
float NeckWeight(Vector3 inHead) {
    return SmoothStep(-0.075f, -0.125f, inHead.y + 0.6f * std::max(inHead.z + 0.01f, 0.0f));
}

/// Returns the four bones with the largest weights. Subtracts the fifth-largest weight from each of them, so
/// that a bone's influence fades to 0 before the bone is left out. Otherwise, weights would jump between
/// neighbouring vertices.
BoneWeights FourStrongest(std::vector<std::pair<float, uint16_t>> found) {
    std::sort(found.rbegin(), found.rend());  // largest first
    const float fifth = found.size() > 4 ? found[4].first : 0;

    BoneWeights bound{{}, {}};  // all weights 0
    float sum = 0;
    for (size_t i = 0; i < std::min<size_t>(found.size(), 4); ++i) {
        bound.bones[i] = found[i].second;
        bound.weights[i] = found[i].first - fifth;
        sum += bound.weights[i];
    }
    for (float& weight : bound.weights) weight /= sum;
    return bound;
}

/// Mixes the weights of every vertex with those of its neighbours, half and half.
void MixWithNeighbours(std::vector<Weights>& weights, const std::vector<std::vector<uint32_t>>& neighbours) {
    const std::vector<Weights> old = weights;
    for (size_t i = 0; i < old.size(); ++i) {
        if (neighbours[i].empty()) continue;
        Weights& mixed = weights[i];
        for (auto& [bone, weight] : mixed) weight *= 0.5f;
        for (const uint32_t neighbour : neighbours[i]) {
            for (const auto& [bone, weight] : old[neighbour]) {
                mixed[bone] += weight * 0.5f / static_cast<float>(neighbours[i].size());
            }
        }
    }
}

/// A bone of the face in the skeleton. For a pair, there is one on each side.
struct HeadBone {
    const FaceBone& faceBone;
    float side;          // -1 for the left bone of a pair, else 1
    size_t parentIndex;  // in the list of HeadBones()
    uint16_t bone;       // index in the skeleton
};

/// Returns the bones that are described by `faceBones`, which must outlive the result. Parents come first.
std::vector<HeadBone> HeadBones(const std::vector<FaceBone>& faceBones, const Skeleton& skeleton) {
    std::vector<HeadBone> result;
    for (const FaceBone& faceBone : faceBones) {
        for (const float side : {-1.0f, 1.0f}) {
            // Add single bones only once, with 1 as their side.
            if (!faceBone.pair && side < 0) continue;

            // A paired bone's parent is a single bone, or the bone of another pair on the same side. The
            // first bone has no parent in this list.
            size_t parentIndex = 0;
            for (size_t i = 0; i < result.size(); ++i) {
                const HeadBone& other = result[i];
                const bool isParent = std::string_view(other.faceBone.name) == faceBone.parent &&
                                      (!other.faceBone.pair || other.side == side);
                if (isParent) parentIndex = i;
            }

            std::string name = faceBone.name;
            if (faceBone.pair) name = (side < 0 ? "left_" : "right_") + name;
            result.push_back({faceBone, side, parentIndex, static_cast<uint16_t>(skeleton.Find(name))});
        }
    }
    return result;
}

}  // namespace

/// Returns the volumes around the named bones, for Bind(). Names of paired bones are without "left_" or
/// "right_", and stand for both bones.
std::vector<BoneCapsule> BoneCapsules(const Skeleton& skeleton, const BodyMeasures& measures,
                                      std::span<const char* const> bones) {
    std::vector<BoneCapsule> result;
    for (const std::string name : bones) {
        const bool isSingle = name == "hips" || name == "spine" || name == "chest" || name == "neck";
        for (const float side : {-1.0f, 1.0f}) {
            // Add single bones only once.
            if (isSingle && side > 0) continue;
            const int bone = skeleton.Find(isSingle ? name : (side < 0 ? "left_" : "right_") + name);
            result.push_back({bone, skeleton.bones[bone].position, BoneEnd(skeleton, measures, name, side),
                              BoneRadius(name)});
        }
    }
    return result;
}

/// Binds each vertex to the nearest bone, then blends the weights along the surface over `softness` metres.
void Bind(Surface& surface, const std::vector<BoneCapsule>& capsules, float softness) {
    // Bind each vertex to the nearest bone.
    std::vector<Weights> weights(surface.VertexCount());
    for (size_t i = 0; i < weights.size(); ++i) {
        const Vector3 position = surface.positions[i];
        const auto nearest = std::min_element(capsules.begin(), capsules.end(),
                                              [&](const BoneCapsule& a, const BoneCapsule& b) {
                                                  return DistanceTo(a, position) < DistanceTo(b, position);
                                              });
        weights[i][nearest->bone] = 1;
    }

    // Find the neighbours of each vertex, and the average length of an edge.
    std::vector<std::vector<uint32_t>> neighbours(surface.VertexCount());
    double totalLength = 0;
    for (size_t corner = 0; corner < surface.triangles.size(); ++corner) {
        const bool isLastOfTriangle = corner % 3 == 2;
        const size_t nextCorner = isLastOfTriangle ? corner - 2 : corner + 1;
        const uint32_t from = surface.triangles[corner], to = surface.triangles[nextCorner];
        neighbours[from].push_back(to);
        totalLength += Distance(surface.positions[from], surface.positions[to]);
    }
    const double edgeLength = totalLength / static_cast<double>(surface.triangles.size());

    // The weights spread like heat: it takes n * n rounds until they have spread over n edges.
    const int rounds = std::clamp(static_cast<int>(std::lround(std::pow(softness / edgeLength, 2.0))), 1, 60);
    for (int round = 0; round < rounds; ++round) MixWithNeighbours(weights, neighbours);

    surface.weights.clear();
    for (const Weights& mixed : weights) surface.weights.push_back(BoneWeights::Strongest(mixed));
}

void BindTo(Surface& surface, int bone) {
    BoneWeights weights;
    weights.bones[0] = static_cast<uint16_t>(bone);
    surface.weights.assign(surface.VertexCount(), weights);
}

/// Binds a mesh of the head to the bones of the face and, at its lower end, to the neck bone.
void BindHead(Surface& surface, const Skeleton& skeleton, const BodyMeasures& measures) {
    const std::vector<FaceBone> faceBones = FaceBones(measures.head);
    const std::vector<HeadBone> headBones = HeadBones(faceBones, skeleton);
    const auto neck = static_cast<uint16_t>(skeleton.Find("neck"));

    surface.weights.clear();
    for (const Vector3& vertex : surface.positions) {
        const Vector3 inHeadSpace = (vertex - measures.headMiddle) / measures.headScale;
        const float neckWeight = NeckWeight(inHeadSpace);
        // The weights are in the order of `headBones`, with the neck at the end. The first bone gets what the
        // neck leaves. Each further bone then takes its share from the weight of its parent.
        std::vector<std::pair<float, uint16_t>> weights{{1 - neckWeight, headBones[0].bone}};
        for (size_t i = 1; i < headBones.size(); ++i) {
            const HeadBone& headBone = headBones[i];
            // The shares are defined for the right side, so mirror positions for bones of the left side.
            const Vector3 onRight{inHeadSpace.x * headBone.side, inHeadSpace.y, inHeadSpace.z};
            float& parentWeight = weights[headBone.parentIndex].first;
            const float taken = parentWeight * headBone.faceBone.share(onRight);
            parentWeight -= taken;
            weights.emplace_back(taken, headBone.bone);
        }
        weights.emplace_back(neckWeight, neck);
        surface.weights.push_back(FourStrongest(std::move(weights)));
    }
}

/// Binds each eyeball to the bone of its eye.
void BindEyes(Surface& eyes, const Skeleton& skeleton) {
    const auto left = static_cast<uint16_t>(skeleton.Find("left_whole_eye"));
    const auto right = static_cast<uint16_t>(skeleton.Find("right_whole_eye"));
    eyes.weights.clear();
    for (const Vector3& position : eyes.positions)
        eyes.weights.push_back({{position.x < 0 ? left : right}, {1}});
}

/// Removes very small weights, then gives the bones that are still in use new indices, from 0. Returns the
/// old index for each new one.
std::vector<int> RemoveUnusedBones(const std::vector<Surface*>& surfaces) {
    // Smallest weight that is kept. It is the same for all meshes, so that vertices where two meshes meet
    // lose the same bones. Otherwise, a gap would open between the meshes.
    constexpr float LeastWeight = 0.02f;
    std::map<uint16_t, uint16_t> newIndices;  // by old index; 0 until all bones in use are known
    for (Surface* surface : surfaces) {
        for (BoneWeights& bound : surface->weights) {
            float sum = 0;
            for (float& weight : bound.weights) {
                if (weight < LeastWeight) weight = 0;
                sum += weight;
            }
            // The remaining weights of a vertex must have the sum 1 again.
            for (size_t i = 0; i < bound.weights.size(); ++i) {
                bound.weights[i] /= sum;
                if (bound.weights[i] > 0) newIndices.emplace(bound.bones[i], 0);
            }
        }
    }

    std::vector<int> oldIndices;
    for (auto& [oldIndex, newIndex] : newIndices) {
        newIndex = static_cast<uint16_t>(oldIndices.size());
        oldIndices.push_back(oldIndex);
    }

    for (Surface* surface : surfaces) {
        for (BoneWeights& bound : surface->weights) {
            for (size_t i = 0; i < bound.weights.size(); ++i)
                bound.bones[i] = bound.weights[i] > 0 ? newIndices.at(bound.bones[i]) : 0;
        }
    }
    return oldIndices;
}

}  // namespace content
