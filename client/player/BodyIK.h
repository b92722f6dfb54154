#pragma once

#include <array>
#include <optional>

#include "client/core/objects/NetworkAvatar.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Bends an avatar's body after the head and hands of a player with a headset.
///
/// Beside the NetworkAvatar, whose anchors it follows. The spine leans and turns between head and hips, the
/// hips go down with the head, and the feet stay where they stand until the body has moved on or turned;
/// then they step after. It works behind the animator and leaves it the fingers, and the legs of those who
/// are carried along; whoever sits has it disabled. The body is made as tall as its user, so that its feet
/// stand on the ground.
///
/// Knows bodies whose bones have the names of the shipped people's, and that stand upright, facing forward,
/// when no bone is turned.
class BodyIK : public engine::Component {
public:
    /// What the body moved without taking a step.
    struct PlatformMotion {
        engine::Vector3 way;
        engine::Quaternion turn;
        engine::Vector3 pivot;
    };

    /// How high the eyes of somebody who stands are, in metres. Whoever is smaller is taken for bent; a
    /// taller one gets a taller body.
    static constexpr float StandingEyes = 1.6f;

    /// What the bones hang on; it stands on the ground.
    engine::Ref<engine::Transform> root;

    void AddPlatformMotion(const PlatformMotion& motion);
    /// The last one.
    const PlatformMotion& Motion() const { return m_motion; }

    /// The world turns others at once, and their bodies follow: of so many degrees that they are behind, the
    /// rest after `seconds`.
    static float Settle(float behind, float seconds);

    void OnAfterFrame() override;
    void OnDisabled() override { LetGo(); }

    BOOST_DESCRIBE_CLASS(BodyIK, (engine::Component), (root), (), ())

private:
    // All places and turns are the root's, in metres, unless they are said to be the world's.

    struct Bone {
        engine::Ref<engine::Transform> transform;
        /// From the joint above it, in the model's own size.
        engine::Vector3 offset;
        engine::Vector3 place;
        engine::Quaternion turn;
    };
    struct Arm {
        Bone shoulder, upper, lower, hand;
        /// From the wrist to the middle of the palm, and how the hand lies on what it holds: fingers forward,
        /// thumb up.
        engine::Vector3 palm;
        engine::Quaternion grip;
    };
    struct Leg {
        Bone upper, lower, foot;
        /// In the world, on the ground; `from` is where its step began.
        engine::Vector3 stands, from;
        engine::Quaternion faces, facedFrom;
        /// The part of its step that is done; none while it stands.
        std::optional<float> step;
        /// The ankle as the animator has it.
        engine::Vector3 shown;
        engine::Quaternion shownTurn;
        /// From the ankle forward.
        float toes = 0;
    };
    struct Pose {
        engine::Vector3 place;
        engine::Quaternion turn;
    };

    bool IsReady();
    void FindBones();
    void LetGo();
    void Look(float seconds);
    Pose PoseOf(const engine::Transform& anchor) const;
    /// Of the head or a hand, as far as others have turned.
    Pose Tracked(const engine::Transform& anchor) const;
    void GrowTo(float eyes, float seconds);

    void TurnAfter(const engine::Quaternion& head, float seconds);
    void BendSpine(const Pose& eyes);
    void BendArm(size_t side, const engine::Ref<engine::Transform>& anchor);
    void StepAfter(float seconds);
    void BendLeg(size_t side);
    void Put(Bone& bone, const Bone& above, const engine::Quaternion& turn) const;

    /// Under the body's weight, on the ground.
    engine::Vector3 Middle() const;
    engine::Vector3 HomeOf(size_t side) const;
    engine::Quaternion HomeTurn(size_t side) const;
    engine::Vector3 InWorld(engine::Vector3 place) const { return m_rootPlace + m_rootTurn * place; }
    engine::Vector3 InRoot(engine::Vector3 place) const {
        return m_rootTurn.Inverse() * (place - m_rootPlace);
    }

    engine::Ref<NetworkAvatar> m_avatar;
    /// Whose bones these are.
    engine::Ref<engine::Transform> m_known;
    Bone m_hips, m_spine, m_chest, m_neck, m_head;
    /// The left one first.
    std::array<Arm, 2> m_arms;
    std::array<Leg, 2> m_legs;
    /// In the model's own size: from the head's joint to between the eyes, and heights of a standing body.
    engine::Vector3 m_eyes;
    float m_eyeHeight = 0, m_hipHeight = 0, m_ankleHeight = 0;

    float m_userEyes = StandingEyes;
    /// The body's size against the model's.
    float m_size = 1;
    engine::Vector3 m_rootPlace;
    engine::Quaternion m_rootTurn;
    /// Degrees that head and hands still are from where the root has turned.
    float m_behind = 0;
    /// Where the hips face, in the world; none before the first frame.
    engine::Vector3 m_facing;
    /// The same in degrees, and how much further the head is turned.
    float m_heading = 0, m_twist = 0;

    PlatformMotion m_motion;
    /// Seconds for which it still counts as carried, and the share of its legs that the animator has.
    float m_carriedFor = 0, m_carried = 0;
    /// How much higher the animator has the hips.
    float m_bob = 0;
    float m_sinceStep = 1;
    /// The body's middle in the last frame, and metres a second; in the world.
    engine::Vector3 m_middle, m_speed;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
