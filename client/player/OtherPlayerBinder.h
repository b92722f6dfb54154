#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "client/player/BodyIK.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Watches somebody else's avatar, which NetworkPlayer moves, and tells the avatar when it walks and how
/// fast.
///
/// The world reports moves with gaps between them, so an avatar counts as walking until it has stood still
/// for 0.3 seconds. On a vehicle it isn't watched. Also gives the avatar a trigger that pointers can meet.
class OtherPlayerBinder : public engine::Component {
public:
    static constexpr float PLAYER_HEAD_HEIGHT = 1.6f;

    bool IfCheckPositionChanged = true;

    NetworkAvatar* networkAvatar();
    /// The own third-person camera's; none without one.
    engine::Maybe<engine::Transform> mainPlayerCameraTrans();
    bool Moving() const { return m_moving; }
    void SetMoving(bool value);
    /// Metres a second, as of the last steps.
    float Speed() const { return m_speed; }
    void SetSpeed(float value) { m_speed = value; }

    virtual bool CheckPositionEqual(engine::Vector3 a, engine::Vector3 b) const;
    /// Since the last step, relative to what it stands on.
    bool CheckPlayerLocalPosChanged() const;
    /// Puts the sign of a muted player above the avatar.
    void OnAvatarMutePinLoadComplete(engine::SceneObject* muteSign);
    void OnJumpEvent(bool isJumping);

    void OnStarted() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(OtherPlayerBinder, (engine::Component), (IfCheckPositionChanged), (), ())

protected:
    engine::Vector3 LastPosition, LastLocalPosition;

private:
    engine::Task<> Bind();
    void PlaceCollider();
    void NoteStep();
    void NoteRest();
    void StepLanding();

    engine::Ref<NetworkAvatar> m_avatar;
    engine::Ref<engine::Transform> _mainPlayerCameraTrans;
    engine::Ref<engine::SceneObject> playerColliderObj, avatarMuteUIObject;
    bool m_moving = false;
    /// It moved in the last frame that was watched.
    bool m_stepped = false;
    bool m_jumping = false;
    float m_speed = 0;
    double m_lastStep = 0;
    /// Seconds until a rest counts as a stop.
    float m_restLeft = 0;
    /// Seconds until a landing is over; none when there was none.
    std::optional<float> m_landingLeft;
};

/// Of players on phones and desktops.
class OtherPlayerBinder_MobilePhone : public OtherPlayerBinder {
public:
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(OtherPlayerBinder_MobilePhone, (OtherPlayerBinder), (), (), ())
};

/// Of players with a headset: swaying on the spot is no walk, and all stand with their heads at one height,
/// wherever the headset is.
class OtherPlayerBinder_VR : public OtherPlayerBinder {
public:
    /// The one on the avatar's object, unless another one is set before the start.
    engine::Ref<BodyIK> AvatarIK;

    bool CheckPositionEqual(engine::Vector3 a, engine::Vector3 b) const override;
    void OnStarted() override;
    void OnFrame() override;
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(OtherPlayerBinder_VR, (OtherPlayerBinder), (AvatarIK), (), ())

private:
    /// In the last frame.
    engine::Vector3 m_place;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
