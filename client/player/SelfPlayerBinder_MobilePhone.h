#pragma once

#include "client/core/objects/NetworkPlayer.h"
#include "client/player/BodyIK.h"
#include "client/player/control/PlayerJoystickController.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Ties the own avatar to the rig on phones and desktops: it walks as the joystick's topics say, and the
/// world hears where it is.
///
/// On the rig's object; the session adds one with each own player and takes it away before the next.
/// While it walks, a place goes out when it begins and then twice in each interval, the last one after it has
/// stopped; jumps go out at once. Who stands still sends nothing.
class SelfPlayerBinder_MobilePhone : public engine::Component {
public:
    /// Seconds between two places that are sent at once; shorter during a jump.
    double SendPositionInterval = LongInterval;

    engine::Maybe<PlayerJoystickController> Joy();
    bool Jumping() const { return m_jumping; }
    void SetJumping(bool value) { m_jumping = value; }
    /// What the avatar was told last.
    bool Moving() const { return _moving; }
    void SetMoving(bool value);

    /// Sends where the rig is, when that is news. With an action it is always sent, and at once.
    void UpdateTransform(EWalkAction walkAction);
    void SendJumpAction(EWalkAction walkAction);

    void OnMoveStart();
    void OnMoveStop();
    void PlayerJumpStart();
    void PlayerJumpEnd();

    void OnEnabled() override;
    void OnStarted() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(SelfPlayerBinder_MobilePhone, (engine::Component), (), (), ())

private:
    static constexpr double LongInterval = 0.2, ShortInterval = 0.1;

    struct Pose {
        engine::Vector3 position;
        engine::Quaternion rotation;

        /// Exactly, unlike vectors otherwise.
        bool operator==(const Pose& other) const;
    };

    engine::Task<> CheckPosition();
    engine::Task<> DelaySyncTransform();
    void WatchRide(const engine::Transform& origin);
    void SendPose(const Pose& pose, EWalkAction walkAction);

    std::shared_ptr<NetworkPlayer> Me;
    engine::Ref<NetworkAvatar> MeAvatar;
    engine::Ref<APPFramework::InputSDK::Player> player;
    engine::Ref<BodyIK> AvatarIK;
    engine::Ref<PlayerJoystickController> joy;
    EWalkAction curWalkAction{};
    bool m_jumping = false, _moving = false;
    /// The joystick was let go in the air.
    bool m_stopsOnLanding = false;
    double lastSendPositionTime = 0;
    /// As of the last time that it was news.
    Pose m_known;
    /// On what carries the rig, and what that is.
    Pose m_ride;
    engine::Ref<engine::Transform> lastParent;
    engine::TaskHandle cUpdatePosition, cDelaySyncTransform;
    /// Seconds until the delayed place goes out.
    double m_sendLeft = 0;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
