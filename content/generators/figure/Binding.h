#pragma once

#include <span>

#include "content/generators/figure/Skeleton.h"

namespace content {

/// What a bone moves when nothing else is nearer: a limb from its joint to `end`, `radius` thick.
struct BoneReach {
    int bone;
    Vector3 from, to;
    float radius;
};

/// The bones under a garment or a piece of skin. The limbs' names are those of one side.
std::vector<BoneReach> ReachOf(const Skeleton& skeleton, const Build& build,
                               std::span<const char* const> bones);

constexpr const char* FootBones[] = {"lower_leg", "foot", "toes"};
constexpr const char* HandBones[] = {"lower_arm", "hand",    "thumb_1",  "thumb_2",  "thumb_3",  "index_1",
                                     "index_2",   "index_3", "middle_1", "middle_2", "middle_3", "ring_1",
                                     "ring_2",    "ring_3",  "little_1", "little_2", "little_3"};

/// Gives every vertex to the nearest bone, then lets the borders between bones run into each other along the
/// surface, `softness` metres wide. Limbs that touch without being joined stay apart.
void Bind(Surface& surface, const std::vector<BoneReach>& reach, float softness);

/// Moves the whole surface with one bone.
void BindTo(Surface& surface, int bone);

/// Face, skull and neck by one rule, so that no gap opens where they meet: the bones of the face share it,
/// and the neck holds what is low.
void BindHead(Surface& surface, const Skeleton& skeleton, const Build& build);
/// Each eyeball moves with its eye.
void BindEyes(Surface& eyes, const Skeleton& skeleton);

/// Leaves out the bones that hardly move these surfaces, and numbers the others anew. Gives the old numbers.
std::vector<int> KeepBones(const std::vector<Surface*>& surfaces);

}  // namespace content
