#pragma once

#include <string>
#include <string_view>

#include "content/generators/figure/HeadShape.h"

namespace content {

/// The measures of a standing body, in metres. Its arms are held out to the sides, 50 degrees below the
/// horizontal. All joints are those of the right side (x > 0); the left side is its mirror image. The
/// defaults are those of a woman.
struct BodyMeasures {
    bool male = false;
    HeadShape head;
    float headScale = 1.16f;
    Vector3 headMiddle{0, 1.462f, 0.012f};  // origin of head space

    float hips = 0.830f, spine = 0.930f, chest = 1.050f, neck = 1.285f;  // heights
    Vector3 shoulder{0.146f, 1.240f, -0.012f};
    float upperArm = 0.232f, lowerArm = 0.212f;
    float hand = 0.95f;  // scale of the hand; at 1, it is 17 cm long
    // Joints of the leg; `leg` itself is the hip joint.
    Vector3 leg{0.080f, 0.800f, -0.004f}, knee{0.078f, 0.440f, 0.004f}, ankle{0.076f, 0.078f, -0.016f};
    float foot = 0.145f;  // from the ankle forward to the tip of the shoe

    Vector3 ArmDirection() const { return {0.6428f, -0.7660f, 0}; }
    Vector3 Elbow() const { return shoulder + ArmDirection() * upperArm + Vector3{0, 0, 0.004f}; }
    Vector3 Wrist() const {
        return Elbow() + (ArmDirection() + Vector3{0, 0, 0.06f}).Normalised() * lowerArm;
    }
    Vector3 FromHead(Vector3 position) const { return headMiddle + position * headScale; }
};

BodyMeasures FemaleMeasures();
BodyMeasures MaleMeasures();

struct Bone {
    std::string name;
    int parent;        // index; -1 for the first bone
    Vector3 position;  // position of its joint at rest, in the figure's space; no bone is rotated then
};

/// The bones of a figure, parents first. The two bones of a pair are named "left_..." and "right_..."; the
/// figure's left is x < 0. A paired bone's parent is either a single bone, or the bone of another pair on the
/// same side.
struct Skeleton {
    std::vector<Bone> bones;

    explicit Skeleton(const BodyMeasures& measures);
    /// Returns the index of a bone. Throws an out_of_range for an unknown name.
    int Find(std::string_view name) const;
    Vector3 JointPosition(std::string_view name) const { return bones[Find(name)].position; }

private:
    int Add(std::string name, int parent, Vector3 position);
    void AddPair(std::string_view name, std::string_view parent, Vector3 position);
};

/// A finger of the right hand (x > 0), in the figure's space. `joints`: its three joints, beginning at the
/// palm, and then its tip.
struct Finger {
    const char* name;
    Vector3 joints[4];
    float radius;
};
/// Returns the five fingers, the thumb first.
std::vector<Finger> Fingers(const BodyMeasures& measures);
/// Converts a position from the space of the right hand to the figure's space. In the hand's space, x points
/// to the fingertips, y to the back of the hand and z to the thumb.
Vector3 FromHand(const BodyMeasures& measures, Vector3 position);

}  // namespace content
