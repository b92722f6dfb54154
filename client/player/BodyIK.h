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

    void AddPlatformMotion(const PlatformMotion& motion);
    /// Returns the motion that was last passed to AddPlatformMotion().
    const PlatformMotion& Motion() const { return m_motion; }

    /// Spreads the turns of other players over several frames, since the server reports them only twice a
    /// second. `behind`: degrees that the body still has to turn. Returns the degrees that are left after
    /// `seconds`.
    static float EaseTurn(float behind, float seconds);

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
        engine::Vector3 place;
        engine::Quaternion turn;
    };
    struct Arm {
        Bone shoulder, upper, lower, hand;
        /// Both in the local space of the hand's bone. `palm`: offset from the wrist to the middle of the
        /// palm. `grip`: rotation whose forward axis points along the fingers, and whose up axis points along
        /// the thumb.
        engine::Vector3 palm;
        engine::Quaternion grip;
    };
    struct Leg {
        Bone upper, lower, foot;
        /// The foot's position and rotation on the ground, in world space: `position` and `rotation` now,
        /// `from` and `facedFrom` at the start of the current step.
        engine::Vector3 position, from;
        engine::Quaternion rotation, facedFrom;
        /// Progress of the current step, from 0 to 1; std::nullopt while the foot stands.
        std::optional<float> step;
        /// Position and rotation of the ankle in the animator's pose.
        engine::Vector3 animatedAnkle;
        engine::Quaternion animatedTurn;
        /// Distance from the ankle forward to the toe joint, in the unscaled model.
        float toes = 0;
    };
    struct Pose {
        engine::Vector3 place;
        engine::Quaternion turn;
    };

    bool IsReady();
    void FindBones();
    void ResetBones();
    void ReadPose(float seconds);
    Pose PoseOf(const engine::Transform& anchor) const;
    /// Returns the pose of `anchor`, which is the tracked head or a hand. The pose is turned by `m_behind`
    /// degrees about the vertical axis, so that other players' bodies turn smoothly.
    Pose SmoothedPose(const engine::Transform& anchor) const;
    void ScaleToEyeHeight(float eyes, float seconds);

    void TurnHips(const engine::Quaternion& head, float seconds);
    void BendSpine(const Pose& eyes);
    void BendArm(size_t side, const engine::Ref<engine::Transform>& anchor);
    void StepFeet(float seconds);
    void BendLeg(size_t side);
    void PoseBone(Bone& bone, const Bone& above, const engine::Quaternion& turn) const;

    /// Returns the point on the ground below the body's centre of mass.
    engine::Vector3 GroundPoint() const;
    engine::Vector3 FootRestPosition(size_t side) const;
    engine::Quaternion FootRestRotation(size_t side) const;
    engine::Vector3 PointToWorld(engine::Vector3 place) const { return m_rootPlace + m_rootTurn * place; }
    engine::Vector3 PointToRoot(engine::Vector3 place) const {
        return m_rootTurn.Inverse() * (place - m_rootPlace);
    }

    engine::Ref<NetworkAvatar> m_avatar;
    /// The value of `root` in the last call of FindBones(). If `root` changes, the bones are searched again.
    engine::Ref<engine::Transform> m_known;
    Bone m_hips, m_spine, m_chest, m_neck, m_head;
    /// The next two arrays have the left side at index 0 and the right side at index 1.
    std::array<Arm, 2> m_arms;
    std::array<Leg, 2> m_legs;
    /// Measured on the unscaled model. `m_eyes`: offset from the head's joint to the point between the eyes.
    /// The other three: heights of eyes, hips and ankles above the ground while the body stands.
    engine::Vector3 m_eyes;
    float m_eyeHeight = 0, m_hipHeight = 0, m_ankleHeight = 0;

    float m_userEyes = StandingEyes;
    /// Scale of the body relative to its model.
    float m_size = 1;
    engine::Vector3 m_rootPlace;
    engine::Quaternion m_rootTurn;
    /// Degrees by which the body still lags behind the rotation of `root`; see EaseTurn(). Always 0 for the
    /// user's own avatar.
    float m_behind = 0;
    /// Direction that the hips face, in world space. Zero before the first frame and while disabled.
    engine::Vector3 m_facing;
    /// Yaw angles in degrees. `m_heading`: direction of the hips relative to `root`. `m_twist`: direction of
    /// the head relative to the hips.
    float m_heading = 0, m_twist = 0;

    PlatformMotion m_motion;
    /// `m_carriedFor`: seconds for which the avatar still counts as carried (see PlatformMotion).
    /// `m_carried`: share of the legs' pose that comes from the animator, from 0 to 1.
    float m_carriedFor = 0, m_carried = 0;
    /// How much higher the hips are in the animator's pose than in a standing body, in metres.
    float m_bob = 0;
    float m_sinceStep = 1;
    /// Both in world space. `m_middle`: the point GroundPoint() in the last frame. `m_speed`: the smoothed
    /// velocity of this point, in metres per second.
    engine::Vector3 m_middle, m_speed;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
