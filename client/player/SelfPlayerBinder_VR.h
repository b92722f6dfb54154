#pragma once

#include "client/core/objects/NetworkPlayer.h"
#include "client/player/BodyIK.h"
#include "client/player/rig/MotionController.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Ties the own avatar to the rig with a headset: its head and hands follow the user's, and the world hears
/// of them and of the rig's place in even steps.
///
/// On the rig's object, as SelfPlayerBinder_MobilePhone is.
class SelfPlayerBinder_VR : public engine::Component {
public:
    /// Seconds from one to the next.
    float UpdatePoseInterval = 0.5f;

    void UpdatePose();

    void OnEnabled() override;
    void OnStarted() override;
    void OnFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(SelfPlayerBinder_VR, (engine::Component), (UpdatePoseInterval), (), ())

private:
    void TakeRigAlong() const;
    engine::Task<> UpdatePoses();

    std::shared_ptr<NetworkPlayer> Me;
    engine::Ref<NetworkAvatar> avatar;
    engine::Ref<APPFramework::InputSDK::MotionController> MotionCtrl;
    engine::Ref<BodyIK> AvatarIK;
    /// The rig moved or turned since the last one. At first, too: whoever comes back stands where they stood,
    /// and the world has put them somewhere else.
    bool needSendMove = true;
    engine::Vector3 lastWorldPosition;
    engine::Quaternion lastWorldRotation;
    /// Where the head was in the last frame.
    engine::Vector3 m_head;
    engine::TaskHandle m_poses;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
