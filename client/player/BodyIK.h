#pragma once

#include <array>
#include <optional>

#include "client/core/objects/NetworkAvatar.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Poses an avatar's body so that it follows the tracked head and hands of a player with a headset.
///
/// Add it to the object of a NetworkAvatar. The body follows the avatar's anchors for head and hands. The
/// spine leans and turns between head and hips, and the hips sink when the head does. A foot stays in place
/// until the body has moved away or turned, and then takes a step.
///
/// Runs after the animator and replaces its pose, except for the fingers. While the avatar is carried, for
/// example by a vehicle (see PlatformMotion), the legs keep the animator's pose as well. Disable the
/// component while the avatar sits. The body is scaled to the player's height, so that its feet stand on the
/// ground.
///
/// The bones must have the names that FindBones() looks for. While no bone is rotated, the body must stand
/// upright and face forward.
class BodyIK : public engine::Component {
public:
    /// A movement that isn't made by the avatar's own steps, for example a ride on a vehicle: a rotation by
    /// `turn` about the point `pivot`, then a shift by `way`. All are in world space.
    struct PlatformMotion {
        engine::Vector3 way;
        engine::Quaternion turn;
        engine::Vector3 pivot;
    };

    /// Eye height of a standing player, in metres. If the player's eyes are lower, the avatar bends; if they
    /// are higher, its body grows.
    static constexpr float StandingEyes = 1.6f;

    /// Parent of all the body's bones, at ground level.
    engine::Ref<engine::Transform> root;

    /// Moves the body along with a vehicle or something else that carries it. Meanwhile, the animator poses
    /// its legs.
    void AddPlatformMotion(const PlatformMotion& motion);
    /// Returns the motion that was last passed to AddPlatformMotion().
    const PlatformMotion& Motion() const { return m_motion; }

    /// Spreads the turns of other players over several frames, since the server reports them only twice a
    /// second. `degreesLeft`: degrees that the body still has to turn. Returns the degrees that are left
    /// after `seconds`.
    static float EaseTurn(float degreesLeft, float seconds);

    void OnAfterFrame() override;
    void OnDisabled() override { ResetBones(); }

    BOOST_DESCRIBE_CLASS(BodyIK, (engine::Component), (root), (), ())

private:
    // In the rest of this class, positions and rotations are relative to `root`, unless a comment says
    // otherwise. Positions are in metres: the scale of `root` doesn't apply to them.

    struct Bone {
        engine::Ref<engine::Transform> transform;
        /// Position relative to the parent joint, in the unscaled model.
        engine::Vector3 offset;
        engine::Vector3 position;
        engine::Quaternion rotation;
    };
    struct Pose {
        engine::Vector3 position;
        engine::Quaternion rotation;
    };
    struct Arm {
        Bone shoulder, upper, lower, hand;
        /// Both in the local space of the hand's bone. `palm`: offset from the wrist to the middle of the
        /// palm. `grip`: rotation of a controller that the hand holds. Its forward axis points along the
        /// fingers, and its up axis along the thumb.
        engine::Vector3 palm;
        engine::Quaternion grip;
    };
    struct Leg {
        Bone upper, lower, foot;
        /// The foot's position and rotation on the ground, in world space: `position` and `rotation` now,
        /// `stepStart` and `stepStartRotation` at the start of the current step.
        engine::Vector3 position, stepStart;
        engine::Quaternion rotation, stepStartRotation;
        /// Progress of the current step, from 0 to 1; std::nullopt while the foot stands.
        std::optional<float> stepProgress;
        /// The ankle in the animator's pose.
        Pose animatedAnkle;
        /// Distance from the ankle forward to the toe joint, in the unscaled model.
        float toeDistance = 0;
    };
    /// How far the upper body leans forward and to the right, in degrees.
    struct Lean {
        float forward, right;
    };

    bool FindBody();
    void FindBones();
    void FindTrunk();
    void FindArm(Arm& arm, const std::string& prefix);
    void FindLeg(Leg& leg, const std::string& prefix);
    Bone FindBone(const std::string& name);
    void ResetBones();
    /// Returns whether the body hasn't been posed since the component was enabled or `root` was changed.
    bool IsFirstPose() const { return m_hipFacing.SquaredLength() == 0; }
    void FollowRoot(float seconds);
    void UpdateAnimatorShare(float seconds);
    void ReadAnimatorPose();
    Pose PoseOf(const engine::Transform& anchor) const;
    Pose SmoothedPose(const engine::Transform& anchor) const;
    void ScaleToEyeHeight(float trackedHeight, float seconds);

    void TurnHips(const engine::Quaternion& head, float seconds);
    Lean ChooseLean(const engine::Quaternion& headRotation, engine::Vector3 headJoint) const;
    void BendSpine(const Pose& eyes);
    void BendArm(size_t side, const engine::Ref<engine::Transform>& anchor);
    std::optional<Pose> TrackedWrist(const Arm& arm, const engine::Ref<engine::Transform>& anchor) const;
    engine::Quaternion UprightChest() const;
    void PoseShoulder(Arm& arm, engine::Vector3 reach) const;
    void BendElbow(size_t side, engine::Vector3 wrist, const engine::Quaternion* hand);
    void StepFeet(float seconds);
    void MeasureVelocity(float seconds);
    float MoveFoot(size_t side, float seconds);
    void ContinueStep(Leg& leg, const Pose& home, float seconds);
    void BendLeg(size_t side);
    Pose SteppingAnkle(const Leg& leg) const;
    void FollowAnimator(Leg& leg, Pose& ankle) const;
    /// Returns the distance from the parent's joint to the joint of `bone`, in metres.
    float LengthTo(const Bone& bone) const { return bone.offset.Length() * m_scale; }
    void PoseBone(Bone& bone, const Bone& above, const engine::Quaternion& rotation) const;

    engine::Vector3 GroundPoint() const;
    engine::Vector3 FootRestPosition(size_t side) const;
    engine::Quaternion FootRestRotation(size_t side) const;
    engine::Vector3 PointToWorld(engine::Vector3 point) const {
        return m_rootPosition + m_rootRotation * point;
    }
    engine::Vector3 PointToRoot(engine::Vector3 point) const {
        return m_rootRotation.Inverse() * (point - m_rootPosition);
    }

    engine::Ref<NetworkAvatar> m_avatar;
    /// The value of `root` in the last call of FindBones(). If `root` changes, the bones are searched again.
    engine::Ref<engine::Transform> m_searchedRoot;
    bool m_hasAllBones = false;
    Bone m_hips, m_spine, m_chest, m_neck, m_head;
    /// Indices of the next two arrays, and values of parameters named `side`.
    static constexpr size_t Left = 0, Right = 1;
    std::array<Arm, 2> m_arms;
    std::array<Leg, 2> m_legs;
    /// Measured on the unscaled model. `m_eyeOffset`: offset from the head's joint to the point between the
    /// eyes. The other three: heights of eyes, hips and ankles above the ground while the body stands.
    engine::Vector3 m_eyeOffset;
    float m_modelEyeHeight = 0, m_hipHeight = 0, m_ankleHeight = 0;

    /// The user's eye height, to which the body is scaled; see ScaleToEyeHeight().
    float m_userEyeHeight = StandingEyes;
    /// Scale of the body relative to its model.
    float m_scale = 1;
    /// Position and rotation of `root` in this frame, in world space.
    engine::Vector3 m_rootPosition;
    engine::Quaternion m_rootRotation;
    /// Degrees by which the body still lags behind the rotation of `root`; see EaseTurn(). Always 0 for the
    /// user's own avatar.
    float m_turnLag = 0;
    /// Direction that the hips face, in world space. Zero before the first frame and while disabled.
    engine::Vector3 m_hipFacing;
    /// Yaw angles in degrees. `m_hipHeading`: direction of the hips relative to `root`. `m_neckTwist`:
    /// direction of the head relative to the hips.
    float m_hipHeading = 0, m_neckTwist = 0;

    PlatformMotion m_motion;
    /// `m_carriedSecondsLeft`: seconds for which the avatar still counts as carried (see PlatformMotion).
    /// `m_animatorShare`: share of the legs' pose that comes from the animator, from 0 to 1.
    float m_carriedSecondsLeft = 0, m_animatorShare = 0;
    /// How much higher the hips are in the animator's pose than in a standing body, in metres.
    float m_hipRise = 0;
    /// Seconds since a foot last completed a step.
    float m_secondsSinceStep = 1;
    /// Both in world space. `m_lastGroundPoint`: the point GroundPoint() in the last frame. `m_velocity`: the
    /// smoothed velocity of this point, in metres per second.
    engine::Vector3 m_lastGroundPoint, m_velocity;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
