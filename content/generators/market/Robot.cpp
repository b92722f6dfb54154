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
/// Directions: to the robot's right, and to where it looks.
const Vector3 Across{1, 0, 0}, Ahead{0, 0, 1};
/// The robot's sides, as factors for x.
constexpr float LeftSide = -1, RightSide = 1;

/// A part of the robot that moves around a joint.
struct Piece {
    Prop prop;
    Vector3 joint;  // in the robot's space
};

// ---- Shape

/// Centre of the head, and half of its size.
constexpr Vector3 HeadMiddle{0, 0.126f, 0}, HeadHalf{0.172f, 0.125f, 0.125f};
/// Half of the width and half of the height of the face, which shows films of 256 x 184 pixels.
constexpr float FaceHalfWidth = 0.128f, FaceHalfHeight = FaceHalfWidth * 184 / 256;

/// Returns the distance of a point from the surface of the head, below 0 inside. The head is a box with very
/// round edges.
float HeadField(Vector3 p) {
    constexpr float Round = 0.098f;  // radius of the edges
    // Imagine a smaller box with sharp edges: the surface is `Round` away from it on all sides. `outside`:
    // how far the point is outside of the smaller box on each axis, below 0 inside.
    const Vector3 outside{std::fabs(p.x - HeadMiddle.x) - HeadHalf.x + Round,
                          std::fabs(p.y - HeadMiddle.y) - HeadHalf.y + Round,
                          std::fabs(p.z - HeadMiddle.z) - HeadHalf.z + Round};
    const Vector3 beyond{std::max(outside.x, 0.0f), std::max(outside.y, 0.0f), std::max(outside.z, 0.0f)};
    return beyond.Length() + std::min(std::max({outside.x, outside.y, outside.z}), 0.0f) - Round;
}

/// Returns a point on the front of the head. `across` and `up` are the position on the face, from -1 to 1.
/// `lift` is the distance from the head's surface.
Vector3 PointOnFace(float across, float up, float lift) {
    // The face's outline isn't a square but x⁴ + y⁴ = 1, which has round corners. So pull the point towards
    // the middle, by the same factor as the point (x, y) of the square's edge in this direction.
    const float distance = std::max(std::fabs(across), std::fabs(up));  // from the middle, 1 at the edge
    const float x = across / std::max(distance, 1e-6f), y = up / std::max(distance, 1e-6f);
    const float pull = distance > 0 ? 1 / std::sqrt(std::sqrt(x * x * x * x + y * y * y * y)) : 1;
    Vector3 position{FaceHalfWidth * across * pull, HeadMiddle.y + FaceHalfHeight * up * pull, 0};

    // Find the surface of the head by bisection.
    float inside = 0, outside = 0.3f;
    for (int i = 0; i < 24; ++i) {
        position.z = (inside + outside) / 2;
        if (HeadField(position) < 0)
            inside = position.z;
        else
            outside = position.z;
    }
    position.z += lift;
    return position;
}

/// Returns the screen, a part of its own because it shows a film.
Prop Face() {
    constexpr int Columns = 28, Rows = 20;
    constexpr float Lift = 0.0015f;  // above the head, so that the head doesn't hide it
    Surface screen;
    for (int j = 0; j <= Rows; ++j) {
        for (int i = 0; i <= Columns; ++i)
            screen.Add(PointOnFace(2.0f * i / Columns - 1, 2.0f * j / Rows - 1, Lift));
    }
    for (uint32_t j = 0; j < Rows; ++j) {
        for (uint32_t i = 0; i < Columns; ++i) {
            // Two neighbouring vertices of this row, and those above them.
            const uint32_t a = j * (Columns + 1) + i, above = a + Columns + 1;
            screen.AddQuad(a, a + 1, above + 1, above);
        }
    }
    // The screen must be visible from the front.
    const bool facesBackwards = screen.SmoothNormals().front().z < 0;
    if (facesBackwards) screen.Flip();
    screen.ComputeNormals().Paint(Colour::White());

    // Mirror the texture, because x runs to the left when the face is seen from the front.
    for (const Vector3& p : screen.positions)
        screen.coordinates.push_back(
            {0.5f - p.x / (2 * FaceHalfWidth), 0.5f + (p.y - HeadMiddle.y) / (2 * FaceHalfHeight)});
    Prop face{"Face", {}};
    face.parts["Light"] = std::move(screen);
    return face;
}

/// Returns a lathed shape whose axis points sideways: towards x > 0 if `side` is 1, towards x < 0 if it is
/// -1.
Surface LatheSideways(const std::vector<Vector2>& outline, Vector3 foot, float side) {
    return Lathe(outline, /*sides=*/28)
        .Transform(Matrix::Compose(foot, Quaternion::AngleAxis(-90 * side, Ahead), Vector3::One()));
}

Prop Head() {
    Prop head{"Head", {}};
    const Vector3 reach = HeadHalf + Vector3::One() * 0.02f;  // with a margin
    head.Add("Smooth", Polygonise(HeadField, {HeadMiddle - reach, HeadMiddle + reach}, /*cell=*/0.016f),
             Shell);

    // A rim around the face. Its last cross-section is the first one again, which closes it.
    std::vector<CrossSection> rim;
    constexpr int Corners = 64;
    for (int i = 0; i <= Corners; ++i) {
        const float turn = 6.2831853f * static_cast<float>(i % Corners) / Corners;
        const float x = std::sin(turn), y = std::cos(turn), thickness = 0.0065f;
        rim.push_back({PointOnFace(x, y, 0), Vector3{x, y, 0} * thickness, Ahead * thickness});
    }
    head.Add("Smooth", Sweep(rim, /*sides=*/8), Rubber);

    // The ears, with a light on each.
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
    antenna.Add(
        "Smooth",
        Lathe({{0.024f, 0}, {0.020f, 0.010f}, {0.006f, 0.014f}, {0.005f, 0.072f}, {0, 0.072f}}, /*sides=*/16)
            .Move({0, foot, 0}),
        Rubber);
    // The light at its top.
    antenna.AddUnlit(
        Polygonise(Ball({0, foot + 0.084f, 0}, 0.018f),
                   {{-0.03f, foot + 0.05f, -0.03f}, {0.03f, foot + 0.12f, 0.03f}}, /*cell=*/0.006f),
        Glowing);
    return antenna;
}

Prop Body() {
    Prop body{"Torso", {}};
    const Field egg = Ellipsoid({0, -0.115f, 0}, {0.108f, 0.125f, 0.095f});
    const Box around{{-0.13f, -0.26f, -0.12f}, {0.13f, 0.03f, 0.12f}};
    body.Add("Smooth", Polygonise(egg, around, /*cell=*/0.014f), Shell);

    // A belt. It is as flat as the body.
    body.Add("Smooth",
             Lathe({{0.094f, -0.173f}, {0.100f, -0.171f}, {0.109f, -0.146f}, {0.102f, -0.143f}}, /*sides=*/40)
                 .Transform(Matrix::Compose({}, {}, {1, 1, 0.095f / 0.108f})),
             Accent);

    // The neck.
    body.Add("Smooth", Lathe({{0.055f, 0}, {0.045f, 0.03f}, {0, 0.03f}}, /*sides=*/24).Move({0, -0.008f, 0}),
             Rubber);

    // The light at the bottom, on which the robot floats, and its socket.
    body.Add(
        "Smooth",
        Lathe({{0, 0}, {0.040f, 0.004f}, {0.052f, 0.020f}, {0, 0.022f}}, /*sides=*/24).Move({0, -0.242f, 0}),
        Rubber);
    body.AddUnlit(
        Lathe({{0, 0}, {0.026f, 0.005f}, {0.030f, 0.012f}, {0, 0.014f}}, /*sides=*/24).Move({0, -0.250f, 0}),
        Glowing);
    return body;
}

/// The joint of the right arm.
constexpr Vector3 Shoulder{0.112f, -0.065f, 0};

/// Returns an arm that hangs down. `side`: LeftSide or RightSide.
Prop Arm(const char* name, float side) {
    const auto at = [side](float x, float y) { return Vector3{side * x, y, 0}; };
    const Box around{{std::min(side * 0.08f, side * 0.22f), -0.25f, -0.05f},
                     {std::max(side * 0.08f, side * 0.22f), -0.02f, 0.05f}};
    constexpr float CellSize = 0.007f;  // of the grid from which Polygonise() makes triangles
    Prop arm{name, {}};
    arm.Add(
        "Smooth",
        Polygonise(Tube({{at(0.120f, -0.065f), 0.021f}, {at(0.142f, -0.115f), 0.019f}}, /*softness=*/0.01f),
                   around, CellSize),
        Rubber);
    // The hand, which looks like a mitten.
    arm.Add("Smooth",
            Polygonise(SmoothUnion(/*softness=*/0.012f,
                                   {Capsule(at(0.146f, -0.130f), at(0.152f, -0.170f), 0.024f, 0.029f),
                                    Capsule(at(0.136f, -0.145f), at(0.122f, -0.160f), 0.012f, 0.011f)}),
                       around, CellSize),
            Shell);
    return arm;
}

// ---- Animations

/// A pose of the robot: how far it has moved as a whole, and the rotation of each part.
struct Pose {
    Vector3 position;
    Quaternion body, head, antenna, left, right;
};

/// Returns a rotation that raises the arm on this side. Without `side`, it leans a part to the robot's left.
Quaternion Roll(float degrees, float side = 1) { return Quaternion::AngleAxis(degrees * side, Ahead); }

/// Angle in degrees at which the arms hang down.
constexpr float HangingAngle = 8;

/// Returns a value that swings between -1 and 1, once while `rounds` grows by 1.
float Swing(float rounds) { return std::sin(6.2831853f * rounds); }

// The next three functions return the pose at a moment of a clip. `progress` runs from 0 to 1. Each clip
// begins and ends with the same pose.

/// The robot floats up and down, and sways a little.
Pose IdlePose(float progress) {
    return {.position = {0, 0.022f * Swing(progress), 0},
            .body = {},
            .head = Quaternion::Euler({1.5f * Swing(progress), 0, 3 * Swing(progress)}),
            .antenna = Roll(5 * Swing(2 * progress)),
            .left = Roll(HangingAngle + 5 * Swing(progress), LeftSide),
            .right = Roll(HangingAngle + 5 * Swing(progress), RightSide)};
}

/// The robot rises a little, raises its right arm and waves.
Pose GreetingPose(float progress) {
    // 0 in the pose in which the clip begins and ends, 1 in the full gesture.
    const float strength = SmoothStep(0, 0.16f, progress) * (1 - SmoothStep(0.80f, 1, progress));
    return {.position = {0, 0.035f * strength + 0.015f * strength * Swing(2 * progress), 0},
            .body = Roll(-7 * strength),
            .head = Roll(strength * (9 + 4 * Swing(2 * progress))),
            .antenna = Roll(12 * strength * Swing(4 * progress)),
            .left = Roll(HangingAngle + 26 * strength, LeftSide),
            .right = Roll(HangingAngle + strength * (132 + 24 * Swing(4 * progress)), RightSide)};
}

/// The robot points ahead with its right arm.
Pose PointingPose(float progress) {
    // 0 in the pose in which the clip begins and ends, 1 in the full gesture.
    const float strength = SmoothStep(0, 0.2f, progress) * (1 - SmoothStep(0.84f, 1, progress));
    return {.position = {0, 0.02f * strength, strength * (0.03f + 0.02f * Swing(3 * progress))},
            .body = Quaternion::AngleAxis(7 * strength, Across),
            .head = Quaternion::AngleAxis(-5 * strength, Across),
            .antenna = Quaternion::AngleAxis(-10 * strength * Swing(3 * progress), Across),
            .left = Roll(HangingAngle + 14 * strength, LeftSide),
            .right = Quaternion::AngleAxis(-98 * strength, Across) *
                     Roll(HangingAngle * (1 - strength), RightSide)};
}

/// Adds a clip with the poses that `pose` returns. `nodes`: the nodes of the parts, in the order of Pose.
void AddClip(GltfFile& file, const std::vector<int>& nodes, const char* name, float seconds,
             Pose (*pose)(float)) {
    constexpr float PosesPerSecond = 20;
    const int lastPose = static_cast<int>(seconds * PosesPerSecond);
    std::vector<float> times;
    std::vector<NodeMovement> movements;
    for (const int node : nodes) movements.push_back({.node = node});
    for (int i = 0; i <= lastPose; ++i) {
        const float progress = static_cast<float>(i) / static_cast<float>(lastPose);
        times.push_back(seconds * progress);
        // Use exactly the first pose at the end, so that the clip can loop.
        const Pose now = pose(i == lastPose ? 0 : progress);

        // Only the body moves. The other parts follow it.
        movements[0].positions.push_back(now.position);
        const Quaternion turns[] = {now.body, now.head, now.antenna, now.left, now.right};
        for (size_t piece = 0; piece < movements.size(); ++piece)
            movements[piece].turns.push_back(turns[piece]);
    }
    file.AddClip(name, times, movements);
}

/// Adds a part of the robot as a node whose origin is the part's joint, and returns the node's index.
/// `parent`: index of the node with which it moves, or -1; `parentJoint`: the joint of that node.
int AddPiece(GltfFile& file, const Piece& piece, int parent, Vector3 parentJoint) {
    std::vector<MeshPart> parts;
    for (const auto& [material, surface] : piece.prop.parts)
        parts.push_back({.material = material, .surface = Surface(surface).Move(piece.joint * -1)});
    const int mesh = file.AddMesh(piece.prop.name, parts);
    return file.AddNode(piece.prop.name, parent, piece.joint - parentJoint, mesh);
}

}  // namespace

void WriteRobot(const std::string& path) {
    // The joints of the head and of the antenna.
    const Vector3 neck{0, 0.02f, 0}, crown{0, HeadMiddle.y + HeadHalf.y, 0};
    Piece body{Body(), {}}, head{Head(), neck}, antenna{Antenna(), crown};
    Piece left{Arm("LeftArm", LeftSide), {-Shoulder.x, Shoulder.y, 0}},
        right{Arm("RightArm", RightSide), Shoulder};

    // Darken the surfaces from which other parts hide the sky. Lights stay bright.
    std::vector<Surface*> shaded;
    for (Piece* piece : {&body, &head, &antenna, &left, &right}) {
        for (auto& [material, surface] : piece->prop.parts) {
            const bool isLight = material == "Light";
            if (!isLight) shaded.push_back(&surface);
        }
    }
    BakeAmbientOcclusion(shaded, /*reach=*/0.12f, /*onGround=*/false);

    GltfFile file;
    constexpr int NoParent = -1;
    const int bodyNode = AddPiece(file, body, NoParent, {});
    const int headNode = AddPiece(file, head, bodyNode, body.joint);
    AddPiece(file, {Face(), neck}, headNode, head.joint);  // moves with the head, so no clip needs its node
    const int antennaNode = AddPiece(file, antenna, headNode, head.joint);
    const int leftNode = AddPiece(file, left, bodyNode, body.joint);
    const int rightNode = AddPiece(file, right, bodyNode, body.joint);

    // The client plays the clips by these names.
    const std::vector<int> nodes{bodyNode, headNode, antennaNode, leftNode, rightNode};
    AddClip(file, nodes, "nollo_jiqiren1_daiji", 3, IdlePose);
    AddClip(file, nodes, "nollo_jiqiren1_dazhaohu", 2.4f, GreetingPose);
    AddClip(file, nodes, "nollo_jiqiren1_zhishifangxiang", 3, PointingPose);
    file.Save(path);
}

}  // namespace content
