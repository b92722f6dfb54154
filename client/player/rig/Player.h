#pragma once

#include <optional>

#include "client/player/rig/Hand.h"
#include "client/player/rig/TrackedRig.h"
#include "engine/base/Event.h"

namespace Telvo::APPFramework::InputSDK {

/// The rig: the object that represents the user in a space, with head and hands.
///
/// To move the user, move the rig's origin, `trackingOriginTransform`. Below the origin is the interlining,
/// the parent of head and hands: the device reports their poses relative to it. Resetting the head moves only
/// the interlining.
///
/// The rig is part of the boot scene and survives scene loads. In a space, the user's avatar is a child of
/// the rig.
///
///     Player::Instance()->SetFeetPositionAndLookDirection(arrival, {0, 0, 1});
class Player : public TrackedRig<Player> {
public:
    enum class MoveEventType : int32_t { StartTeleport, StopTeleport, StartRotate, StopRotate };
    using MoveTeleportEvent = engine::Event<MoveEventType>;
    using MoveListener = MoveTeleportEvent::Handler;

    std::vector<engine::Ref<Hand>> hands;

    // --- Active hands

    int32_t handCount() const;
    /// Returns the active hand with index `i`, or null if there are fewer. Inactive hands aren't counted.
    engine::Maybe<Hand> GetHand(int32_t i) const;
    engine::Maybe<Hand> leftHand() const;
    engine::Maybe<Hand> rightHand() const;

    // --- Moves in progress. They can overlap: listeners are notified of the first start and of the last stop

    void StartTeleport();
    void StopTeleport();
    void StartRotate();
    void StopRotate();
    bool IsTeleporting() const { return m_teleportsInProgress > 0; }
    bool IsRotating() const { return m_turnsInProgress > 0; }
    /// The next two functions add or remove a listener. With `InvokeImmediately`, they also call the listener
    /// once for each kind of move in progress: with a start event when adding, with a stop event when
    /// removing.
    void AddMoveListener(const MoveListener& action, bool InvokeImmediately);
    void RemoveMoveListener(const MoveListener& action, bool InvokeImmediately);

    // --- Placing the user

    void SetFeetPosition(engine::Vector3 FeetPosition);
    /// Moves the feet to `FeetPosition`, and turns the rig so that the head faces `LookDirection`. Only the
    /// horizontal part of `LookDirection` counts. If the direction is vertical, the rig isn't turned.
    void SetFeetPositionAndLookDirection(engine::Vector3 FeetPosition, engine::Vector3 LookDirection);
    void SetHeadRotation(const engine::Quaternion& HeadRotation);
    /// Puts the head above the rig's origin and makes it face the same way as the origin.
    /// ResetHeadPosition() only moves the head, ResetHeadRotation() only turns it.
    void ResetHead();
    void ResetHeadPosition();
    void ResetHeadRotation();
    /// Makes `t` a child of the interlining, so that it moves with the rig. `t` keeps its place in the world.
    void SetTransformAsChild(engine::Transform* t);

    // --- The list of heads, of which the first active one is used

    /// Adds `t` to the list of heads. Returns false if `t` is null or already in the list.
    bool AddHmdTransform(engine::Transform* t);
    bool RemoveHmdTransform(engine::Transform* t);
    /// Activates the last head in the list and deactivates all others.
    void SetLastHmdActive();

    /// Does nothing. Kept for scripts that call it.
    void PlayerShotSelf() {}

    BOOST_DESCRIBE_CLASS(Player, (TrackedRig<Player>), (hands), (), ())

private:
    engine::Maybe<Hand> FindActiveHand(Teleport::GazeType type) const;
    void Start(int32_t& count, MoveEventType event);
    void Stop(int32_t& count, MoveEventType event);
    struct HeadPose;
    std::optional<HeadPose> FindHead() const;

    MoveTeleportEvent m_moveEvent;
    /// Number of teleports and of turns in progress.
    int32_t m_teleportsInProgress = 0, m_turnsInProgress = 0;
};

}  // namespace Telvo::APPFramework::InputSDK

namespace Telvo::VR {

/// A simpler alternative to InputSDK::Player, on the same object. It knows the user's head and feet, but not
/// the hands or moves in progress. Scene streaming and theatre audiences use it.
class Player : public APPFramework::InputSDK::TrackedRig<Player> {
    BOOST_DESCRIBE_CLASS(Player, (APPFramework::InputSDK::TrackedRig<Player>), (), (), ())
};

}  // namespace Telvo::VR
