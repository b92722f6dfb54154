#pragma once

#include "client/player/camera/TransparentControl.h"
#include "client/player/rig/Player.h"
#include "engine/render/Camera.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Zuzi::QEL::MetaCore {

BOOST_DEFINE_ENUM_CLASS(CameraType, FakeFirstPerson, ThirdPerson, ChatChange)

/// Looks at the own player on phones and desktops, over the shoulder from behind the head.
///
/// Belongs on the rig's object, beside the rig. Makes a camera of its own there and switches the headset's
/// one off. Walls between the two draw it in; what may be seen through fades instead. Gestures write the
/// angles; the topics of PlayerControlMessages switch the view.
class PlayerThirdCamera : public engine::Component {
public:
    static constexpr int RaycastTransparentLayerIndex = 30;
    /// Degrees: the steepest look down.
    static constexpr float ROTATION_X_LIMIT = 90;

    /// Distance is taken as it comes.
    bool ForceOverrideDistance = false;
    /// How fast the camera follows its offset, and how fast it turns; a second.
    float Smooth = 10, rotSpeed = 10;
    /// From the head, as the camera sees it: where it usually stands.
    engine::Vector3 CamOffset{0, 0, -2};
    /// The shortest offset that is tried between walls; above 0.
    float MinDistance = 0.2f;
    /// A shorter one is too close to see the player.
    float MinShowDistance = 0.4f;
    /// Degrees asked for: down is positive, and about the vertical axis.
    float rotationX = 0, rotationY = 0;
    engine::Ref<engine::Camera> thirdCamera;
    engine::Ref<TransparentControl> TransparentCtrl;

    /// How far the third-person view stands away, within the limits.
    float Distance() const { return _distance; }
    void SetDistance(float value);
    float MIN_PLAYERTHIRDCAMERA_DISTANCE() const { return _min_distance; }
    void SetMIN_PLAYERTHIRDCAMERA_DISTANCE(float value);
    float MAX_PLAYERTHIRDCAMERA_DISTANCE() const { return _max_distance; }
    void SetMAX_PLAYERTHIRDCAMERA_DISTANCE(float value);
    /// Degrees: the steepest look up.
    float RotationXMinLimit() const { return _rotationXMinLimit; }
    void SetRotationXMinLimit(float value) { _rotationXMinLimit = value; }
    /// Turns smoothly in third person.
    bool RotLerp() const { return _rotLerp; }
    void SetRotLerp(bool value) { _rotLerp = value; }

    engine::Maybe<engine::Camera> GetThirdCamera() const { return thirdCamera.Get(); }
    void SetTargetOffsets(engine::Vector3 offset) { SetOffset(offset); }
    CameraType GetCameraType() const { return _cameraType; }
    /// The avatar was reported as too close to show.
    bool HidePlayer() const { return _hidePlayer; }

    static engine::CameraPipelineData& GetPervanAdditionalCameraData(engine::Camera& camera) {
        return engine::CameraPipelineData::Of(camera);
    }

    /// Straightens the head and looks from behind, slightly down.
    void ResetPerspective();
    /// Fades what is right beside the head.
    void PlayerCheck();

    void SwitchFirstPersonCamera();
    void SwitchThirdPersonCamera();
    void SwitchChatChangeCamera();
    void SetPlayerCameraOffset(const engine::Message& message);
    void OnCamShowPlayer() { _hidePlayer = false; }
    void OnCamHidePlayer() { _hidePlayer = true; }

    /// Whether the player is in sight from there, and the place from the player.
    bool DoubleViewingPosCheck(engine::Vector3 position);
    bool ViewingPosCheck(engine::Vector3 position);
    bool ReverseViewingPosCheck(engine::Vector3 position);
    /// Whether a thing hides the player.
    static bool FilterCollisionObject(const engine::Transform& transform);
    /// Whether a thing fades instead.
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
    void Turn();
    void HandleCameraCollision(engine::Vector3 head);
    void Report(bool hidden);
    /// For a look of that thickness.
    bool IsFree(engine::Vector3 from, engine::Vector3 to, float radius, const engine::SceneObject* except);

    engine::Maybe<engine::Transform> Head() const;

    engine::Ref<engine::Camera> m_headCamera;
    /// The user hears from the head, but turned as the picture shows the world.
    engine::Ref<engine::Transform> m_ears;
    engine::Vector3 smoothCamOffset, targetCamOffset;
    float _distance = 2, _min_distance = 1, _max_distance = 10;
    float _rotationXMinLimit = -90;
    uint32_t TransparentLayer = 0, CamraCheckLayer = 0;
    CameraType _cameraType = CameraType::ThirdPerson;
    bool _hidePlayer = false, _rotLerp = true;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
