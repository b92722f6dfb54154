#pragma once

#include "client/core/objects/NetworkPlayer.h"
#include "client/player/BodyIK.h"
#include "client/player/control/PlayerJoystickController.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Connects the user's own avatar with the rig, the object that represents the user, on phones and desktops.
/// Makes the avatar walk when the topics of PlayerControlMessages say so, and sends its position to the
/// server.
///
/// Belongs on the rig's object. NetworkManager replaces the component when it creates a new local player.
///
/// When the player starts to walk, the position is sent at once. At the end of each SendPositionInterval,
/// it's sent twice: by DelaySyncTransform() and by UpdateTransform(). After the player has stopped, it's sent
/// a last time. Jumps are sent at once. While the player stands still, nothing is sent.
class SelfPlayerBinder_MobilePhone : public engine::Component {
public:
    /// Length of the interval for sending positions, in seconds. Shorter during a jump.
    double SendPositionInterval = LongInterval;

    engine::Maybe<PlayerJoystickController> Joy();
    bool Jumping() const { return m_jumping; }
    void SetJumping(bool value) { m_jumping = value; }
    /// Returns whether the player walks. False during a jump.
    bool Moving() const { return m_moving; }
    void SetMoving(bool value);

    /// Sends the rig's pose to the server if the pose has changed. If the last update was less than
    /// `SendPositionInterval` ago, waits for the end of this interval. If `walkAction` isn't None, a jump
    /// starts or ends: the pose is then sent at once, even if it hasn't changed.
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

        /// Compares exactly, unlike operator== of Vector3, which ignores small differences.
        bool operator==(const Pose& other) const;
    };

    void AttachAvatar();
    void FindAvatar();
    engine::Task<> SyncEveryFrame();
    void SendNow(const Pose& pose, EWalkAction walkAction);
    void SendLater(double seconds);
    engine::Task<> DelaySyncTransform();
    void StopOnVehicle(const engine::Transform& origin);
    void SendPose(const Pose& pose, EWalkAction walkAction);

    std::shared_ptr<NetworkPlayer> Me;
    engine::Ref<NetworkAvatar> MeAvatar;
    engine::Ref<APPFramework::InputSDK::Player> player;
    engine::Ref<BodyIK> AvatarIK;
    engine::Ref<PlayerJoystickController> m_joystickController;
    EWalkAction m_lastJumpAction{};
    bool m_jumping = false, m_moving = false;
    /// True if the user let go of the joystick during a jump. The avatar then stops walking when it lands.
    bool m_stopsOnLanding = false;
    double m_lastSendTime = 0;
    /// The last pose of the rig that was sent or is waiting to be sent.
    Pose m_lastPose;
    /// `m_poseOnVehicle`: the rig's pose relative to the vehicle that carries it. `m_vehicle`: this vehicle,
    /// or null if there is none.
    Pose m_poseOnVehicle;
    engine::Ref<engine::Transform> m_vehicle;
    engine::TaskHandle m_frameTask, m_delayedSend;
    /// Seconds until DelaySyncTransform() sends `m_lastPose`.
    double m_secondsUntilSend = 0;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
