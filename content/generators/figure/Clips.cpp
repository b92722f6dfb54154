#include "content/generators/figure/Clips.h"

#include <cmath>

#include "content/generators/figure/Gait.h"
#include "content/generators/shape/Field.h"

namespace content {

namespace {

constexpr int PosesPerSecond = 30;

/// Turns the two bones of skirts so that they follow the legs: the front bone follows the leg that is further
/// forward, the back bone the other leg. While the figure sits, both bones stay close to the legs.
void PoseSkirt(Rig& rig) {
    const Quaternion toHips = rig.Pose().turns[0].Inverse();
    // Returns how far a leg is turned forward, in radians and relative to the hips.
    const auto forwardAngle = [&](const std::string& prefix) {
        const Vector3 hip = rig.JointPosition(prefix + "upper_leg");
        const Vector3 thigh = toHips * (rig.JointPosition(prefix + "lower_leg") - hip);
        return std::atan2(thigh.z, -thigh.y);
    };
    const float left = forwardAngle("left_"), right = forwardAngle("right_");

    // The larger and the smaller angle, with a soft transition while the legs pass each other.
    const float apart = std::hypot(left - right, 0.10f);
    const float front = (left + right + apart) / 2;
    const float back = (left + right - apart) / 2;

    // Large angles mean that the figure sits.
    const float frontTurn = front - 0.33f * SmoothStep(0.85f, 1.4f, front);
    const float backTurn = back + 0.42f * SmoothStep(0.7f, 1.4f, back);
    rig.Turn("skirt_front", {-engine::RadiansToDegrees * frontTurn, 0, 0});
    rig.Turn("skirt_back", {-engine::RadiansToDegrees * backTurn, 0, 0});
}

/// Records a clip. `pose` gets the time as a share of the clip, from 0 to 1, and has to pose the rig.
Clip Record(Rig& rig, std::string name, float seconds, bool loops, const std::function<void(float)>& pose) {
    Clip clip{std::move(name), seconds, loops, {}};
    const int count = static_cast<int>(std::lround(seconds * PosesPerSecond));
    for (int i = 0; i <= count; ++i) {
        // The last pose of a loop is its first one again.
        const int step = loops ? i % count : i;
        pose(static_cast<float>(step) / static_cast<float>(count));
        PoseSkirt(rig);
        clip.poses.push_back(rig.Pose());
    }
    return clip;
}

/// Poses a standing figure. It slowly shifts its weight from foot to foot, breathes, and looks around now and
/// then. Here and below, `t` is the time as a share of the clip, from 0 to 1.
void PoseIdle(Rig& rig, const BodyMeasures& measures, float t) {
    rig.Reset();
    const float sway = std::sin(FullTurn * t), breath = std::sin(FullTurn * 3 * t);
    rig.MoveHips({0.016f * sway, measures.hips - 0.003f - 0.002f * sway * sway, 0.002f * breath});
    rig.Turn("hips", {0, 2.5f * sway, 2.2f * sway});
    rig.Turn("spine", {0.8f + 0.7f * breath, -1.5f * sway, -2.4f * sway});
    rig.Turn("chest", {-1.4f * breath, -1.0f * sway, -0.8f * sway});

    const float look = Falloff(t - 0.30f, 0.16f) * 24 - Falloff(t - 0.72f, 0.14f) * 18;  // degrees
    rig.Turn("neck", {0, look * 0.35f, 0});
    rig.SetWorldRotation(
        "head", Quaternion::Euler({1.5f + 0.8f * breath + 2 * Falloff(t - 0.5f, 0.2f), look, 1.2f * sway}));

    for (const float side : {-1.0f, 1.0f}) {
        const std::string prefix = side < 0 ? "left_" : "right_";
        rig.MoveFoot(side, {measures.ankle.x * 1.10f * side, measures.ankle.y, -0.012f + 0.020f * side},
                     {0.22f * side, 0, 1});
        rig.SetWorldRotation(prefix + "foot", Quaternion::Euler({0, 9 * side, 0}));
        PoseArm(rig, side,
                {.swing = 2 + 1.2f * breath + 1.5f * sway * side,
                 .bend = 13 + 1.5f * breath,
                 .out = 0.17f + 0.006f * breath,
                 .curl = 16});
    }
}

/// Poses a standing figure that looks to both sides. Meanwhile, its weight is on one leg, the other knee is
/// slightly bent, and the arms hang loosely. The clip begins and ends with the first pose of PoseIdle().
void PoseLookAround(Rig& rig, const BodyMeasures& measures, float t) {
    PoseIdle(rig, measures, /*t=*/0);
    const Rig::State start = rig.Pose();

    // `lean` is 1 while the weight is on one leg. `look` is the head's angle in degrees, first to one side,
    // then to the other.
    const float lean = SmoothStep(0.04f, 0.22f, t) * (1 - SmoothStep(0.76f, 0.96f, t));
    const float breath = std::sin(FullTurn * 2 * t);
    const float look = 38 * SmoothStep(0.16f, 0.27f, t) * (1 - SmoothStep(0.40f, 0.54f, t)) -
                       30 * SmoothStep(0.46f, 0.60f, t) * (1 - SmoothStep(0.72f, 0.86f, t));
    const float far = std::fabs(look) / 38;  // 1 when the head is turned furthest

    rig.Reset();
    rig.MoveHips(start.hips + Vector3{0.046f * lean, -0.007f * lean, 0.002f * breath});
    rig.Turn("hips", {0, 5 * lean + look * 0.08f, 5.5f * lean});
    rig.Turn("spine", {0.8f + 0.7f * breath, -2 * lean + look * 0.10f, -5 * lean});
    rig.Turn("chest", {-1.4f * breath, -1 * lean + look * 0.14f, -2.5f * lean});
    rig.Turn("neck", {0, look * 0.28f, 0});
    rig.SetWorldRotation(
        "head", Quaternion::Euler({1.5f + 0.8f * breath - 3 * far, look, 2.5f * lean + look * 0.05f}));

    for (const float side : {-1.0f, 1.0f}) {
        const std::string prefix = side < 0 ? "left_" : "right_";
        rig.MoveFoot(side, {measures.ankle.x * 1.10f * side, measures.ankle.y, -0.012f + 0.020f * side},
                     {(0.22f + (side < 0 ? 0.16f : 0.0f) * lean) * side, 0, 1});
        rig.SetWorldRotation(prefix + "foot", Quaternion::Euler({0, 9 * side, 0}));
        PoseArm(rig, side,
                {.swing = 2 + 1.2f * breath + (side > 0 ? -7 : 5) * lean,
                 .bend = 13 + 1.5f * breath + (side > 0 ? 16 : 4) * lean,
                 .out = 0.17f + 0.006f * breath + (side > 0 ? 0.09f : 0.02f) * lean,
                 .curl = 16});
    }
}

/// Poses a figure that points straight ahead with an open hand.
void PosePointing(Rig& rig, const BodyMeasures& measures, float t) {
    PoseIdle(rig, measures, /*t=*/0);

    // Don't lower the arm completely at the end: the import turns clips that end with their first pose into
    // loops.
    const float raised = SmoothStep(0.06f, 0.24f, t) * (1 - SmoothStep(0.76f, 1.04f, t));

    // Turns a bone of the arm from its hanging position towards the direction `ahead`.
    const auto raise = [&](const char* bone, const char* next, Vector3 ahead) {
        const Vector3 hanging = (rig.JointPosition(next) - rig.JointPosition(bone)).Normalised();
        // Lead the arm around the side of the body, not through it.
        const Vector3 aside{0.5f * raised * (1 - raised), 0, 0};
        rig.Aim(bone, next, (hanging * (1 - raised) + ahead * raised + aside).Normalised());
    };
    raise("right_upper_arm", "right_lower_arm", Vector3{0.30f, -0.28f, 1}.Normalised());
    raise("right_lower_arm", "right_hand", Vector3{0.06f, 0.16f, 1}.Normalised());
    rig.CurlFingers(/*side=*/1, 16 - 12 * raised);
    rig.Turn("neck", {2 * raised, 4 * raised, 0});
}

/// Poses a jumping figure in the air: it pushes off with its toes, pulls up one knee and reaches for the
/// ground. If the fall takes longer than the clip, the figure keeps the last pose.
void PoseJump(Rig& rig, const BodyMeasures& measures, float t) {
    rig.Reset();
    // How strong each phase of the jump is, from 0 to 1. The phases blend into each other.
    const float off = 1 - SmoothStep(0, 0.28f, t);
    const float tuck = SmoothStep(0.02f, 0.40f, t) * (1 - SmoothStep(0.45f, 0.95f, t));
    const float reach = SmoothStep(0.50f, 1, t);

    rig.MoveHips({0, measures.hips - 0.004f - 0.03f * reach, -0.01f * reach});
    rig.Turn("hips", {4 + 8 * tuck - 3 * off, 0, 0});
    rig.Turn("spine", {2 + 6 * tuck - 4 * off, 4 * tuck, 0});
    rig.Turn("chest", {2 + 4 * tuck - 5 * off, 4 * tuck, 0});
    rig.SetWorldRotation("head", Quaternion::Euler({14 * reach - 10 * off, 0, 0}));

    for (const float side : {-1.0f, 1.0f}) {
        const std::string prefix = side < 0 ? "left_" : "right_";
        const float high = side > 0 ? 0.34f : 0.17f, ahead = side > 0 ? 0.15f : -0.17f;
        const Vector3 ankle{measures.ankle.x * (1.05f + 0.25f * reach) * side,
                            measures.ankle.y + high * tuck + 0.075f * off + 0.03f * reach,
                            ahead * tuck - 0.07f * off + 0.05f * reach};
        rig.MoveFoot(side, ankle, {0.14f * side, 0, 1});
        rig.SetWorldRotation(prefix + "foot",
                             Quaternion::Euler({48 * off + 30 * tuck + 14 * reach, 7 * side, 0}));
        PoseArm(rig, side,
                {.swing = 95 * off + (side > 0 ? 18 : 46) * tuck + 12 * reach,
                 .bend = 20 + 30 * tuck + 14 * reach,
                 .out = 0.20f + 0.20f * tuck + 0.42f * reach,
                 .curl = 18});
    }
}

/// Poses a figure that lands with bent knees and stands up.
void PoseLanding(Rig& rig, const BodyMeasures& measures, float t) {
    rig.Reset();
    // `deep`: how deeply the knees are bent, from 0 to 1. The figure is lowest a moment after it touches the
    // ground.
    const float deep = SmoothStep(-0.16f, 0.20f, t) * (1 - SmoothStep(0.20f, 1, t));
    rig.MoveHips({0, measures.hips - 0.006f - 0.17f * deep, -0.07f * deep});
    rig.Turn("hips", {20 * deep, 0, 0});
    rig.Turn("spine", {0.8f + 10 * deep, 0, 0});
    rig.Turn("chest", {5 * deep, 0, 0});
    rig.SetWorldRotation("head", Quaternion::Euler({1.5f + 12 * deep, 0, 0}));

    for (const float side : {-1.0f, 1.0f}) {
        const std::string prefix = side < 0 ? "left_" : "right_";
        rig.MoveFoot(side, {measures.ankle.x * 1.2f * side, measures.ankle.y, -0.012f + 0.020f * side},
                     {0.24f * side, 0, 1});
        rig.SetWorldRotation(prefix + "foot", Quaternion::Euler({0, 9 * side, 0}));
        PoseArm(rig, side,
                {.swing = 2 - 26 * deep, .bend = 13 + 26 * deep, .out = 0.17f + 0.30f * deep, .curl = 16});
    }
}

constexpr float SeatHeight = 0.45f;

/// Moves a hand towards its place on the thigh. `share` 0 leaves the hand where it is, 1 lays it on the
/// thigh.
void RestHandOnThigh(Rig& rig, float side, float share) {
    if (share <= 0) return;
    const std::string prefix = side < 0 ? "left_" : "right_";
    const Vector3 hip = rig.JointPosition(prefix + "upper_leg");
    const Vector3 knee = rig.JointPosition(prefix + "lower_leg");
    const Vector3 hand = rig.JointPosition(prefix + "hand");
    const Vector3 thigh = Lerp(hip, knee, 0.46f) + Vector3{0.012f * side, 0.118f, 0};
    rig.MoveHand(side, Lerp(hand, thigh, share), {0.9f * side, -0.25f, -0.6f});
    rig.RotateHand(side, {-0.25f, -0.16f, 1}, {0.12f, 1, 0.1f}, share);
}

/// Poses a figure between standing (`down` is 0) and sitting (1). While it sits, `t` makes it breathe and
/// look around.
void PoseSitting(Rig& rig, const BodyMeasures& measures, float down, float t) {
    rig.Reset();
    const float breath = std::sin(FullTurn * 2 * t) * SmoothStep(0.9f, 1, down);
    const float bow = std::sin(FullTurn * 0.5f * down);  // the body bends forward to sit down or to get up

    // The hips begin to move back over the seat before they move down to it.
    const float back = SmoothStep(0, 0.85f, down), low = SmoothStep(0.1f, 1, down);
    const float seated = SeatHeight + 0.105f;
    rig.MoveHips({0, Lerp(measures.hips - 0.010f, seated, low), Lerp(-0.002f, -0.400f, back)});
    rig.Turn("hips", {26 * bow - 4 * down, 0, 0});
    rig.Turn("spine", {10 * bow + 3 * down + 0.6f * breath, 0, 0});
    rig.Turn("chest", {6 * bow + 2 * down - 1.0f * breath, 0, 0});
    const float look =
        (Falloff(t - 0.3f, 0.2f) * 20 - Falloff(t - 0.75f, 0.18f) * 16) * SmoothStep(0.95f, 1, down);
    rig.Turn("neck", {0, look * 0.3f, 0});
    rig.SetWorldRotation("head", Quaternion::Euler({14 * bow + 2 + breath, look, 0}));

    for (const float side : {-1.0f, 1.0f}) {
        const std::string prefix = side < 0 ? "left_" : "right_";
        const Vector3 ankle{measures.ankle.x * 1.10f * side, measures.ankle.y,
                            -0.012f + 0.020f * side * (1 - down)};
        rig.MoveFoot(side, ankle, {Lerp(0.16f, measures.male ? 0.16f : -0.12f, down) * side, 0, 1});
        rig.SetWorldRotation(prefix + "foot", Quaternion::Euler({0, 9 * side, 0}));
        PoseArm(rig, side,
                {.swing = Lerp(2, 22, down) + 16 * bow,
                 .bend = Lerp(13, 52, down) + 10 * bow,
                 .out = Lerp(0.17f, 0.26f, down),
                 .curl = 16});
        RestHandOnThigh(rig, side, SmoothStep(0.6f, 1, down));
    }
}

/// Poses a sitting figure that claps four times in the clip.
void PoseClapping(Rig& rig, const BodyMeasures& measures, float t) {
    PoseSitting(rig, measures, /*down=*/1, /*t=*/0);
    const float beat = std::sin(FullTurn * 2 * t), apart = std::pow(std::fabs(beat), 0.8f);
    rig.Turn("spine", {2 - apart, 1.5f * std::sin(FullTurn * t), 0});
    const Vector3 chest = rig.JointPosition("chest");

    for (const float side : {-1.0f, 1.0f}) {
        // Clap the right hand down onto the left one.
        const Vector3 palm =
            chest + Vector3{(0.024f + 0.075f * apart) * side, 0.045f + 0.02f * side * apart, 0.235f};
        rig.MoveHand(side, palm, {0.75f * side, -1, -0.1f});
        rig.RotateHand(side, {-0.10f + 0.15f * apart, 0.62f, 0.75f}, {1, 0.1f, 0.1f});
        rig.CurlFingers(side, -8);
    }
}

}  // namespace

std::vector<Clip> MakeClips(const BodyMeasures& measures, const Skeleton& skeleton) {
    constexpr bool Loops = true, EndsOnce = false;
    Rig rig(measures, skeleton);
    std::vector<Clip> clips;
    clips.push_back(Record(rig, "idle", 8, Loops, [&](float t) { PoseIdle(rig, measures, t); }));
    clips.push_back(Record(rig, "idle2", 7, Loops, [&](float t) { PoseLookAround(rig, measures, t); }));
    clips.push_back(Record(rig, "point", 3.6f, EndsOnce, [&](float t) { PosePointing(rig, measures, t); }));
    clips.push_back(
        Record(rig, "walk", Walking.seconds, Loops, [&](float t) { PoseGait(rig, measures, Walking, t); }));
    clips.push_back(
        Record(rig, "run", Running.seconds, Loops, [&](float t) { PoseGait(rig, measures, Running, t); }));
    clips.push_back(Record(rig, "jump", 0.8f, EndsOnce, [&](float t) { PoseJump(rig, measures, t); }));
    clips.push_back(Record(rig, "land", 0.45f, EndsOnce, [&](float t) { PoseLanding(rig, measures, t); }));
    clips.push_back(Record(rig, "sit_down_1", 1.2f, EndsOnce,
                           [&](float t) { PoseSitting(rig, measures, SmoothStep(0, 1, t), /*t=*/0); }));
    clips.push_back(
        Record(rig, "sit_down_2", 6, Loops, [&](float t) { PoseSitting(rig, measures, /*down=*/1, t); }));
    clips.push_back(Record(rig, "clap", 2, Loops, [&](float t) { PoseClapping(rig, measures, t); }));
    clips.push_back(Record(rig, "stand_up", 1.1f, EndsOnce,
                           [&](float t) { PoseSitting(rig, measures, 1 - SmoothStep(0, 1, t), /*t=*/0); }));
    return clips;
}

}  // namespace content
