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
    float Distance() const { return _distance; }
    void SetDistance(float value);
    float MIN_PLAYERTHIRDCAMERA_DISTANCE() const { return _min_distance; }
    void SetMIN_PLAYERTHIRDCAMERA_DISTANCE(float value);
    float MAX_PLAYERTHIRDCAMERA_DISTANCE() const { return _max_distance; }
    void SetMAX_PLAYERTHIRDCAMERA_DISTANCE(float value);
    /// Returns the steepest angle at which the camera can look up, in degrees. Up is negative.
    float RotationXMinLimit() const { return _rotationXMinLimit; }
    void SetRotationXMinLimit(float value) { _rotationXMinLimit = value; }
    /// Returns whether the third-person camera turns smoothly.
    bool RotLerp() const { return _rotLerp; }
    void SetRotLerp(bool value) { _rotLerp = value; }

    engine::Maybe<engine::Camera> GetThirdCamera() const { return thirdCamera.Get(); }
    void SetTargetOffsets(engine::Vector3 offset) { SetOffset(offset); }
    CameraType GetCameraType() const { return _cameraType; }
    /// Returns whether the avatar is hidden because the camera is too close to it.
    bool HidePlayer() const { return _hidePlayer; }

    static engine::CameraPipelineData& GetPervanAdditionalCameraData(engine::Camera& camera) {
        return engine::CameraPipelineData::GetOrAdd(camera);
    }

    /// Resets the pose of the rig's head, and looks at the player from behind and slightly from above.
    void ResetPerspective();
    /// Fades an object that is right next to the head.
    void PlayerCheck();

    void SwitchFirstPersonCamera();
    void SwitchThirdPersonCamera();
    void SwitchChatChangeCamera();
    void SetPlayerCameraOffset(const engine::Message& message);
    void OnCamShowPlayer() { _hidePlayer = false; }
    void OnCamHidePlayer() { _hidePlayer = true; }

    /// Returns whether nothing blocks the view between `position` and the player. Checks this from both ends,
    /// because a cast doesn't hit a collider that it starts in. ViewingPosCheck() starts at `position`,
    /// ReverseViewingPosCheck() at the player.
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
    void MakeCamera(engine::Camera& head);
    void SetOffset(engine::Vector3 offset);
    void UpdateRotation();
    void HandleCameraCollision(engine::Vector3 head);
    void PostPlayerHidden(bool hidden);
    /// Returns whether a sphere of this radius can move from one point to the other. Ignores `except`.
    /// Objects that can fade don't block the sphere, but start to fade.
    bool IsPathFree(engine::Vector3 from, engine::Vector3 to, float radius,
                    const engine::SceneObject* except);

    engine::Maybe<engine::Transform> Head() const;

    engine::Ref<engine::Camera> m_headCamera;
    /// Audio listener at the head's position. Has the camera's rotation, so that sounds match the picture.
    engine::Ref<engine::Transform> m_ears;
    engine::Vector3 smoothCamOffset, targetCamOffset;
    float _distance = 2, _min_distance = 1, _max_distance = 10;
    float _rotationXMinLimit = -90;
    uint32_t TransparentLayer = 0, CamraCheckLayer = 0;
    CameraType _cameraType = CameraType::ThirdPerson;
    bool _hidePlayer = false, _rotLerp = true;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
