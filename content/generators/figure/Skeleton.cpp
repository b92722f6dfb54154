#include "content/generators/figure/Skeleton.h"

#include <stdexcept>

#include "content/generators/figure/FaceBones.h"

namespace content {

Build FemaleBuild() {
    Build build;
    build.head = FemaleHead();
    return build;
}

Build MaleBuild() {
    Build build;
    build.male = true;
    build.head = MaleHead();
    build.headScale = 1.16f;
    build.headMiddle = {0, 1.583f, 0.016f};
    build.hips = 0.900f;
    build.spine = 1.005f;
    build.chest = 1.135f;
    build.neck = 1.390f;
    build.shoulder = {0.176f, 1.336f, -0.014f};
    build.upperArm = 0.252f;
    build.lowerArm = 0.232f;
    build.hand = 1.08f;
    build.leg = {0.086f, 0.868f, -0.004f};
    build.knee = {0.090f, 0.474f, 0.004f};
    build.ankle = {0.092f, 0.084f, -0.018f};
    build.foot = 0.165f;
    return build;
}

Vector3 InHand(const Build& build, Vector3 place) {
    const Vector3 along = (build.ArmDirection() + Vector3{0, 0, 0.08f}).Normalised();
    const Vector3 thumb = ProjectOnPlane({-0.12f, 0, 1}, along).Normalised();
    const Vector3 back = Cross(thumb, along);
    return build.Wrist() + (along * place.x + back * place.y + thumb * place.z) * build.hand;
}

std::vector<Finger> Fingers(const Build& build) {
    // Slightly bent, as they hang at rest.
    const std::vector<Finger> own{{"thumb",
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
    std::vector<Finger> fingers = own;
    for (Finger& finger : fingers) {
        for (Vector3& joint : finger.joints) joint = InHand(build, joint);
        finger.radius *= build.hand;
    }
    return fingers;
}

Skeleton::Skeleton(const Build& build) {
    const int hips = Add("hips", -1, {0, build.hips, -0.004f});
    const int spine = Add("spine", hips, {0, build.spine, -0.012f});
    const int chest = Add("chest", spine, {0, build.chest, -0.016f});
    const int neck = Add("neck", chest, {0, build.neck, -0.018f});
    Add("head", neck, build.InHead({0, -0.070f, -0.014f}));

    AddSides("shoulder", "chest", {0.028f, build.shoulder.y + 0.012f, 0.006f});
    AddSides("upper_arm", "shoulder", build.shoulder);
    AddSides("lower_arm", "upper_arm", build.Elbow());
    AddSides("hand", "lower_arm", build.Wrist());
    for (const Finger& finger : Fingers(build)) {
        std::string parent = "hand";
        for (int joint = 0; joint < 3; ++joint) {
            const std::string name = std::string(finger.name) + "_" + std::to_string(joint + 1);
            AddSides(name, parent, finger.joints[joint]);
            parent = name;
        }
    }
    AddSides("upper_leg", "hips", build.leg);
    AddSides("lower_leg", "upper_leg", build.knee);
    AddSides("foot", "lower_leg", build.ankle);
    AddSides("toes", "foot", {build.ankle.x + 0.004f, 0.020f, build.ankle.z + build.foot * 0.62f});

    // Cloth around both legs.
    Add("skirt_front", hips, {0, build.leg.y, build.leg.z});
    Add("skirt_back", hips, {0, build.leg.y, build.leg.z});

    for (const FaceBone& bone : FaceBones(build.head)) {
        const Vector3 joint = build.InHead(bone.joint);
        if (bone.pair)
            AddSides(bone.name, bone.parent, joint);
        else
            Add(bone.name, Find(bone.parent), joint);
    }
}

int Skeleton::Add(std::string name, int parent, Vector3 place) {
    bones.push_back({std::move(name), parent, place});
    return static_cast<int>(bones.size() - 1);
}

void Skeleton::AddSides(std::string_view name, std::string_view parent, Vector3 place) {
    for (const float side : {-1.0f, 1.0f}) {
        const std::string prefix = side < 0 ? "left_" : "right_";
        int holder = -1;
        for (size_t i = 0; i < bones.size(); ++i) {
            if (bones[i].name == parent || bones[i].name == prefix + std::string(parent))
                holder = static_cast<int>(i);
        }
        Add(prefix + std::string(name), holder, {place.x * side, place.y, place.z});
    }
}

int Skeleton::Find(std::string_view name) const {
    for (size_t i = 0; i < bones.size(); ++i) {
        if (bones[i].name == name) return static_cast<int>(i);
    }
    throw std::out_of_range("no bone is called " + std::string(name));
}

}  // namespace content
