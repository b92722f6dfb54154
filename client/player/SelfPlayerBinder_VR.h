#pragma once

#include "client/core/objects/NetworkPlayer.h"
#include "client/player/BodyIK.h"
#include "client/player/rig/MotionController.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Connects the user's own avatar with the rig, the object that represents the user, if the user has a
/// headset. The avatar's head and hands follow the headset and the controllers. Their poses and the rig's
/// position are regularly sent to the server.
///
/// Belongs on the rig's object, like SelfPlayerBinder_MobilePhone.
class SelfPlayerBinder_VR : public engine::Component {
public:
    /// Seconds between two updates that are sent to the server.
    float UpdatePoseInterval = 0.5f;

    /// Sends the rig's position to the server if it has changed, and the poses of head and hands.
    void UpdatePose();

    void OnEnabled() override;
    void OnStarted() override;
    void OnFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(SelfPlayerBinder_VR, (engine::Component), (UpdatePoseInterval), (), ())

private:
    void AttachAvatar(const APPFramework::InputSDK::Player& rig);
    void CheckMove();
    void CheckTurn();
    void MoveRigToUser() const;
    engine::Task<> UpdatePoses();

    std::shared_ptr<NetworkPlayer> Me;
    engine::Ref<NetworkAvatar> avatar;
    engine::Ref<APPFramework::InputSDK::MotionController> m_hands;
    engine::Ref<BodyIK> AvatarIK;
    /// Whether the next update to the server includes the rig's position. True if the rig has moved or turned
    /// since the last update. Also true at first, since this component may have been created again after a
    /// lost connection: the user still stands in the same place, but the server has put them somewhere else.
    bool m_hasUnsentMove = true;
    engine::Vector3 m_lastPosition;
    engine::Quaternion m_lastRotation;
    /// Position of the head in the last frame, in world space.
    engine::Vector3 m_lastHeadPosition;
    engine::TaskHandle m_poseTask;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
