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
    const Quaternion& hipsRotation = rig.Pose().turns[0];
    const Quaternion toHips = hipsRotation.Inverse();
    // Returns how far a leg is turned forward, in radians and relative to the hips.
    const auto forwardAngle = [&](const std::string& prefix) {
        const Vector3 hip = rig.JointPosition(prefix + "upper_leg");
        const Vector3 thigh = toHips * (rig.JointPosition(prefix + "lower_leg") - hip);
        return std::atan2(thigh.z, -thigh.y);
    };
    const float left = forwardAngle("left_"), right = forwardAngle("right_");

    // The larger and the smaller angle, with a soft transition while the legs pass each other.
    const float difference = std::hypot(left - right, 0.10f);
    const float front = (left + right + difference) / 2;
    const float back = (left + right - difference) / 2;

    // Large angles mean that the figure sits. Then lower the cloth in front and raise it at the back, so that
    // it stays close to the legs.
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

/// Sets a foot flat on the ground, with the toes turned out a little. The right foot stands slightly further
/// forward. `apart`: distance between the feet, as a multiple of that at rest. The knee points in the
/// direction `knee`.
void SetFootOnGround(Rig& rig, const BodyMeasures& measures, float side, float apart, Vector3 knee) {
    rig.MoveFoot(side, {measures.ankle.x * apart * side, measures.ankle.y, -0.012f + 0.020f * side}, knee);
    const std::string foot = side < 0 ? "left_foot" : "right_foot";
    rig.SetWorldRotation(foot, Quaternion::Euler({0, 9 * side, 0}));
}

/// Poses a standing figure. It slowly shifts its weight from foot to foot, breathes, and looks around now and
/// then. Here and below, `progress` is the time in the clip, from 0 (its start) to 1 (its end).
void PoseIdle(Rig& rig, const BodyMeasures& measures, float progress) {
    rig.Reset();
    // `sway`: -1 when the weight is on the left foot, 1 when it is on the right one. `breath`: from -1 to 1.
    const float sway = std::sin(FullTurn * progress), breath = std::sin(FullTurn * 3 * progress);
    rig.MoveHips({0.016f * sway, measures.hips - 0.003f - 0.002f * sway * sway, 0.002f * breath});
    rig.Turn("hips", {0, 2.5f * sway, 2.2f * sway});
    rig.Turn("spine", {0.8f + 0.7f * breath, -1.5f * sway, -2.4f * sway});
    rig.Turn("chest", {-1.4f * breath, -1.0f * sway, -0.8f * sway});

    const float look =
        Falloff(progress - 0.30f, 0.16f) * 24 - Falloff(progress - 0.72f, 0.14f) * 18;  // degrees
    rig.Turn("neck", {0, look * 0.35f, 0});
    rig.SetWorldRotation("head", Quaternion::Euler({1.5f + 0.8f * breath + 2 * Falloff(progress - 0.5f, 0.2f),
                                                    look, 1.2f * sway}));

    for (const float side : {-1.0f, 1.0f}) {
        SetFootOnGround(rig, measures, side, /*apart=*/1.10f, /*knee=*/{0.22f * side, 0, 1});
        PoseArm(rig, side,
                {.swing = 2 + 1.2f * breath + 1.5f * sway * side,
                 .bend = 13 + 1.5f * breath,
                 .out = 0.17f + 0.006f * breath,
                 .curl = 16});
    }
}

/// Poses a standing figure that looks to both sides. Meanwhile, its weight is on the right leg, the left knee
/// is slightly bent, and the arms hang loosely. The clip begins and ends with the first pose of PoseIdle().
void PoseLookAround(Rig& rig, const BodyMeasures& measures, float progress) {
    PoseIdle(rig, measures, /*progress=*/0);
    const Vector3 startHips = rig.Pose().hips;

    // `lean` is 1 while the weight is on the right leg. `look` is the head's angle in degrees, first to the
    // right, then to the left.
    const float lean = SmoothStep(0.04f, 0.22f, progress) * (1 - SmoothStep(0.76f, 0.96f, progress));
    const float breath = std::sin(FullTurn * 2 * progress);
    const float look = 38 * SmoothStep(0.16f, 0.27f, progress) * (1 - SmoothStep(0.40f, 0.54f, progress)) -
                       30 * SmoothStep(0.46f, 0.60f, progress) * (1 - SmoothStep(0.72f, 0.86f, progress));
    const float headTurn = std::fabs(look) / 38;  // 1 when the head is turned furthest

    rig.Reset();
    rig.MoveHips(startHips + Vector3{0.046f * lean, -0.007f * lean, 0.002f * breath});
    rig.Turn("hips", {0, 5 * lean + look * 0.08f, 5.5f * lean});
    rig.Turn("spine", {0.8f + 0.7f * breath, -2 * lean + look * 0.10f, -5 * lean});
    rig.Turn("chest", {-1.4f * breath, -1 * lean + look * 0.14f, -2.5f * lean});
    rig.Turn("neck", {0, look * 0.28f, 0});
    rig.SetWorldRotation(
        "head", Quaternion::Euler({1.5f + 0.8f * breath - 3 * headTurn, look, 2.5f * lean + look * 0.05f}));

    for (const float side : {-1.0f, 1.0f}) {
        const float kneeOut = 0.22f + (side < 0 ? 0.16f : 0.0f) * lean;
        SetFootOnGround(rig, measures, side, /*apart=*/1.10f, /*knee=*/{kneeOut * side, 0, 1});
        PoseArm(rig, side,
                {.swing = 2 + 1.2f * breath + (side > 0 ? -7 : 5) * lean,
                 .bend = 13 + 1.5f * breath + (side > 0 ? 16 : 4) * lean,
                 .out = 0.17f + 0.006f * breath + (side > 0 ? 0.09f : 0.02f) * lean,
                 .curl = 16});
    }
}

/// Poses a figure that points straight ahead with an open hand.
void PosePointing(Rig& rig, const BodyMeasures& measures, float progress) {
    PoseIdle(rig, measures, /*progress=*/0);

    // Don't lower the arm completely at the end: the import turns clips that end with their first pose into
    // loops.
    const float raised = SmoothStep(0.06f, 0.24f, progress) * (1 - SmoothStep(0.76f, 1.04f, progress));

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
void PoseJump(Rig& rig, const BodyMeasures& measures, float progress) {
    rig.Reset();
    // How strong each phase of the jump is, from 0 to 1. The phases blend into each other.
    const float pushOff = 1 - SmoothStep(0, 0.28f, progress);
    const float tuck = SmoothStep(0.02f, 0.40f, progress) * (1 - SmoothStep(0.45f, 0.95f, progress));
    const float reach = SmoothStep(0.50f, 1, progress);

    rig.MoveHips({0, measures.hips - 0.004f - 0.03f * reach, -0.01f * reach});
    rig.Turn("hips", {4 + 8 * tuck - 3 * pushOff, 0, 0});
    rig.Turn("spine", {2 + 6 * tuck - 4 * pushOff, 4 * tuck, 0});
    rig.Turn("chest", {2 + 4 * tuck - 5 * pushOff, 4 * tuck, 0});
    rig.SetWorldRotation("head", Quaternion::Euler({14 * reach - 10 * pushOff, 0, 0}));

    for (const float side : {-1.0f, 1.0f}) {
        const std::string prefix = side < 0 ? "left_" : "right_";
        // The right knee is pulled up high in front of the body, the left foot stays behind. `high` and
        // `ahead`: how far the foot moves up and forward, in metres.
        const float high = side > 0 ? 0.34f : 0.17f, ahead = side > 0 ? 0.15f : -0.17f;
        const Vector3 ankle{measures.ankle.x * (1.05f + 0.25f * reach) * side,
                            measures.ankle.y + high * tuck + 0.075f * pushOff + 0.03f * reach,
                            ahead * tuck - 0.07f * pushOff + 0.05f * reach};
        rig.MoveFoot(side, ankle, /*knee=*/{0.14f * side, 0, 1});
        rig.SetWorldRotation(prefix + "foot",
                             Quaternion::Euler({48 * pushOff + 30 * tuck + 14 * reach, 7 * side, 0}));
        PoseArm(rig, side,
                {.swing = 95 * pushOff + (side > 0 ? 18 : 46) * tuck + 12 * reach,
                 .bend = 20 + 30 * tuck + 14 * reach,
                 .out = 0.20f + 0.20f * tuck + 0.42f * reach,
                 .curl = 18});
    }
}

/// Poses a figure that lands with bent knees and stands up.
void PoseLanding(Rig& rig, const BodyMeasures& measures, float progress) {
    rig.Reset();
    // `crouch`: how deeply the knees are bent, from 0 to 1. They are already bent when the feet touch the
    // ground, and most just after that.
    const float crouch = SmoothStep(-0.16f, 0.20f, progress) * (1 - SmoothStep(0.20f, 1, progress));
    rig.MoveHips({0, measures.hips - 0.006f - 0.17f * crouch, -0.07f * crouch});
    rig.Turn("hips", {20 * crouch, 0, 0});
    rig.Turn("spine", {0.8f + 10 * crouch, 0, 0});
    rig.Turn("chest", {5 * crouch, 0, 0});
    rig.SetWorldRotation("head", Quaternion::Euler({1.5f + 12 * crouch, 0, 0}));

    for (const float side : {-1.0f, 1.0f}) {
        SetFootOnGround(rig, measures, side, /*apart=*/1.2f, /*knee=*/{0.24f * side, 0, 1});
        PoseArm(
            rig, side,
            {.swing = 2 - 26 * crouch, .bend = 13 + 26 * crouch, .out = 0.17f + 0.30f * crouch, .curl = 16});
    }
}

constexpr float SeatHeight = 0.45f;

/// Moves a hand towards its place on the thigh. `share` 0 leaves the hand where it is, 1 lays it on the
/// thigh.
void RestHandOnThigh(Rig& rig, float side, float share) {
    // MoveHand() would turn the elbow even if the hand stays where it is.
    if (share <= 0) return;
    const std::string prefix = side < 0 ? "left_" : "right_";
    const Vector3 hip = rig.JointPosition(prefix + "upper_leg");
    const Vector3 knee = rig.JointPosition(prefix + "lower_leg");
    const Vector3 wrist = rig.JointPosition(prefix + "hand");
    const Vector3 wristOnThigh = Lerp(hip, knee, 0.46f) + Vector3{0.012f * side, 0.118f, 0};
    rig.MoveHand(side, Lerp(wrist, wristOnThigh, share), /*elbow=*/{0.9f * side, -0.25f, -0.6f});
    rig.RotateHand(side, /*fingers=*/{-0.25f, -0.16f, 1}, /*back=*/{0.12f, 1, 0.1f}, share);
}

/// Poses a figure between standing (`down` is 0) and sitting (1). While it sits, `progress` makes it breathe
/// and look around.
void PoseSitting(Rig& rig, const BodyMeasures& measures, float down, float progress) {
    rig.Reset();
    const float breath = std::sin(FullTurn * 2 * progress) * SmoothStep(0.9f, 1, down);
    const float bow = std::sin(FullTurn * 0.5f * down);  // the body bends forward to sit down or to get up

    // The hips begin to move back over the seat before they move down to it.
    const float back = SmoothStep(0, 0.85f, down), low = SmoothStep(0.1f, 1, down);
    const float seatedHips = SeatHeight + 0.105f;  // height above the ground
    rig.MoveHips({0, Lerp(measures.hips - 0.010f, seatedHips, low), Lerp(-0.002f, -0.400f, back)});
    rig.Turn("hips", {26 * bow - 4 * down, 0, 0});
    rig.Turn("spine", {10 * bow + 3 * down + 0.6f * breath, 0, 0});
    rig.Turn("chest", {6 * bow + 2 * down - 1.0f * breath, 0, 0});
    const float look = (Falloff(progress - 0.3f, 0.2f) * 20 - Falloff(progress - 0.75f, 0.18f) * 16) *
                       SmoothStep(0.95f, 1, down);
    rig.Turn("neck", {0, look * 0.3f, 0});
    rig.SetWorldRotation("head", Quaternion::Euler({14 * bow + 2 + breath, look, 0}));

    for (const float side : {-1.0f, 1.0f}) {
        const std::string prefix = side < 0 ? "left_" : "right_";
        const Vector3 ankle{measures.ankle.x * 1.10f * side, measures.ankle.y,
                            -0.012f + 0.020f * side * (1 - down)};
        // Women sit with their knees together.
        const float kneeOut = Lerp(0.16f, measures.male ? 0.16f : -0.12f, down);
        rig.MoveFoot(side, ankle, /*knee=*/{kneeOut * side, 0, 1});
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
void PoseClapping(Rig& rig, const BodyMeasures& measures, float progress) {
    PoseSitting(rig, measures, /*down=*/1, /*progress=*/0);
    // `apart`: 0 when the hands meet, 1 when they are furthest apart.
    const float beat = std::sin(FullTurn * 2 * progress), apart = std::pow(std::fabs(beat), 0.8f);
    rig.Turn("spine", {2 - apart, 1.5f * std::sin(FullTurn * progress), 0});
    const Vector3 chest = rig.JointPosition("chest");

    for (const float side : {-1.0f, 1.0f}) {
        // Clap the right hand down onto the left one.
        const Vector3 wrist =
            chest + Vector3{(0.024f + 0.075f * apart) * side, 0.045f + 0.02f * side * apart, 0.235f};
        rig.MoveHand(side, wrist, /*elbow=*/{0.75f * side, -1, -0.1f});
        rig.RotateHand(side, /*fingers=*/{-0.10f + 0.15f * apart, 0.62f, 0.75f}, /*back=*/{1, 0.1f, 0.1f});
        rig.CurlFingers(side, -8);
    }
}

}  // namespace

/// Returns all animation clips of a figure.
std::vector<Clip> MakeClips(const BodyMeasures& measures, const Skeleton& skeleton) {
    constexpr bool Loops = true, EndsOnce = false;
    Rig rig(measures, skeleton);
    std::vector<Clip> clips;
    clips.push_back(
        Record(rig, "idle", 8, Loops, [&](float progress) { PoseIdle(rig, measures, progress); }));
    clips.push_back(
        Record(rig, "idle2", 7, Loops, [&](float progress) { PoseLookAround(rig, measures, progress); }));
    clips.push_back(
        Record(rig, "point", 3.6f, EndsOnce, [&](float progress) { PosePointing(rig, measures, progress); }));
    clips.push_back(Record(rig, "walk", Walking.seconds, Loops,
                           [&](float progress) { PoseGait(rig, measures, Walking, progress); }));
    clips.push_back(Record(rig, "run", Running.seconds, Loops,
                           [&](float progress) { PoseGait(rig, measures, Running, progress); }));
    clips.push_back(
        Record(rig, "jump", 0.8f, EndsOnce, [&](float progress) { PoseJump(rig, measures, progress); }));
    clips.push_back(
        Record(rig, "land", 0.45f, EndsOnce, [&](float progress) { PoseLanding(rig, measures, progress); }));
    clips.push_back(Record(rig, "sit_down_1", 1.2f, EndsOnce, [&](float progress) {
        PoseSitting(rig, measures, SmoothStep(0, 1, progress), /*progress=*/0);
    }));
    clips.push_back(Record(rig, "sit_down_2", 6, Loops,
                           [&](float progress) { PoseSitting(rig, measures, /*down=*/1, progress); }));
    clips.push_back(
        Record(rig, "clap", 2, Loops, [&](float progress) { PoseClapping(rig, measures, progress); }));
    clips.push_back(Record(rig, "stand_up", 1.1f, EndsOnce, [&](float progress) {
        PoseSitting(rig, measures, 1 - SmoothStep(0, 1, progress), /*progress=*/0);
    }));
    return clips;
}

}  // namespace content
