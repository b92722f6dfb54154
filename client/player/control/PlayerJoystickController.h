#pragma once

#include <functional>
#include <optional>
#include <set>

#include "client/core/objects/NetworkAvatar.h"
#include "client/player/camera/PlayerThirdCamera.h"
#include "client/player/control/AbstractJoystick.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Walks the own player on phones and desktops: where the joystick points, as the third-person camera sees
/// it.
///
/// On the rig's object. In each frame it reads the joystick and the keys (W, A, S, D and the arrows; Space
/// jumps), steps the rig along or beside walls, keeps it on the ground or lets it fall, and turns it smoothly
/// to where it goes. Topics of PlayerControlMessages tell the others; the player's binder hears them.
///
/// It walks only while the own avatar is below the rig, and falls only after "ControlPlayerCollider": before
/// that a space may have no floor yet. How it meets walls and ground stands in Footing.cpp.
class PlayerJoystickController : public engine::Component {
public:
    enum class UserInteractionOperationSet : int32_t { MOVE, LOOK, ZOOM };
    using Operation = UserInteractionOperationSet;

    /// None means no input but keys.
    engine::Ref<AbstractJoystick> moveJoystick;
    /// Metres a second, of which 0.99 are walked.
    float moveSpeed = 5;
    /// A push below this on both axes is none.
    float moveJoystickLimit = 0.01f;

    // --- Zooming: metres, and metres for a unit of the wheel

    float minDistance = 0.5f, maxDistance = 10;
    /// With the camera below this height above the rig, nobody zooms out.
    float thirdCamMinHeight = 0.2f;
    float PixelScalingFactor = 5;

    // --- Turning: how much of the way a second would take, for large and small turns

    float rotLerpSpeedMax = 15, rotLerpSpeedMin = 10;

    // --- Walls and ground, in metres

    bool needFixGroundPos = true, needCheckWall = true;
    /// Masks of layers.
    uint32_t groundLayer = 0, wallLayer = 0;
    /// The ground is looked for from so far above, over so much.
    float fixPlayerPosYOffset = 2, fixPlayerPosYMaxDist = 20;
    float maxCanFallDist = 100;
    /// Walls are looked for by a ball at this height above the feet.
    float checkWallYOffset = 0.5f, checkWallRadius = 0.2f;
    float alongWallSpeedScale = 1;

    // --- Jumps, in metres and seconds

    bool useGravity = true, jumpMode = true;
    float gravityAccel = 30, jumpSpeed = 12;

    /// What the user may do; open to callers. Zooming is for whoever adds it.
    std::set<Operation> opSet{Operation::MOVE, Operation::LOOK};

    // --- What others ask and set

    /// Where it turns to.
    engine::Vector3 TargetRotForward() const { return targetRotForward; }
    void SetTargetRotForward(engine::Vector3 value) { targetRotForward = value; }
    /// For callers; walking goes by CanAlongWall().
    bool IsAlongTheWall() const { return m_isAlongTheWall; }
    void SetIsAlongTheWall(bool value) { m_isAlongTheWall = value; }
    bool UiPlayerMoveEnabled() const { return _uiPlayerMoveEnabled; }
    /// Of all walking.
    static bool playerIsCanMove() { return isCanMoving; }
    static void SetPlayerIsCanMove(bool value) { isCanMoving = value; }
    engine::Maybe<NetworkAvatar> NetAvatar();
    void SetNetAvatar(NetworkAvatar* value) { _netAvatar = value; }
    /// What is moved: the rig's tracking origin, unless another one was set.
    engine::Maybe<engine::Transform> playerTrans();
    void SetPlayerTrans(engine::Transform* value) { _playerTrans = value; }
    bool CanRefreshRot() const { return m_canRefreshRot; }
    void SetCanRefreshRot(bool value) { m_canRefreshRot = value; }
    bool CanAlongWall() const { return m_canAlongWall; }
    void SetCanAlongWall(bool value) { m_canAlongWall = value; }
    /// Of the last step, over ground.
    float CurSpeed() const { return m_curSpeed; }
    void SetCurSpeed(float value) { m_curSpeed = value; }
    bool OnGround() const { return onGround; }
    bool IsNaving() const { return isNaving; }

    void SetMoveAll();
    /// Steps that would leave the elevator are refused.
    void SetMoveElevatorOnly();
    bool IsContainOperationSet(Operation op) const { return opSet.contains(op); }
    void SetPlayerMoveAndRotateState(bool moveState, bool lookState);
    /// Tells the others that it stands, when it walked in the last frame.
    void CheckPlayerSwitchStop();

    // --- Placing the rig; the camera stays where it is

    void SetPlayerTransform(engine::Vector3 position, const engine::Quaternion& rotation);
    void SetPlayerForward(engine::Vector3 forward);
    void KeepCameraTransform(const std::function<void()>& action);

    // --- Steps (Footing.cpp)

    void Jump();
    void Fall();
    void RefreshRot();
    /// Onto the ground below it.
    void FixPlayerPosition();
    /// The ground at that place; none when there is none.
    std::optional<engine::Vector3> FixPlayerPosition(engine::Vector3 position) const;
    bool CheckCanFall(engine::Vector3 position) const;
    /// Whether a wall bars the way. Where it doesn't, `newPos` may be moved to lie along the wall.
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
    engine::Transform* CameraTransform();
    /// Where the user looks from: the third-person camera, or in a headset profile without a headset its
    /// head.
    engine::Transform* View();
    void NoteForeignTurn();
    engine::Vector2 ReadInput() const;
    static bool JumpKeyWentDown();
    /// Somebody is there to walk, and may.
    bool MayMove();
    bool TakeInput();
    void Zoom();
    void Move();
    float HeightAbove(float ground, float height);
    void Fall(float seconds);
    /// Something over the head ends a rise of so many metres.
    bool IsBelowCeiling(engine::Vector3 place, float rise) const;
    bool BringBack(engine::Transform& feet);

    void OnUIDisablePlayerMove();
    void OnStopNavi();

    inline static bool isCanMoving = true;

    engine::Vector3 targetRotForward;
    /// The rig's, as this left it.
    engine::Vector3 m_forward;
    float curRotLerpSpeed = 15;
    /// Downwards.
    float gravityCurSpeed = 0;
    /// Of the ground under the last step.
    float fixedPosY = 0;
    float m_curSpeed = 0;
    /// Where it last stood in this space.
    std::optional<engine::Vector3> m_footing;
    bool onGround = false;
    bool preFrameMoveState = false;
    bool AWSDEnabled = true, _uiPlayerMoveEnabled = true;
    bool isEnablePlayerCollider = false, isNaving = false;
    bool m_canRefreshRot = true, m_canAlongWall = true, m_isAlongTheWall = true;
    engine::RayHit CheckHit;
    engine::Ref<NetworkAvatar> _netAvatar;
    engine::Ref<engine::Transform> _playerTrans;
    engine::Ref<PlayerThirdCamera> _playerThirdCamera;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
