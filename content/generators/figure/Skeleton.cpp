#include "content/generators/figure/Skeleton.h"

#include <stdexcept>

#include "content/generators/figure/FaceBones.h"

namespace content {

BodyMeasures FemaleMeasures() {
    BodyMeasures measures;
    measures.head = FemaleHead();
    return measures;
}

/// Returns the measures of a man's body. Those that aren't set here are the same as a woman's.
BodyMeasures MaleMeasures() {
    BodyMeasures measures;
    measures.male = true;
    measures.head = MaleHead();
    measures.headScale = 1.16f;
    measures.headMiddle = {0, 1.583f, 0.016f};
    measures.hips = 0.900f;
    measures.spine = 1.005f;
    measures.chest = 1.135f;
    measures.neck = 1.390f;
    measures.shoulder = {0.176f, 1.336f, -0.014f};
    measures.upperArm = 0.252f;
    measures.lowerArm = 0.232f;
    measures.hand = 1.08f;                     // scale
    measures.leg = {0.086f, 0.868f, -0.004f};  // hip joint
    measures.knee = {0.090f, 0.474f, 0.004f};
    measures.ankle = {0.092f, 0.084f, -0.018f};
    measures.foot = 0.165f;
    return measures;
}

/// Converts a position from the space of the right hand to the figure's space.
Vector3 FromHand(const BodyMeasures& measures, Vector3 position) {
    // The axes of the hand's space. The hand points a little further forward than the upper arm.
    const Vector3 along = (measures.ArmDirection() + Vector3{0, 0, 0.08f}).Normalised();
    const Vector3 thumb = ProjectOnPlane({-0.12f, 0, 1}, along).Normalised();
    const Vector3 back = Cross(thumb, along);
    return measures.Wrist() + (along * position.x + back * position.y + thumb * position.z) * measures.hand;
}

/// Returns the five fingers of the right hand in the figure's space, the thumb first.
std::vector<Finger> Fingers(const BodyMeasures& measures) {
    // These positions are in the hand's space. The fingers are slightly bent, as they hang at rest.
    const std::vector<Finger> inHand{{"thumb",
                                      {{0.018f, -0.006f, 0.024f},
                                       {0.046f, -0.014f, 0.046f},
                                       {0.071f, -0.020f, 0.057f},
                                       {0.092f, -0.026f, 0.063f}},
                                      0.0100f},
                                     {"index",
                                      {{0.086f, 0.000f, 0.027f},
                                       {0.117f, -0.005f, 0.030f},
                                       {0.138f, -0.012f, 0.031f},
                                       {0.155f, -0.021f, 0.031f}},
                                      0.0086f},
                                     {"middle",
                                      {{0.089f, 0.002f, 0.009f},
                                       {0.124f, -0.004f, 0.010f},
                                       {0.147f, -0.013f, 0.010f},
                                       {0.165f, -0.024f, 0.010f}},
                                      0.0088f},
                                     {"ring",
                                      {{0.085f, 0.000f, -0.009f},
                                       {0.117f, -0.008f, -0.010f},
                                       {0.138f, -0.018f, -0.010f},
                                       {0.154f, -0.030f, -0.010f}},
                                      0.0084f},
                                     {"little",
                                      {{0.077f, -0.003f, -0.026f},
                                       {0.102f, -0.011f, -0.029f},
                                       {0.119f, -0.020f, -0.030f},
                                       {0.132f, -0.030f, -0.030f}},
                                      0.0074f}};

    std::vector<Finger> fingers = inHand;
    for (Finger& finger : fingers) {
        for (Vector3& joint : finger.joints) joint = FromHand(measures, joint);
        finger.radius *= measures.hand;
    }
    return fingers;
}

Skeleton::Skeleton(const BodyMeasures& measures) {
    const int hips = Add("hips", /*parent=*/-1, {0, measures.hips, -0.004f});
    const int spine = Add("spine", hips, {0, measures.spine, -0.012f});
    const int chest = Add("chest", spine, {0, measures.chest, -0.016f});
    const int neck = Add("neck", chest, {0, measures.neck, -0.018f});
    Add("head", neck, measures.FromHead({0, -0.070f, -0.014f}));

    AddPair("shoulder", "chest", {0.028f, measures.shoulder.y + 0.012f, 0.006f});
    AddPair("upper_arm", "shoulder", measures.shoulder);
    AddPair("lower_arm", "upper_arm", measures.Elbow());
    AddPair("hand", "lower_arm", measures.Wrist());
    for (const Finger& finger : Fingers(measures)) {
        std::string parent = "hand";
        constexpr int BonesPerFinger = 3;  // the last of the finger's four joints is its tip
        for (int joint = 0; joint < BonesPerFinger; ++joint) {
            const std::string name = std::string(finger.name) + "_" + std::to_string(joint + 1);
            AddPair(name, parent, finger.joints[joint]);
            parent = name;
        }
    }
    AddPair("upper_leg", "hips", measures.leg);
    AddPair("lower_leg", "upper_leg", measures.knee);
    AddPair("foot", "lower_leg", measures.ankle);
    AddPair("toes", "foot", {measures.ankle.x + 0.004f, 0.020f, measures.ankle.z + measures.foot * 0.62f});

    // These bones move cloth that hangs around both legs.
    Add("skirt_front", hips, {0, measures.leg.y, measures.leg.z});
    Add("skirt_back", hips, {0, measures.leg.y, measures.leg.z});

    for (const FaceBone& bone : FaceBones(measures.head)) {
        const Vector3 joint = measures.FromHead(bone.joint);
        if (bone.pair)
            AddPair(bone.name, bone.parent, joint);
        else
            Add(bone.name, Find(bone.parent), joint);
    }
}

int Skeleton::Add(std::string name, int parent, Vector3 position) {
    bones.push_back({std::move(name), parent, position});
    return static_cast<int>(bones.size() - 1);
}

/// Adds a left and a right bone. `name` is without "left_" or "right_", `position` is that of the right one.
void Skeleton::AddPair(std::string_view name, std::string_view parent, Vector3 position) {
    for (const float side : {-1.0f, 1.0f}) {
        const std::string prefix = side < 0 ? "left_" : "right_";
        // The parent is either a single bone, or the bone of another pair on the same side.
        const std::string pairedParent = prefix + std::string(parent);
        int parentIndex = -1;
        for (size_t i = 0; i < bones.size(); ++i) {
            if (bones[i].name == parent || bones[i].name == pairedParent) parentIndex = static_cast<int>(i);
        }
        Add(prefix + std::string(name), parentIndex, {position.x * side, position.y, position.z});
    }
}

/// Returns the index of a bone. Throws an out_of_range for an unknown name.
int Skeleton::Find(std::string_view name) const {
    for (size_t i = 0; i < bones.size(); ++i) {
        if (bones[i].name == name) return static_cast<int>(i);
    }
    throw std::out_of_range("no bone is called " + std::string(name));
}

}  // namespace content
