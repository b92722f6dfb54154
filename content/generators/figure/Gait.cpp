#include "content/generators/figure/Gait.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Field.h"

namespace content {

namespace {

/// Position and angles of a foot at a moment of the cycle, in the figure's space.
struct FootPose {
    Vector3 ankle;
    float pitch;  // degrees, toes down
    float toes;   // degrees by which the toes bend up
};

/// Returns the position of a foot that is on the ground. `t` runs from 0, when the heel touches down, to 1,
/// when the foot has rolled over its ball and leaves the ground.
FootPose StancePose(const BodyMeasures& measures, const Gait& gait, float t) {
    // Until `t` is 0.14, the toes point up, and the foot turns around its heel. From 0.42 on, the heel rises,
    // and the foot turns around its ball.
    const float landingPitch = -16 * (1 - engine::Clamp01(t / 0.14f));
    const float heelUp = gait.heelUp * std::pow(engine::Clamp01((t - 0.42f) / 0.58f), 1.7f);
    const float pivot = landingPitch < 0 ? -0.045f : measures.foot * 0.62f;  // metres in front of the ankle
    const Vector3 fromPivot =
        Quaternion::Euler({landingPitch + heelUp, 0, 0}) * Vector3{0, measures.ankle.y, -pivot};

    // The figure stays in place, so the ground carries the foot backwards.
    const float ground = gait.front - gait.speed * gait.seconds * gait.standing * t;
    return {.ankle = {0, fromPivot.y, ground + pivot + fromPivot.z},
            .pitch = landingPitch + heelUp,
            .toes = heelUp};
}

/// Returns the position of a foot that is in the air. `t` runs from 0, when it leaves the ground, to 1, when
/// it touches down. The figure stays in place, so the ground moves backwards below it. At both moments, the
/// foot moves backwards at half the ground's speed, so that its own speed changes less abruptly.
FootPose SwingPose(const BodyMeasures& measures, const Gait& gait, float t) {
    FootPose foot;
    const FootPose start = StancePose(measures, gait, /*t=*/1), landing = StancePose(measures, gait, /*t=*/0);
    const float drift = -gait.speed * gait.seconds * (1 - gait.standing) * 0.5f;

    // A cubic Hermite curve from `start` to `landing`, with the speed `drift` at both ends.
    const float t2 = t * t, t3 = t2 * t;
    foot.ankle.z = start.ankle.z * (2 * t3 - 3 * t2 + 1) + landing.ankle.z * (3 * t2 - 2 * t3) +
                   drift * (2 * t3 - 3 * t2 + t);

    // The foot is highest after about 40 % of its way.
    const float lift = gait.lift * std::pow(std::sin(FullTurn * 0.5f * std::pow(t, 0.72f)), 1.4f);
    foot.ankle.y = Lerp(start.ankle.y, landing.ankle.y, SmoothStep(0, 1, t)) + lift;

    // At first, the heel rises a little further. Then the foot turns for the landing.
    foot.pitch = Lerp(start.pitch, landing.pitch, SmoothStep(0.05f, 0.95f, t)) +
                 14 * std::sin(FullTurn * 0.5f * std::min(t * 2.2f, 1.0f));
    foot.toes = start.toes * (1 - SmoothStep(0, 0.35f, t));
    return foot;
}

/// Returns the pose of a foot at a moment of the cycle. `phase` may be outside the range from 0 to 1.
FootPose FootAt(const BodyMeasures& measures, const Gait& gait, float side, float phase) {
    // The left foot is half a cycle behind the right one.
    phase += side < 0 ? 0.5f : 0.0f;
    phase -= std::floor(phase);

    FootPose foot = phase < gait.standing
                        ? StancePose(measures, gait, phase / gait.standing)
                        : SwingPose(measures, gait, (phase - gait.standing) / (1 - gait.standing));
    foot.ankle.x = measures.ankle.x * 0.66f * side;  // closer to the middle than at rest
    return foot;
}

/// Returns the greatest height of the hips at which both legs are long enough to reach the feet.
float HighestHips(const BodyMeasures& measures, const Gait& gait, float phase) {
    // The legs always stay slightly bent.
    const float legLength =
        (Distance(measures.leg, measures.knee) + Distance(measures.knee, measures.ankle)) * 0.985f;
    constexpr float LeastHeightSquared = 0.04f;  // for feet that are out of reach
    float highest = measures.hips - gait.crouch;
    for (const float side : {-1.0f, 1.0f}) {
        const FootPose foot = FootAt(measures, gait, side, phase);
        const float horizontal = std::hypot(foot.ankle.z, foot.ankle.x - measures.leg.x * side);
        const float legHeight =
            std::sqrt(std::max(legLength * legLength - horizontal * horizontal, LeastHeightSquared));
        // The leg begins at the joint `measures.leg`, which is a little lower than the hips.
        highest = std::min(highest, foot.ankle.y + legHeight + measures.hips - measures.leg.y);
    }
    return highest;
}

/// Returns the height of the hips. To avoid jerks, this is the average of HighestHips() over a fifth of the
/// cycle. It is at most 4 mm more than HighestHips() at `phase`: by that much, the bent legs can stretch.
float HipHeight(const BodyMeasures& measures, const Gait& gait, float phase) {
    constexpr int Count = 9;
    float sum = 0;
    for (int i = 0; i < Count; ++i) {
        const float offset = 0.025f * (i - Count / 2);
        sum += HighestHips(measures, gait, phase + offset);
    }
    return std::min(sum / Count, HighestHips(measures, gait, phase) + 0.004f);
}

}  // namespace

/// Poses an arm that hangs from the shoulder. `side` is 1 for the right arm and -1 for the left one.
void PoseArm(Rig& rig, float side, const ArmPose& pose) {
    // Returns the direction of a bone that hangs down, but is turned forward by `degrees` and points away
    // from the body by `aside`.
    const auto direction = [&](float degrees, float aside) {
        const float angle = degrees * engine::DegreesToRadians;
        return Vector3{aside * side, -std::cos(angle), std::sin(angle)};
    };
    const std::string prefix = side < 0 ? "left_" : "right_";
    rig.Aim(prefix + "upper_arm", prefix + "lower_arm", direction(pose.swing, pose.out));
    rig.Aim(prefix + "lower_arm", prefix + "hand", direction(pose.swing + pose.bend, pose.out * 0.3f));

    // Let the hand continue the line of the forearm, with its palm towards the body and its back outwards.
    // RotateHand() expects the directions of a right hand, so mirror those of the left arm.
    const Vector3 forearm = rig.JointPosition(prefix + "hand") - rig.JointPosition(prefix + "lower_arm");
    const Vector3 fingers{forearm.x * side, forearm.y, forearm.z};
    constexpr Vector3 BackOfHand{1, 0.1f, 0.2f};
    rig.RotateHand(side, fingers, BackOfHand);
    rig.CurlFingers(side, pose.curl);
}

/// Poses the rig for a moment of walking or running. `phase` runs from 0 to 1 during a cycle of two steps.
void PoseGait(Rig& rig, const BodyMeasures& measures, const Gait& gait, float phase) {
    rig.Reset();
    // The right foot touches down at phase 0 and carries the weight during the first half of the cycle.
    const float weightOnRight = std::sin(FullTurn * (phase + 0.06f));  // from -1 to 1
    const float rightLegAhead = std::cos(FullTurn * (phase - 0.02f));  // from -1 to 1
    const float running = gait.armBend / 90;                           // 0.2 for Walking, 0.9 for Running

    rig.MoveHips({0.020f * weightOnRight * (1 - running * 0.5f), HipHeight(measures, gait, phase), -0.004f});
    // Each bone leans forward, twists and tilts sideways. Spine and chest twist against the hips, so the
    // shoulders swing against the legs.
    rig.Turn("hips", {gait.lean * 0.4f, -gait.twist * rightLegAhead, 3.0f * weightOnRight});
    rig.Turn("spine", {gait.lean * 0.3f, gait.twist * 0.7f * rightLegAhead, -2.0f * weightOnRight});
    rig.Turn("chest", {gait.lean * 0.3f, gait.twist * 1.1f * rightLegAhead, -1.5f * weightOnRight});
    rig.SetWorldRotation("head", Quaternion::Euler({2 + 1.5f * std::sin(FullTurn * 2 * phase), 0, 0}));

    for (const float side : {-1.0f, 1.0f}) {
        const FootPose foot = FootAt(measures, gait, side, phase);
        const std::string prefix = side < 0 ? "left_" : "right_";
        const Vector3 kneeDirection{0.10f * side, 0, 1};
        rig.MoveFoot(side, foot.ankle, kneeDirection);
        rig.SetWorldRotation(prefix + "foot", Quaternion::Euler({foot.pitch, 5 * side, 0}));
        rig.Turn(prefix + "toes", {-foot.toes * 0.9f, 0, 0});
        // Each arm swings with the opposite leg.
        const float swing = -side * rightLegAhead;
        PoseArm(rig, side,
                {.swing = gait.armSwing * swing + 4 - 8 * running,
                 .bend = gait.armBend * (1 + 0.14f * swing),
                 .out = 0.17f + 0.06f * running,
                 .curl = 14 + 30 * running});
    }
}

}  // namespace content
