#pragma once

#include <span>

#include "content/generators/figure/Skeleton.h"

namespace content {

/// The volume around a bone: everything within `radius` metres of the line from `from` to `to`. Each vertex
/// is bound to the bone whose volume is nearest.
struct BoneCapsule {
    int bone;
    Vector3 from, to;
    float radius;
};

/// Returns the volumes around the named bones, from which Bind() calculates the bone weights of vertices.
/// Pass the names of paired bones without "left_" or "right_": "hand" returns the volumes of both hands.
std::vector<BoneCapsule> BoneCapsules(const Skeleton& skeleton, const BodyMeasures& measures,
                                      std::span<const char* const> bones);

constexpr const char* FootBones[] = {"lower_leg", "foot", "toes"};
constexpr const char* HandBones[] = {"lower_arm", "hand",    "thumb_1",  "thumb_2",  "thumb_3",  "index_1",
                                     "index_2",   "index_3", "middle_1", "middle_2", "middle_3", "ring_1",
                                     "ring_2",    "ring_3",  "little_1", "little_2", "little_3"};

/// Sets the bone weights: binds each vertex to the nearest bone, then blends the weights along the surface
/// over `softness` metres. Limbs that touch each other, but are not connected by triangles, stay independent.
void Bind(Surface& surface, const std::vector<BoneCapsule>& capsules, float softness);

/// Binds the whole surface to one bone.
void BindTo(Surface& surface, int bone);

/// Binds a mesh of the head to the bones of the face and, at its lower end, to the neck bone. The weights
/// depend only on the position, so no gap opens between meshes that meet, such as face and skull.
void BindHead(Surface& surface, const Skeleton& skeleton, const BodyMeasures& measures);
/// Binds each eyeball to the bone of its eye.
void BindEyes(Surface& eyes, const Skeleton& skeleton);

/// Removes weights below 2 %, then gives the bones that are still in use new indices, from 0. Returns the old
/// index for each new one.
std::vector<int> RemoveUnusedBones(const std::vector<Surface*>& surfaces);

}  // namespace content
