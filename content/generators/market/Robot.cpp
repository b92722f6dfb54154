#include "content/generators/market/Robot.h"

#include <algorithm>
#include <cmath>

#include "content/generators/gltf/GltfFile.h"
#include "content/generators/plaza/Prop.h"
#include "content/generators/shape/AmbientOcclusion.h"
#include "content/generators/shape/Polygonise.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

const Colour Shell{0.95f, 0.93f, 0.89f, 1}, Accent{0.92f, 0.62f, 0.25f, 1}, Rubber{0.16f, 0.18f, 0.22f, 1},
    Glowing{0.50f, 0.95f, 0.92f, 1};
const Vector3 Across{1, 0, 0}, Ahead{0, 0, 1};

/// A part of the robot that moves around a joint.
struct Piece {
    Prop prop;
    Vector3 joint;
};

// ---- Shape

constexpr Vector3 HeadMiddle{0, 0.126f, 0}, HeadHalf{0.172f, 0.125f, 0.125f};
constexpr float FaceHalf = 0.128f, FaceHigh = FaceHalf * 184 / 256;

/// Returns the distance of a point from the surface of the head, below 0 inside. The head is a box with very
/// round edges.
float HeadField(Vector3 p) {
    constexpr float Round = 0.098f;
    const Vector3 q{std::fabs(p.x - HeadMiddle.x) - HeadHalf.x + Round,
                    std::fabs(p.y - HeadMiddle.y) - HeadHalf.y + Round,
                    std::fabs(p.z - HeadMiddle.z) - HeadHalf.z + Round};
    const Vector3 out{std::max(q.x, 0.0f), std::max(q.y, 0.0f), std::max(q.z, 0.0f)};
    return out.Length() + std::min(std::max({q.x, q.y, q.z}), 0.0f) - Round;
}

/// Returns a point on the front of the head. `across` and `up` are the position on the face, from -1 to 1.
/// `lift` is the distance from the head's surface.
Vector3 PointOnFace(float across, float up, float lift) {
    // The face has rounded corners. Its outline is x⁴ + y⁴ = 1.
    const float far = std::max(std::fabs(across), std::fabs(up));
    const float x = across / std::max(far, 1e-6f), y = up / std::max(far, 1e-6f);
    const float in = far > 0 ? 1 / std::sqrt(std::sqrt(x * x * x * x + y * y * y * y)) : 1;
    Vector3 position{FaceHalf * across * in, HeadMiddle.y + FaceHigh * up * in, 0};
    float near = 0, beyond = 0.3f;
    for (int i = 0; i < 24; ++i) {
        position.z = (near + beyond) / 2;
        (HeadField(position) < 0 ? near : beyond) = position.z;
    }
    position.z += lift;
    return position;
}

Prop Face() {
    constexpr int Columns = 28, Rows = 20;
    Surface screen;
    for (int j = 0; j <= Rows; ++j) {
        for (int i = 0; i <= Columns; ++i)
            screen.Add(PointOnFace(2.0f * i / Columns - 1, 2.0f * j / Rows - 1, 0.0015f));
    }
    for (uint32_t j = 0; j < Rows; ++j) {
        for (uint32_t i = 0; i < Columns; ++i) {
            const uint32_t a = j * (Columns + 1) + i;
            screen.AddQuad(a, a + 1, a + Columns + 2, a + Columns + 1);
        }
    }
    if (screen.SmoothNormals().front().z < 0) screen.Flip();
    screen.ComputeNormals().Paint(Colour::White());
    // Mirror the texture, because x runs to the left when the face is seen from the front.
    for (const Vector3& p : screen.positions)
        screen.coordinates.push_back(
            {0.5f - p.x / (2 * FaceHalf), 0.5f + (p.y - HeadMiddle.y) / (2 * FaceHigh)});
    Prop face{"Face", {}};
    face.parts["Light"] = std::move(screen);
    return face;
}

/// Returns a lathed shape whose axis points sideways: towards x > 0 if `side` is 1, towards x < 0 if it is
/// -1.
Surface LatheSideways(const std::vector<Vector2>& outline, Vector3 foot, float side) {
    return Lathe(outline, 28)
        .Transform(Matrix::Compose(foot, Quaternion::AngleAxis(-90 * side, Ahead), Vector3::One()));
}

Prop Head() {
    Prop head{"Head", {}};
    const Vector3 reach = HeadHalf + Vector3::One() * 0.02f;
    head.Add("Smooth", Polygonise(HeadField, {HeadMiddle - reach, HeadMiddle + reach}, 0.016f), Shell);
    std::vector<CrossSection> rim;
    constexpr int Corners = 64;
    for (int i = 0; i <= Corners; ++i) {
        const float turn = 6.2831853f * static_cast<float>(i % Corners) / Corners, x = std::sin(turn),
                    y = std::cos(turn), thick = 0.0065f;
        rim.push_back({PointOnFace(x, y, 0), Vector3{x, y, 0} * thick, Ahead * thick});
    }
    head.Add("Smooth", Sweep(rim, 8), Rubber);
    for (const float side : {-1.0f, 1.0f}) {
        const Vector3 ear{side * (HeadHalf.x - 0.006f), HeadMiddle.y, 0};
        head.Add("Smooth",
                 LatheSideways({{0.052f, 0}, {0.052f, 0.014f}, {0.044f, 0.022f}, {0, 0.022f}}, ear, side),
                 Accent);
        head.AddUnlit(LatheSideways({{0.026f, 0.020f}, {0.026f, 0.024f}, {0, 0.027f}}, ear, side), Glowing);
    }
    return head;
}

Prop Antenna() {
    const float foot = HeadMiddle.y + HeadHalf.y - 0.004f;
    Prop antenna{"Antenna", {}};
    antenna.Add("Smooth",
                Lathe({{0.024f, 0}, {0.020f, 0.010f}, {0.006f, 0.014f}, {0.005f, 0.072f}, {0, 0.072f}}, 16)
                    .Move({0, foot, 0}),
                Rubber);
    antenna.AddUnlit(Polygonise(Ball({0, foot + 0.084f, 0}, 0.018f),
                                {{-0.03f, foot + 0.05f, -0.03f}, {0.03f, foot + 0.12f, 0.03f}}, 0.006f),
                     Glowing);
    return antenna;
}

Prop Body() {
    Prop body{"Torso", {}};
    const Field egg = Ellipsoid({0, -0.115f, 0}, {0.108f, 0.125f, 0.095f});
    const Box around{{-0.13f, -0.26f, -0.12f}, {0.13f, 0.03f, 0.12f}};
    body.Add("Smooth", Polygonise(egg, around, 0.014f), Shell);
    // A belt, the neck, and the light at the bottom, on which the robot floats.
    body.Add("Smooth",
             Lathe({{0.094f, -0.173f}, {0.100f, -0.171f}, {0.109f, -0.146f}, {0.102f, -0.143f}}, 40)
                 .Transform(Matrix::Compose({}, {}, {1, 1, 0.095f / 0.108f})),
             Accent);
    body.Add("Smooth", Lathe({{0.055f, 0}, {0.045f, 0.03f}, {0, 0.03f}}, 24).Move({0, -0.008f, 0}), Rubber);
    body.Add("Smooth",
             Lathe({{0, 0}, {0.040f, 0.004f}, {0.052f, 0.020f}, {0, 0.022f}}, 24).Move({0, -0.242f, 0}),
             Rubber);
    body.AddUnlit(Lathe({{0, 0}, {0.026f, 0.005f}, {0.030f, 0.012f}, {0, 0.014f}}, 24).Move({0, -0.250f, 0}),
                  Glowing);
    return body;
}

constexpr Vector3 Shoulder{0.112f, -0.065f, 0};

Prop Arm(const char* name, float side) {
    const auto at = [side](float x, float y) { return Vector3{side * x, y, 0}; };
    const Box around{{std::min(side * 0.08f, side * 0.22f), -0.25f, -0.05f},
                     {std::max(side * 0.08f, side * 0.22f), -0.02f, 0.05f}};
    Prop arm{name, {}};
    arm.Add("Smooth",
            Polygonise(Tube({{at(0.120f, -0.065f), 0.021f}, {at(0.142f, -0.115f), 0.019f}}, 0.01f), around,
                       0.007f),
            Rubber);
    // The hand, which looks like a mitten.
    arm.Add(
        "Smooth",
        Polygonise(SmoothUnion(0.012f, {Capsule(at(0.146f, -0.130f), at(0.152f, -0.170f), 0.024f, 0.029f),
                                        Capsule(at(0.136f, -0.145f), at(0.122f, -0.160f), 0.012f, 0.011f)}),
                   around, 0.007f),
        Shell);
    return arm;
}

// ---- Animations

/// A pose of the robot: how far it has moved as a whole, and the rotation of each part.
struct Pose {
    Vector3 position;
    Quaternion body, head, antenna, left, right;
};

/// Returns a rotation that raises an arm sideways. `side` is 1 for the right arm and -1 for the left one.
Quaternion Roll(float degrees, float side) { return Quaternion::AngleAxis(degrees * side, Ahead); }

/// Angle in degrees at which the arms hang down.
constexpr float Hanging = 8;

float Sine(float rounds) { return std::sin(6.2831853f * rounds); }

// The next three functions return the pose at a moment of a clip. `t` runs from 0 to 1. Each clip begins and
// ends with the same pose.

Pose IdlePose(float t) {
    return {{0, 0.022f * Sine(t), 0},
            {},
            Quaternion::Euler({1.5f * Sine(t), 0, 3 * Sine(t)}),
            Roll(5 * Sine(2 * t), 1),
            Roll(Hanging + 5 * Sine(t), -1),
            Roll(Hanging + 5 * Sine(t), 1)};
}

Pose GreetingPose(float t) {
    const float on = SmoothStep(0, 0.16f, t) * (1 - SmoothStep(0.80f, 1, t));
    return {{0, 0.035f * on + 0.015f * on * Sine(2 * t), 0},
            Roll(-7 * on, 1),
            Roll(on * (9 + 4 * Sine(2 * t)), 1),
            Roll(12 * on * Sine(4 * t), 1),
            Roll(Hanging + 26 * on, -1),
            Roll(Hanging + on * (132 + 24 * Sine(4 * t)), 1)};
}

Pose PointingPose(float t) {
    const float on = SmoothStep(0, 0.2f, t) * (1 - SmoothStep(0.84f, 1, t));
    return {{0, 0.02f * on, on * (0.03f + 0.02f * Sine(3 * t))},
            Quaternion::AngleAxis(7 * on, Across),
            Quaternion::AngleAxis(-5 * on, Across),
            Quaternion::AngleAxis(-10 * on * Sine(3 * t), Across),
            Roll(Hanging + 14 * on, -1),
            Quaternion::AngleAxis(-98 * on, Across) * Roll(Hanging * (1 - on), 1)};
}

void AddClip(GltfFile& file, const std::vector<int>& nodes, const char* name, float seconds,
             Pose (*pose)(float)) {
    constexpr float PosesInSecond = 20;
    const int last = static_cast<int>(seconds * PosesInSecond);
    std::vector<float> times;
    std::vector<NodeMovement> movements;
    for (const int node : nodes) movements.push_back({node, {}, {}});
    for (int i = 0; i <= last; ++i) {
        const float part = static_cast<float>(i) / static_cast<float>(last);
        times.push_back(seconds * part);
        // Use exactly the first pose at the end, so that the clip can loop.
        const Pose now = pose(i == last ? 0 : part);
        movements[0].positions.push_back(now.position);
        const Quaternion turns[] = {now.body, now.head, now.antenna, now.left, now.right};
        for (size_t piece = 0; piece < movements.size(); ++piece)
            movements[piece].turns.push_back(turns[piece]);
    }
    file.AddClip(name, times, movements);
}

int AddPiece(GltfFile& file, const Piece& piece, int parent, Vector3 parentJoint) {
    std::vector<MeshPart> parts;
    for (const auto& [material, surface] : piece.prop.parts)
        parts.push_back({material, Surface(surface).Move(piece.joint * -1), {}, {}});
    return file.AddNode(piece.prop.name, parent, piece.joint - parentJoint,
                        file.AddMesh(piece.prop.name, parts));
}

}  // namespace

void WriteRobot(const std::string& path) {
    const Vector3 neck{0, 0.02f, 0}, crown{0, HeadMiddle.y + HeadHalf.y, 0};
    Piece body{Body(), {}}, head{Head(), neck}, antenna{Antenna(), crown},
        left{Arm("LeftArm", -1), {-Shoulder.x, Shoulder.y, 0}}, right{Arm("RightArm", 1), Shoulder};
    std::vector<Surface*> shaded;
    for (Piece* piece : {&body, &head, &antenna, &left, &right}) {
        for (auto& [material, surface] : piece->prop.parts) {
            if (material != "Light") shaded.push_back(&surface);
        }
    }
    BakeAmbientOcclusion(shaded, 0.12f, false);

    GltfFile file;
    const int middle = AddPiece(file, body, -1, {}), skull = AddPiece(file, head, middle, {});
    AddPiece(file, {Face(), neck}, skull, neck);
    const std::vector<int> nodes{middle, skull, AddPiece(file, antenna, skull, neck),
                                 AddPiece(file, left, middle, {}), AddPiece(file, right, middle, {})};
    AddClip(file, nodes, "nollo_jiqiren1_daiji", 3, IdlePose);
    AddClip(file, nodes, "nollo_jiqiren1_dazhaohu", 2.4f, GreetingPose);
    AddClip(file, nodes, "nollo_jiqiren1_zhishifangxiang", 3, PointingPose);
    file.Save(path);
}

}  // namespace content
