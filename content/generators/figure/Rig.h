#pragma once

#include "content/generators/figure/Skeleton.h"

namespace content {

/// In radians; movements are waves.
constexpr float FullTurn = 6.2831853f;

/// A skeleton in a pose. All turns are told in the figure's axes.
///
/// Work from the hips outwards: a bone moves with its parents as they stand at that moment.
class Rig {
public:
    /// A pose by itself: where the hips are, and the turn of each bone against its parent. At rest no bone is
    /// turned.
    struct State {
        Vector3 hips;
        std::vector<Quaternion> turns;
    };

    explicit Rig(const Build& build, const Skeleton& skeleton);

    const State& Pose() const { return m_pose; }
    void Pose(const State& pose) { m_pose = pose; }

    void Reset();
    void MoveHips(Vector3 to) { m_pose.hips = to; }
    /// Turns a bone against its parent, on top of what it has.
    void Turn(std::string_view bone, Vector3 degrees);
    /// Turns a limb until it points in a direction, without twisting it.
    void Aim(std::string_view bone, std::string_view next, Vector3 direction);
    /// Gives a bone this turn in the figure's space, whatever its parents do.
    void Hold(std::string_view bone, const Quaternion& turned);
    /// Bends a leg so that the ankle gets to a place, the knee pointing to `knee`. 1 is the right side.
    void Reach(float side, Vector3 ankle, Vector3 knee) {
        Bend(side, "upper_leg", "lower_leg", "foot", ankle, knee);
    }
    /// The same with an arm.
    void ReachHand(float side, Vector3 wrist, Vector3 elbow) {
        Bend(side, "upper_arm", "lower_arm", "hand", wrist, elbow);
    }
    /// Turns a hand until its fingers and its back point there, by a share from 0 to 1. Both are told for the
    /// right hand; the left one mirrors it.
    void HoldHand(float side, Vector3 fingers, Vector3 back, float share = 1);
    /// Bends all fingers of a hand by so many degrees a joint.
    void Curl(float side, float degrees);

    Vector3 Place(std::string_view bone) const;

private:
    void Bend(float side, const char* upper, const char* lower, const char* end, Vector3 place,
              Vector3 joint);
    Quaternion World(int bone) const;
    Vector3 Place(int bone) const;

    const Build& m_build;
    const Skeleton& m_skeleton;
    State m_pose;
};

}  // namespace content
