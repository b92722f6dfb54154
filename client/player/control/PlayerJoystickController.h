#pragma once

#include <functional>
#include <optional>
#include <set>

#include "client/core/objects/NetworkAvatar.h"
#include "client/player/camera/PlayerThirdCamera.h"
#include "client/player/control/AbstractJoystick.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Moves the local player on phones and desktops. The player walks where the joystick points, as seen from
/// the third-person camera.
///
/// Add it to the rig, the object that represents the user. In every frame it reads the joystick and the keys
/// (W, A, S, D and the arrows to walk, Space to jump). It moves the rig, lets it slide along walls, keeps it
/// on the ground or lets it fall, and turns it smoothly in the direction of the walk. It posts the topics of
/// PlayerControlMessages, to which SelfPlayerBinder_MobilePhone subscribes.
///
/// The player can walk only while their avatar is below the rig in the hierarchy. They fall only after the
/// topic ControlPlayerCollider has allowed it, since a space may have no floor yet. Footing.cpp has the code
/// for walls and ground.
class PlayerJoystickController : public engine::Component {
public:
    enum class UserInteractionOperationSet : int32_t { MOVE, LOOK, ZOOM };
    using Operation = UserInteractionOperationSet;

    /// The joystick that moves the player. If null, only the keys do.
    engine::Ref<AbstractJoystick> moveJoystick;
    /// Speed in metres per second. The player really walks at 0.99 times this speed; see `SpeedFactor` in
    /// Footing.cpp.
    float moveSpeed = 5;
    /// Dead zone: a push is ignored if it is below this value on both axes.
    float moveJoystickLimit = 0.01f;

    // --- Zooming: distances in metres. PixelScalingFactor: metres for each unit of the mouse wheel

    float minDistance = 0.5f, maxDistance = 10;
    /// The user can't zoom out while the camera is less than this many metres above the rig.
    float thirdCamMinHeight = 0.2f;
    float PixelScalingFactor = 5;

    // --- Turning: smoothing factors per second for large and for small turns. Higher values turn faster

    float rotLerpSpeedMax = 15, rotLerpSpeedMin = 10;

    // --- Walls and ground, in metres

    bool needFixGroundPos = true, needCheckWall = true;
    /// Layer masks of the ground and of walls.
    uint32_t groundLayer = 0, wallLayer = 0;
    /// The ray that looks for the ground begins `fixPlayerPosYOffset` metres above the feet and is
    /// `fixPlayerPosYMaxDist` metres long.
    float fixPlayerPosYOffset = 2, fixPlayerPosYMaxDist = 20;
    float maxCanFallDist = 100;
    /// Height above the feet and radius of the sphere that checks for walls.
    float checkWallYOffset = 0.5f, checkWallRadius = 0.2f;
    float alongWallSpeedScale = 1;

    // --- Jumps, in metres and seconds

    bool useGravity = true, jumpMode = true;
    float gravityAccel = 30, jumpSpeed = 12;

    /// What the user is allowed to do. Callers can change it, for example add ZOOM.
    std::set<Operation> opSet{Operation::MOVE, Operation::LOOK};

    // --- Settings and state

    /// Returns the direction to which the player is turning.
    engine::Vector3 TargetRotForward() const { return m_wantedForward; }
    void SetTargetRotForward(engine::Vector3 value) { m_wantedForward = value; }
    /// Returns a flag that callers can use freely. It doesn't affect walking: CanAlongWall() determines
    /// whether the player can slide along walls.
    bool IsAlongTheWall() const { return m_isAlongTheWall; }
    void SetIsAlongTheWall(bool value) { m_isAlongTheWall = value; }
    bool UiPlayerMoveEnabled() const { return m_inputEnabled; }
    /// Returns whether walking is allowed at all.
    static bool playerIsCanMove() { return isWalkingAllowed; }
    static void SetPlayerIsCanMove(bool value) { isWalkingAllowed = value; }
    engine::Maybe<NetworkAvatar> NetAvatar();
    void SetNetAvatar(NetworkAvatar* value) { m_avatar = value; }
    /// Returns the transform that moves when the player walks: the rig's tracking origin, unless
    /// SetPlayerTrans() has set another one.
    engine::Maybe<engine::Transform> playerTrans();
    void SetPlayerTrans(engine::Transform* value) { m_playerTransform = value; }
    bool CanRefreshRot() const { return m_canTurn; }
    void SetCanRefreshRot(bool value) { m_canTurn = value; }
    bool CanAlongWall() const { return m_canSlideAlongWalls; }
    void SetCanAlongWall(bool value) { m_canSlideAlongWalls = value; }
    /// Returns the speed in the last frame in which the player walked: `moveSpeed`, or less if the player
    /// slid along a wall.
    float CurSpeed() const { return m_curSpeed; }
    void SetCurSpeed(float value) { m_curSpeed = value; }
    bool OnGround() const { return m_isOnGround; }
    bool IsNaving() const { return m_isNavigating; }

    void SetMoveAll();
    /// Lets the player walk only on the floors of elevators (layer "ElevatorGround"), until SetMoveAll() is
    /// called.
    void SetMoveElevatorOnly();
    bool IsContainOperationSet(Operation op) const { return opSet.contains(op); }
    void SetPlayerMoveAndRotateState(bool moveState, bool lookState);
    /// Posts UserJoyStickStop if the player walked in the last frame.
    void CheckPlayerSwitchStop();

    // --- Placing the rig; the camera stays where it is

    void SetPlayerTransform(engine::Vector3 position, const engine::Quaternion& rotation);
    void SetPlayerForward(engine::Vector3 forward);
    void KeepCameraTransform(const std::function<void()>& action);

    // --- Steps (Footing.cpp)

    void Jump();
    void Fall();
    void RefreshRot();
    /// Puts the player onto the ground below them, if there is any.
    void FixPlayerPosition();
    /// Returns the point on the ground straight below `position`, or straight above it by at most
    /// `fixPlayerPosYOffset` metres. Returns std::nullopt if there is no ground.
    std::optional<engine::Vector3> FixPlayerPosition(engine::Vector3 position) const;
    bool CheckCanFall(engine::Vector3 position) const;
    /// Returns whether a wall blocks the way from `oldPos` to `newPos`. If the player can slide along the
    /// wall, returns false and changes `newPos` to a position beside the wall.
    bool CheckHitWall(engine::Vector3 oldPos, engine::Vector3& newPos);
    bool _CheckHitWall(engine::Vector3 oldPos, engine::Vector3 newPos);

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(PlayerJoystickController, (engine::Component),
                         (moveJoystick, moveSpeed, moveJoystickLimit, minDistance, maxDistance,
                          thirdCamMinHeight, PixelScalingFactor, rotLerpSpeedMax, rotLerpSpeedMin,
                          needFixGroundPos, needCheckWall, fixPlayerPosYOffset, fixPlayerPosYMaxDist,
                          maxCanFallDist, checkWallYOffset, checkWallRadius, alongWallSpeedScale, useGravity,
                          jumpMode, gravityAccel, jumpSpeed),
                         (), ())

private:
    engine::Maybe<PlayerThirdCamera> Camera();
    engine::Transform* ThirdCameraTransform();
    engine::Transform* ViewTransform();
    void AcceptTurnByOtherCode();
    engine::Vector2 ReadInput() const;
    static bool JumpKeyWentDown();
    bool CanMove();
    bool ApplyInput();
    void Zoom();
    void Move();
    float StepOrFall(float groundHeight, float feetHeight);
    float StepInJumpMode(float groundHeight, float feetHeight);
    void Fall(float seconds);
    void MoveInAir(engine::Transform& feet, const std::optional<engine::Vector3>& ground, float seconds);
    void Land(engine::Transform& feet, engine::Vector3 ground);
    bool IsBelowCeiling(engine::Vector3 position, float rise) const;
    bool ReturnToGround(engine::Transform& feet);

    void OnUIDisablePlayerMove();
    void OnStopNavi();
    void OnControlPlayerCollider(bool isEnabled);

    inline static bool isWalkingAllowed = true;

    engine::Vector3 m_wantedForward;
    /// The rig's forward direction after this class last turned the rig. If the rig now faces another way,
    /// other code has turned it.
    engine::Vector3 m_lastForward;
    float m_turnRate = 15;
    /// Falling speed in metres per second; negative while the player rises.
    float m_fallSpeed = 0;
    /// Height of the ground where the player last walked, in world space.
    float m_lastGroundHeight = 0;
    float m_curSpeed = 0;
    /// Where the player last stood on the ground in this space; std::nullopt if they haven't yet.
    std::optional<engine::Vector3> m_lastStandingPosition;
    bool m_isOnGround = false;
    /// Whether the player walked in the last frame.
    bool m_walkedLastFrame = false;
    /// `m_keysEnabled`: whether keys move the player. `m_inputEnabled`: whether keys and joystick do.
    bool m_keysEnabled = true, m_inputEnabled = true;
    /// `m_canFall`: whether the player can jump and fall; see the topic ControlPlayerCollider.
    bool m_canFall = false, m_isNavigating = false;
    bool m_canTurn = true, m_canSlideAlongWalls = true, m_isAlongTheWall = true;
    engine::RayHit m_wallHit;
    engine::Ref<NetworkAvatar> m_avatar;
    engine::Ref<engine::Transform> m_playerTransform;
    engine::Ref<PlayerThirdCamera> m_camera;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
