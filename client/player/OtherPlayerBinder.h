#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "client/player/BodyIK.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Detects when another player's avatar starts and stops walking, and how fast it walks. Notifies the avatar,
/// which plays the animations. NetworkPlayer moves the avatar.
///
/// The server reports moves with gaps between them, so an avatar counts as walking until it has stood still
/// for 0.3 seconds. Avatars on a vehicle aren't watched. Also adds a trigger collider to the avatar, so that
/// pointers can hit it.
class OtherPlayerBinder : public engine::Component {
public:
    static constexpr float PLAYER_HEAD_HEIGHT = 1.6f;

    /// If false, the avatar isn't watched, and neither starts nor stops walking by itself.
    bool IfCheckPositionChanged = true;

    NetworkAvatar* networkAvatar();
    /// Returns the transform of the user's third-person camera, or null if there is none. The client itself
    /// doesn't call this.
    engine::Maybe<engine::Transform> mainPlayerCameraTrans();
    bool Moving() const { return m_moving; }
    void SetMoving(bool value);
    /// Returns the speed of the last movement, in metres per second.
    float Speed() const { return m_speed; }
    void SetSpeed(float value) { m_speed = value; }

    virtual bool CheckPositionEqual(engine::Vector3 a, engine::Vector3 b) const;
    /// Returns whether the avatar's local position has changed since the last frame in which it walked.
    bool CheckPlayerLocalPosChanged() const;
    /// Puts `muteSign`, which shows that the player is muted, above the avatar.
    void OnAvatarMutePinLoadComplete(engine::SceneObject* muteSign);
    void OnJumpEvent(bool isJumping);

    void OnStarted() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(OtherPlayerBinder, (engine::Component), (IfCheckPositionChanged), (), ())

protected:
    engine::Vector3 LastPosition, LastLocalPosition;

private:
    engine::Task<> BindAvatar();
    void PlaceCollider();
    void UpdateWhileMoving();
    void UpdateWhileResting();
    void UpdateLanding();

    engine::Ref<NetworkAvatar> m_avatar;
    engine::Ref<engine::Transform> m_cameraTransform;
    engine::Ref<engine::SceneObject> m_colliderObject, m_muteSign;
    bool m_moving = false;
    /// Whether the avatar moved in the last frame that was checked. Frames on a vehicle aren't checked.
    bool m_movedLastFrame = false;
    bool m_jumping = false;
    float m_speed = 0;
    /// Time of the last frame in which the avatar moved, in seconds.
    double m_lastMoveTime = 0;
    /// Remaining seconds for which an avatar that has stopped moving still counts as walking.
    float m_secondsUntilStop = 0;
    /// Seconds until the landing after a jump is over; std::nullopt if the avatar isn't landing.
    std::optional<float> m_landingSecondsLeft;
};

/// The OtherPlayerBinder for players on phones and desktops. Disables the avatar's BodyIK, since these
/// devices don't track head and hands.
class OtherPlayerBinder_MobilePhone : public OtherPlayerBinder {
public:
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(OtherPlayerBinder_MobilePhone, (OtherPlayerBinder), (), (), ())
};

/// The OtherPlayerBinder for players with a headset. Doesn't count swaying on the spot as walking. Keeps the
/// avatar's head at PLAYER_HEAD_HEIGHT, however high the player's headset is.
class OtherPlayerBinder_VR : public OtherPlayerBinder {
public:
    /// The component that poses the avatar's body. If null at the start, the BodyIK on this object is used.
    engine::Ref<BodyIK> AvatarIK;

    bool CheckPositionEqual(engine::Vector3 a, engine::Vector3 b) const override;
    void OnStarted() override;
    void OnFrame() override;
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(OtherPlayerBinder_VR, (OtherPlayerBinder), (AvatarIK), (), ())

private:
    /// The avatar's position in the last frame, in world space.
    engine::Vector3 m_lastFramePosition;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
