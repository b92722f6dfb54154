#pragma once

#include <string>
#include <string_view>

#include "content/generators/figure/HeadShape.h"

namespace content {

/// The measures of a body in metres, standing, arms held aside at 50 degrees. Places are those of joints on
/// the side x > 0; everything else follows from them.
struct Build {
    bool male = false;
    HeadShape head;
    float headScale = 1.16f;
    Vector3 headMiddle{0, 1.462f, 0.012f};  // where the head's own origin lies

    float hips = 0.830f, spine = 0.930f, chest = 1.050f, neck = 1.285f;  // heights
    Vector3 shoulder{0.146f, 1.240f, -0.012f};
    float upperArm = 0.232f, lowerArm = 0.212f;
    float hand = 0.95f;  // its size; 1 is 17 cm long
    Vector3 leg{0.080f, 0.800f, -0.004f}, knee{0.078f, 0.440f, 0.004f}, ankle{0.076f, 0.078f, -0.016f};
    float foot = 0.145f;  // from the ankle forward to the tip of the shoe

    Vector3 ArmDirection() const { return {0.6428f, -0.7660f, 0}; }
    Vector3 Elbow() const { return shoulder + ArmDirection() * upperArm + Vector3{0, 0, 0.004f}; }
    Vector3 Wrist() const {
        return Elbow() + (ArmDirection() + Vector3{0, 0, 0.06f}).Normalised() * lowerArm;
    }
    Vector3 InHead(Vector3 place) const { return headMiddle + place * headScale; }
};

Build FemaleBuild();
Build MaleBuild();

struct Bone {
    std::string name;
    int parent;     // -1 for the first
    Vector3 place;  // of its joint, in the figure's space; at rest no bone is turned
};

/// The bones of a figure, parents first. Those of the two sides are named "left_x" and "right_x" and hang on
/// the same parent or on parents that are such a pair; the figure's left is x < 0.
struct Skeleton {
    std::vector<Bone> bones;

    explicit Skeleton(const Build& build);
    /// Throws an out_of_range for an unknown name.
    int Find(std::string_view name) const;
    Vector3 Place(std::string_view name) const { return bones[Find(name)].place; }

private:
    int Add(std::string name, int parent, Vector3 place);
    void AddSides(std::string_view name, std::string_view parent, Vector3 place);
};

/// The five fingers as strings of joints, the thumb first, with the tip last; in the figure's space, side x >
/// 0.
struct Finger {
    const char* name;
    Vector3 joints[4];
    float radius;
};
std::vector<Finger> Fingers(const Build& build);
/// From the hand's own axes (towards the fingertips, the back of the hand, the thumb) into the figure's
/// space.
Vector3 InHand(const Build& build, Vector3 place);

}  // namespace content
