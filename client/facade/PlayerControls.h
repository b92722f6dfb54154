#pragma once

#include <optional>
#include <set>
#include <vector>

#include "client/facade/NetworkAvatar.h"
#include "client/facade/ScriptSingleton.h"
#include "client/player/control/PlayerJoystickController.h"
#include "client/player/control/PlayerSetting.h"

// Components with which scene scripts control the user's walking and camera. PlayerJoystickController and
// PlayerThirdCamera pass calls on to the client's own components with the same names, on the same object. If
// the object doesn't have them, all functions except static ones do nothing and return 0, false or null.

namespace Telvo::VR::Vask {

enum class CameraType : int32_t { FakeFirstPerson = 0, ThirdPerson = 1, ChatChange = 2 };

class PlayerJoystickController : public engine::Component {
public:
    using Core = Zuzi::QEL::MetaCore::PlayerJoystickController;
    enum class UserInteractionOperationSet : int32_t { MOVE, LOOK, ZOOM };

    // The fields from here to `opSet` are only for scripts, which share values through them.
    engine::Ref<Zuzi::QEL::MetaCore::AbstractJoystick> moveJoystick;
    float moveSpeed = 5, moveJoystickLimit = 0.01f, offset = 2, PixelScalingFactor = 5;
    float rotateSpeed = 200, rotSpeed = 10, headRotationLimit = 90, rotLerpSpeedMax = 15,
          rotLerpSpeedMin = 10;
    bool needFixGroundPos = true, needCheckWall = true, IsAlongTheWall = true;
    uint32_t groundLayer = 0, wallLayer = 0;
    float fixPlayerPosYOffset = 2, checkWallYOffset = 0.5f, fixPlayerPosYMaxDist = 20;
    bool useGravity = true;
    float gravityAccel = 9.8f;
    std::set<UserInteractionOperationSet> opSet;

    bool UiPlayerMoveEnabled() const { return impl && impl->UiPlayerMoveEnabled(); }
    static bool playerIsCanMove() { return Core::playerIsCanMove(); }
    static void SetPlayerIsCanMove(bool value) { Core::SetPlayerIsCanMove(value); }
    NetworkAvatar* NetAvatar() const;
    /// Sets the avatar of the user, who walks with the joystick.
    void SetNetAvatar(NetworkAvatar* value);
    engine::Transform* playerTrans() const { return impl ? impl->playerTrans().Get() : nullptr; }
    void SetPlayerTrans(engine::Transform* value);

    /// Lets the player walk only on the floors of elevators, until SetMoveAll() is called.
    void SetMoveElevatorOnly();
    void SetMoveAll();
    /// Posts UserJoyStickStop if the player walked in the last frame.
    void CheckPlayerSwitchStop();
    /// Puts the player onto the ground below them, if there is any.
    void FixPlayerPosition();
    void SetPlayerTransform(engine::Vector3 position, const engine::Quaternion& rotation);
    bool IsContainOperationSet(UserInteractionOperationSet opt) const;
    void SetPlayerMoveAndRotateState(bool moveState, bool lookState);

    void OnCreated() override { impl = GetComponent<Core>(); }

    BOOST_DESCRIBE_CLASS(PlayerJoystickController, (engine::Component), (), (), ())

private:
    engine::Ref<Core> impl;
};

class PlayerThirdCamera : public engine::Component {
public:
    using Core = Zuzi::QEL::MetaCore::PlayerThirdCamera;

    /// Camera angles in degrees, for scripts to set. A new value is applied only once, so the user can still
    /// turn the camera afterwards.
    float _rotationX = 0, _rotationY = 0;
    // The fields from here to `TransparentCtrl` are only for scripts, which share values through them.
    bool ForceOverrideDistance = false, HidePlayer = false;
    float Smooth = 10, MinDistance = 0.2f, MinShowDistance = 0.4f;
    engine::Vector3 CamOffset{0, 0, -2};
    int32_t TransparentLayer = 0, CamraCheckLayer = 0;
    engine::Ref<Zuzi::QEL::MetaCore::TransparentControl> TransparentCtrl;

    float MIN_PLAYERTHIRDCAMERA_DISTANCE() const;
    void SetMIN_PLAYERTHIRDCAMERA_DISTANCE(float value);
    float MAX_PLAYERTHIRDCAMERA_DISTANCE() const;
    void SetMAX_PLAYERTHIRDCAMERA_DISTANCE(float value);
    float Distance() const { return impl ? impl->Distance() : 0; }
    void SetDistance(float value);
    float RotationXMinLimit() const { return impl ? impl->RotationXMinLimit() : 0; }
    void SetRotationXMinLimit(float value);
    engine::Camera* GetThirdCamera() const { return impl ? impl->GetThirdCamera().Get() : nullptr; }
    void SetTargetOffsets(engine::Vector3 newCamOffset);
    void ResetPerspective();
    static engine::CameraPipelineData& GetPervanAdditionalCameraData(engine::Camera& camera) {
        return Core::GetPervanAdditionalCameraData(camera);
    }

    void OnCreated() override { impl = GetComponent<Core>(); }
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(PlayerThirdCamera, (engine::Component), (), (), ())

private:
    engine::Ref<Core> impl;
    /// Values of `_rotationX` and `_rotationY` that were last passed to the camera.
    float m_lastPitch = 0, m_lastYaw = 0;
};

/// Places the local player, and chooses the input devices that move it.
class PlayerSetting : public ScriptSingleton<PlayerSetting, Zuzi::QEL::MetaCore::PlayerSetting> {
    BOOST_DESCRIBE_CLASS(PlayerSetting, (Zuzi::QEL::MetaCore::PlayerSetting), (), (), ())
};

/// Exists only for scripts that use this class. There are no navigation meshes, so it never finds a path.
class PlayerNaviController : public engine::Component {
public:
    using Arrived = engine::Delegate<void(bool)>;

    float moveSpeed = 5, fixPlayerPosYOffset = 2, fixPlayerPosYMaxDist = 20;
    bool customResource = true;
    engine::Ref<PlayerThirdCamera> ThirdCameraCtrl;

    bool IsNaviElevator() const { return false; }
    void SetIsNaviElevator(bool) {}
    static int32_t NavAreaMask() { return 0; }
    static float GetDistToDst(engine::Vector3, engine::Vector3, std::vector<engine::Vector3>& path);
    bool CanArrive(engine::Vector3) const { return false; }
    bool SampleCanArrivePos(engine::Vector3 pos, engine::Vector3 targetPos, float dist,
                            engine::Vector3& oPos) const;
    bool NaviMoveTo(engine::Vector3, const std::vector<engine::Vector3>&, bool, const Arrived&) {
        return false;
    }
    bool NaviMoveTo(engine::Vector3, const std::vector<engine::Vector3>&, bool, const Arrived&,
                    int32_t& /*error*/) {
        return false;
    }
    bool NaviMoveTo(engine::Vector3, bool, const Arrived&) { return false; }
    void StopNaviMoveWithoutMsg(bool) {}
    void StopNaviMove(bool) {}
    void StopNaviMoveForce(bool) {}
    void ResetThirdCam() {}
    bool IsNaving() const { return false; }
    bool IsAutoNaving() const { return false; }
    bool IsAutoNaviElevator() const { return false; }
    bool IsAutoNaviElevatorSimply() const { return false; }
    bool CanLeaveElevator() const { return false; }
    bool IsOnNavMesh(engine::Vector3, float) const { return false; }
    std::optional<engine::Vector3> GetTargetPos() const { return engine::Vector3(); }

    BOOST_DESCRIBE_CLASS(PlayerNaviController, (engine::Component), (), (), ())
};

}  // namespace Telvo::VR::Vask
