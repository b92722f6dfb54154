#include "content/generators/figure/Gait.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Field.h"

namespace content {

namespace {

/// One foot at a moment of the cycle, seen from the middle of the figure.
struct Foothold {
    Vector3 ankle;
    float pitch;  // degrees, toes down
    float toes;   // degrees by which the toes bend up
};

/// On the ground: the heel comes first, and at the end the foot rolls over its ball.
Foothold Standing(const Build& build, const Gait& gait, float t) {
    const float roll = -16 * (1 - engine::Clamp01(t / 0.14f));
    const float rise = gait.heelUp * std::pow(engine::Clamp01((t - 0.42f) / 0.58f), 1.7f);
    const float pivot = roll < 0 ? -0.045f : build.foot * 0.62f;  // before the ankle
    const Vector3 turned = Quaternion::Euler({roll + rise, 0, 0}) * Vector3{0, build.ankle.y, -pivot};
    const float ground = gait.front - gait.speed * gait.seconds * gait.standing * t;
    return {{0, turned.y, ground + pivot + turned.z}, roll + rise, rise};
}

/// In the air: it leaves and meets the ground with nearly the ground's own speed.
Foothold Swinging(const Build& build, const Gait& gait, float t) {
    const Foothold off = Standing(build, gait, 1), on = Standing(build, gait, 0);
    const float drift = -gait.speed * gait.seconds * (1 - gait.standing) * 0.5f;
    const float t2 = t * t, t3 = t2 * t;
    Foothold foot;
    foot.ankle.z =
        off.ankle.z * (2 * t3 - 3 * t2 + 1) + on.ankle.z * (3 * t2 - 2 * t3) + drift * (2 * t3 - 3 * t2 + t);
    const float lift = gait.lift * std::pow(std::sin(FullTurn * 0.5f * std::pow(t, 0.72f)), 1.4f);
    foot.ankle.y = Lerp(off.ankle.y, on.ankle.y, Step(0, 1, t)) + lift;
    foot.pitch = Lerp(off.pitch, on.pitch, Step(0.05f, 0.95f, t)) +
                 14 * std::sin(FullTurn * 0.5f * std::min(t * 2.2f, 1.0f));
    foot.toes = off.toes * (1 - Step(0, 0.35f, t));
    return foot;
}

Foothold FootAt(const Build& build, const Gait& gait, float side, float phase) {
    phase += side < 0 ? 0.5f : 0.0f;
    phase -= std::floor(phase);
    Foothold foot = phase < gait.standing
                        ? Standing(build, gait, phase / gait.standing)
                        : Swinging(build, gait, (phase - gait.standing) / (1 - gait.standing));
    foot.ankle.x = build.ankle.x * 0.66f * side;
    return foot;
}

/// How high the hips may be for both feet to get where they should.
float HighestHips(const Build& build, const Gait& gait, float phase) {
    const float leg = (Distance(build.leg, build.knee) + Distance(build.knee, build.ankle)) * 0.985f;
    float highest = build.hips - gait.crouch;
    for (const float side : {-1.0f, 1.0f}) {
        const Foothold foot = FootAt(build, gait, side, phase);
        const float away = std::hypot(foot.ankle.z, foot.ankle.x - build.leg.x * side);
        const float reach = std::sqrt(std::max(leg * leg - away * away, 0.04f));
        highest = std::min(highest, foot.ankle.y + reach + build.hips - build.leg.y);
    }
    return highest;
}

/// The same without jerks: the mean over a fifth of the cycle, held below the limit at each moment.
float HipsAt(const Build& build, const Gait& gait, float phase) {
    float sum = 0;
    constexpr int Count = 9;
    for (int i = 0; i < Count; ++i) sum += HighestHips(build, gait, phase + 0.025f * (i - Count / 2));
    return std::min(sum / Count, HighestHips(build, gait, phase) + 0.004f);
}

}  // namespace

void SwingArm(Rig& rig, float side, float swing, float bend, float out, float curl) {
    const auto towards = [&](float degrees, float aside) {
        const float angle = degrees * engine::DegreesToRadians;
        return Vector3{aside * side, -std::cos(angle), std::sin(angle)};
    };
    const std::string arm = side < 0 ? "left_" : "right_";
    rig.Aim(arm + "upper_arm", arm + "lower_arm", towards(swing, out));
    rig.Aim(arm + "lower_arm", arm + "hand", towards(swing + bend, out * 0.3f));
    // The thumb is before the palm or above it, which looks at the body.
    const Vector3 along = rig.Place(arm + "hand") - rig.Place(arm + "lower_arm");
    rig.HoldHand(side, {along.x * side, along.y, along.z}, {1, 0.1f, 0.2f});
    rig.Curl(side, curl);
}

void PoseGait(Rig& rig, const Build& build, const Gait& gait, float phase) {
    rig.Reset();
    // The right foot comes down at 0 and carries the weight through the first half.
    const float beat = std::sin(FullTurn * (phase + 0.06f)), forward = std::cos(FullTurn * (phase - 0.02f));
    const float run = gait.armBend / 90;
    rig.MoveHips({0.020f * beat * (1 - run * 0.5f), HipsAt(build, gait, phase), -0.004f});
    rig.Turn("hips", {gait.lean * 0.4f, -gait.twist * forward, 3.0f * beat});
    rig.Turn("spine", {gait.lean * 0.3f, gait.twist * 0.7f * forward, -2.0f * beat});
    rig.Turn("chest", {gait.lean * 0.3f, gait.twist * 1.1f * forward, -1.5f * beat});
    rig.Hold("head", Quaternion::Euler({2 + 1.5f * std::sin(FullTurn * 2 * phase), 0, 0}));

    for (const float side : {-1.0f, 1.0f}) {
        const Foothold foot = FootAt(build, gait, side, phase);
        const std::string leg = side < 0 ? "left_" : "right_";
        rig.Reach(side, foot.ankle, {0.10f * side, 0, 1});
        rig.Hold(leg + "foot", Quaternion::Euler({foot.pitch, 5 * side, 0}));
        rig.Turn(leg + "toes", {-foot.toes * 0.9f, 0, 0});
        // Each arm goes with the other side's leg.
        const float swing = -side * forward;
        SwingArm(rig, side, gait.armSwing * swing + 4 - 8 * run, gait.armBend * (1 + 0.14f * swing),
                 0.17f + 0.06f * run, 14 + 30 * run);
    }
}

}  // namespace content
