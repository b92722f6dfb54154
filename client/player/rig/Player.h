#pragma once

#include <optional>

#include "client/player/rig/Hand.h"
#include "client/player/rig/TrackedRig.h"
#include "engine/base/Event.h"

namespace Telvo::APPFramework::InputSDK {

/// The rig: the object that stands for the user in a space, with head and hands.
///
/// Whoever moves the user moves its origin. Below that lies the interlining, the space in which the device
/// reports where head and hands are; resetting the head shifts this one. The boot scene has the rig, it
/// survives scene loads, and the session hangs the own avatar under it.
///
///     Player::Instance()->SetFeetPositionAndLookDirection(arrival, {0, 0, 1});
class Player : public TrackedRig<Player> {
public:
    enum class MoveEventType : int32_t { StartTeleport, StopTeleport, StartRotate, StopRotate };
    using MoveTeleportEvent = engine::Event<MoveEventType>;
    using MoveListener = MoveTeleportEvent::Handler;

    std::vector<engine::Ref<Hand>> hands;

    // --- Hands that are active

    int32_t handCount() const;
    /// In their order; none when there are fewer.
    engine::Maybe<Hand> GetHand(int32_t i) const;
    engine::Maybe<Hand> leftHand() const;
    engine::Maybe<Hand> rightHand() const;

    // --- Moves in progress, counted: they may overlap

    void StartTeleport();
    void StopTeleport();
    void StartRotate();
    void StopRotate();
    bool IsTeleporting() const { return teleportingFlag > 0; }
    bool IsRotating() const { return rotatingFlag > 0; }
    /// Immediately: also hears at once of what is in progress, or that it ends.
    void AddMoveListener(const MoveListener& action, bool InvokeImmediately);
    void RemoveMoveListener(const MoveListener& action, bool InvokeImmediately);

    // --- Placing the user

    void SetFeetPosition(engine::Vector3 FeetPosition);
    /// The head then looks along the direction, as far as the floor allows; no direction keeps its own.
    void SetFeetPositionAndLookDirection(engine::Vector3 FeetPosition, engine::Vector3 LookDirection);
    void SetHeadRotation(const engine::Quaternion& HeadRotation);
    /// Brings the head over the origin, and has it face the origin's way; or only one of the two.
    void ResetHead();
    void ResetHeadPosition();
    void ResetHeadRotation();
    /// Into the space of head and hands, where it stays in place.
    void SetTransformAsChild(engine::Transform* t);

    // --- Heads to choose from

    /// False when it is there already.
    bool AddHmdTransform(engine::Transform* t);
    bool RemoveHmdTransform(engine::Transform* t);
    /// Leaves the last one as the only active head.
    void SetLastHmdActive();

    /// Takes no picture: kept for scripts that call it.
    void PlayerShotSelf() {}

    BOOST_DESCRIBE_CLASS(Player, (TrackedRig<Player>), (hands), (), ())

private:
    engine::Maybe<Hand> HandOf(Teleport::GazeType type) const;
    void Start(int32_t& flag, MoveEventType type);
    void Stop(int32_t& flag, MoveEventType type);
    struct HeadPlace;
    /// None when there is no head to reset, with a log line when the rig is built wrongly.
    std::optional<HeadPlace> FindHead() const;

    MoveTeleportEvent _moveEvent;
    int32_t teleportingFlag = 0, rotatingFlag = 0;
};

}  // namespace Telvo::APPFramework::InputSDK

namespace Telvo::VR {

/// The rig as scene streaming and crowds see it: a head and its feet, without hands or moves. Both stand on
/// one object.
class Player : public APPFramework::InputSDK::TrackedRig<Player> {
    BOOST_DESCRIBE_CLASS(Player, (APPFramework::InputSDK::TrackedRig<Player>), (), (), ())
};

}  // namespace Telvo::VR
