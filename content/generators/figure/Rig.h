#pragma once

#include "content/generators/figure/Skeleton.h"

namespace content {

/// A full turn in radians, for movements that follow a sine.
constexpr float FullTurn = 6.2831853f;

/// A skeleton that can be posed. At rest, the axes of all bones point in the same directions as the figure's.
///
/// Pose the hips first, then work outwards: each function calculates with the current rotations of the bone's
/// parents.
class Rig {
public:
    /// A pose: the position of the hips, and the rotation of each bone relative to its parent. At rest, no
    /// bone is rotated.
    struct State {
        Vector3 hips;
        std::vector<Quaternion> turns;
    };

    explicit Rig(const BodyMeasures& measures, const Skeleton& skeleton);

    const State& Pose() const { return m_pose; }
    void Pose(const State& pose) { m_pose = pose; }

    void Reset();
    void MoveHips(Vector3 to) { m_pose.hips = to; }
    /// Rotates a bone relative to its parent, in addition to its current rotation.
    void Turn(std::string_view bone, Vector3 degrees);
    /// Rotates a bone so that the joint `next` lies in the given direction from it, without twisting the
    /// bone.
    void Aim(std::string_view bone, std::string_view next, Vector3 direction);
    /// Sets the rotation of a bone in the figure's space, whatever the rotation of its parents.
    void SetWorldRotation(std::string_view bone, const Quaternion& rotation);
    /// Bends a leg so that its ankle reaches a position. The knee points in the direction `knee`. `side` is 1
    /// for the right leg and -1 for the left one.
    void MoveFoot(float side, Vector3 ankle, Vector3 knee) {
        BendLimb(side, "upper_leg", "lower_leg", "foot", ankle, knee);
    }
    /// Bends an arm so that its wrist reaches a position. The elbow points in the direction `elbow`. `side`
    /// is 1 for the right arm and -1 for the left one.
    void MoveHand(float side, Vector3 wrist, Vector3 elbow) {
        BendLimb(side, "upper_arm", "lower_arm", "hand", wrist, elbow);
    }
    /// Rotates a hand so that its fingers point in the direction `fingers` and its back in the direction
    /// `back`. `share`: how far it rotates, from 0 (not at all) to 1 (completely). The directions are those
    /// for the right hand; for the left hand, they are mirrored.
    void RotateHand(float side, Vector3 fingers, Vector3 back, float share = 1);
    /// Bends all fingers of a hand by about `degrees` at each joint. `side` is 1 for the right hand and -1
    /// for the left one.
    void CurlFingers(float side, float degrees);

    Vector3 JointPosition(std::string_view bone) const;

private:
    void BendLimb(float side, const char* upper, const char* lower, const char* end, Vector3 position,
                  Vector3 middleDirection);
    void TurnFingerBone(float side, const std::string& bone, Vector3 axisInHand, float degrees);
    Quaternion WorldRotation(int bone) const;
    Vector3 JointPosition(int bone) const;

    const BodyMeasures& m_measures;
    const Skeleton& m_skeleton;
    State m_pose;
};

}  // namespace content
