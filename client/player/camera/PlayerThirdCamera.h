#pragma once

#include "client/player/camera/TransparentControl.h"
#include "client/player/rig/Player.h"
#include "engine/render/Camera.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Zuzi::QEL::MetaCore {

BOOST_DEFINE_ENUM_CLASS(CameraType, FakeFirstPerson, ThirdPerson, ChatChange)

/// The third-person camera on phones and desktops: looks at the user's own avatar from behind.
///
/// Add it to the rig, the object that represents the user. It creates a camera of its own and disables the
/// camera at the rig's head. If a wall is between camera and avatar, the camera moves closer. Objects that
/// TransparentControl can fade become transparent instead. Gestures set the angles `rotationX` and
/// `rotationY`. Topics of PlayerControlMessages switch the CameraType, for example to a first-person view.
class PlayerThirdCamera : public engine::Component {
public:
    static constexpr int RaycastTransparentLayerIndex = 30;
    /// Steepest angle at which the camera can look down, in degrees.
    static constexpr float ROTATION_X_LIMIT = 90;

    /// If true, SetDistance() accepts distances below the minimum and above the maximum.
    bool ForceOverrideDistance = false;
    /// Smoothing factors per second for the camera's position and its rotation. Higher values follow faster.
    float Smooth = 10, rotSpeed = 10;
    /// Default offset of the camera from the head, in metres along the camera's own axes.
    engine::Vector3 CamOffset{0, 0, -2};
    /// Shortest offset that is tried if walls block the view, in metres. Must be above 0.
    float MinDistance = 0.2f;
    /// If the camera is closer to the head than this, in metres, the avatar is hidden.
    float MinShowDistance = 0.4f;
    /// Pitch and yaw that the camera turns to, in degrees. Down is positive.
    float rotationX = 0, rotationY = 0;
    engine::Ref<engine::Camera> thirdCamera;
    engine::Ref<TransparentControl> TransparentCtrl;

    /// Returns the distance of the third-person camera from the head, in metres. SetDistance() keeps it
    /// between the minimum and the maximum below.
    float Distance() const { return m_distance; }
    void SetDistance(float value);
    float MIN_PLAYERTHIRDCAMERA_DISTANCE() const { return m_minDistance; }
    void SetMIN_PLAYERTHIRDCAMERA_DISTANCE(float value);
    float MAX_PLAYERTHIRDCAMERA_DISTANCE() const { return m_maxDistance; }
    void SetMAX_PLAYERTHIRDCAMERA_DISTANCE(float value);
    /// Returns the steepest angle at which the camera can look up, in degrees. Up is negative.
    float RotationXMinLimit() const { return m_steepestUpwardAngle; }
    void SetRotationXMinLimit(float value) { m_steepestUpwardAngle = value; }
    /// Returns whether the third-person camera turns smoothly.
    bool RotLerp() const { return m_turnsSmoothly; }
    void SetRotLerp(bool value) { m_turnsSmoothly = value; }

    engine::Maybe<engine::Camera> GetThirdCamera() const { return thirdCamera.Get(); }
    void SetTargetOffsets(engine::Vector3 offset) { SetOffset(offset); }
    CameraType GetCameraType() const { return m_cameraType; }
    /// Returns whether the avatar is hidden because the camera is too close to it.
    bool HidePlayer() const { return m_isPlayerHidden; }

    static engine::CameraPipelineData& GetPervanAdditionalCameraData(engine::Camera& camera) {
        return engine::CameraPipelineData::GetOrAdd(camera);
    }

    /// Resets the pose of the rig's head, and looks at the player from behind and slightly from above.
    void ResetPerspective();
    /// Fades the first object that is right next to the head: in front of it, behind it, or beside it. The
    /// client itself doesn't call this.
    void PlayerCheck();

    void SwitchFirstPersonCamera();
    void SwitchThirdPersonCamera();
    void SwitchChatChangeCamera();
    void SetPlayerCameraOffset(const engine::Message& message);
    void OnCamShowPlayer() { m_isPlayerHidden = false; }
    void OnCamHidePlayer() { m_isPlayerHidden = true; }

    /// Returns whether nothing blocks the view between `position` and the player. Objects in the way that can
    /// fade don't block it: they start to fade. Checks this from both ends, because a cast doesn't hit a
    /// collider that it starts in. ViewingPosCheck() starts at `position`, ReverseViewingPosCheck() at the
    /// player.
    bool DoubleViewingPosCheck(engine::Vector3 position);
    bool ViewingPosCheck(engine::Vector3 position);
    bool ReverseViewingPosCheck(engine::Vector3 position);
    /// Returns whether an object blocks the camera's view if it is between camera and player.
    static bool FilterCollisionObject(const engine::Transform& transform);
    /// Returns whether an object fades if it is between camera and player, instead of blocking the view.
    static bool filterRaycastTransparentObject(const engine::Transform& transform);

    void OnCreated() override;
    void OnAfterFrame() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(PlayerThirdCamera, (engine::Component),
                         (ForceOverrideDistance, Smooth, rotSpeed, CamOffset, MinDistance, MinShowDistance,
                          rotationX, rotationY, TransparentCtrl),
                         (), ())

private:
    void ReplaceHeadCamera(engine::Camera& headCamera);
    void SetOffset(engine::Vector3 offset);
    void UpdateRotation();
    void HandleCameraCollision(engine::Vector3 head);
    engine::Vector3 FindFreeOffset(engine::Vector3 head, const engine::Quaternion& view);
    void SetPlayerHidden(bool hidden);
    bool FadeAndCheckPath(engine::Vector3 from, engine::Vector3 to, float radius,
                          const engine::SceneObject* except);
    engine::Maybe<engine::Transform> Head() const;

    engine::Ref<engine::Camera> m_headCamera;
    /// Audio listener at the head's position. Has the camera's rotation, so that sounds match the picture.
    engine::Ref<engine::Transform> m_ears;
    /// The camera's offset from the head along the camera's own axes: the current one, and the one that it
    /// has if nothing blocks the view.
    engine::Vector3 m_currentOffset, m_wantedOffset;
    float m_distance = 2, m_minDistance = 1, m_maxDistance = 10;
    float m_steepestUpwardAngle = -90;
    uint32_t m_fadingLayer = 0, m_obstacleLayers = 0;
    CameraType m_cameraType = CameraType::ThirdPerson;
    bool m_isPlayerHidden = false, m_turnsSmoothly = true;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
