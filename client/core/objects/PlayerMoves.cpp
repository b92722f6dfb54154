#include <algorithm>

#include "client/core/Message.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/framework/LoggerUtils.h"
#include "engine/scene/Application.h"

// Moves other players' avatars as the server reports it, and sends the local player's moves.

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::Utility::LoggerUtils;
using engine::Vector3;

namespace {

/// Avatars on a vehicle ignore moves of up to this many metres.
constexpr float MinVehicleMove = 0.1f;
/// How fast a walking avatar turns: each frame turns it by the part TurnRate * FrameTime() of the remaining
/// angle.
constexpr float TurnRate = 10;
/// SendStartMove() ignores this target: it stands for none.
constexpr Vector3 NoTarget{1, 1, 1};

bool IsSeated(const Defines::PlayerInfo& player) { return player.SitNO.value_or(0) != 0; }

/// Turns a walking avatar towards its walking direction. If it walks backwards, turns it to `finalFacing`,
/// the direction that it faces at the end of the walk. Both vectors are horizontal. `walkingDirection` is
/// zero if the avatar hasn't moved.
void FaceWalkingDirection(engine::Transform& avatar, Vector3 walkingDirection, Vector3 finalFacing) {
    const bool hasMoved = walkingDirection.SquaredLength() != 0;
    if (!hasMoved) return;
    const bool walksBackwards = engine::Dot(walkingDirection, finalFacing) < 0;
    if (walksBackwards) {
        avatar.SetForward(finalFacing);
        return;
    }

    const auto current = engine::Quaternion::LookRotation(avatar.Forward());
    const auto target = engine::Quaternion::LookRotation(walkingDirection);
    const auto turned = engine::Slerp(current, target, engine::FrameTime() * TurnRate);
    avatar.SetForward(turned * Vector3::Forward());
}

}  // namespace

/// Returns the player's vehicle. Returns null if there is none, or if it isn't in the scene.
engine::Transform* NetworkPlayer::Vehicle() const {
    const NetworkObject* vehicle = BindInfo ? NetworkSetting::Instance()->GetObject(BindInfo->Id) : nullptr;
    return vehicle ? &vehicle->Transform() : nullptr;
}

void NetworkPlayer::EnterVehicle(engine::Transform& vehicle) {
    Avatar->Owner().SetParent(&vehicle.Owner());
    LoggerUtils::Log("get on vehicle", "vehicle", LoggerUtils::lightblue);
}

void NetworkPlayer::LeaveVehicle() {
    Avatar->Owner().SetParent(nullptr);
    LoggerUtils::Log("get off vehicle", "vehicle", LoggerUtils::lightblue);
}

/// Returns the time for a move over `distance` metres, in seconds.
float NetworkPlayer::MoveDuration(float distance) const {
    // Keep the order of the arguments: if distance and speed are both 0, the quotient is NaN, and std::min()
    // then returns its first argument.
    return std::min(MaxMoveSynDuration, distance / MoveSpeed);
}

// --- Other players

/// Moves the avatar after an event of the player's record. This is how the client learns of other players'
/// moves.
void NetworkPlayer::OnMove(const std::shared_ptr<Defines::PlayerMoveData>& data) {
    if (!Avatar) return;
    const PlayerRecord nearbyPlayer = NetworkManager::GetNearByPlayer(NetworkId);
    if (!nearbyPlayer) return;
    // The session module puts the avatars of seated players on their seats. Stop them and leave them there.
    if (IsSeated(*nearbyPlayer)) {
        ResetTween();
        return;
    }
    Avatar->SetNetPlayerWalkAction(data->WalkAction);

    const engine::Transform& transform = Avatar->Transform();
    if (IsOnVehicle()) {
        MoveOnVehicle(*data);
        return;
    }
    // An avatar has a parent only while it's on a vehicle.
    const bool wasOnVehicle = transform.Parent() != nullptr;
    if (wasOnVehicle) LeaveVehicle();
    const float duration = MoveDuration(engine::Distance(transform.Position(), data->EndPos));
    MoveTo(data->EndPos, data->Direction, duration, data->IsRelativeMove);
}

/// Moves the avatar of a player on a vehicle. `data.EndPos` is relative to the vehicle.
void NetworkPlayer::MoveOnVehicle(const Defines::PlayerMoveData& data) {
    engine::Transform* vehicle = Vehicle();
    if (!vehicle) {
        // Without the vehicle's position, the distance isn't known. Move the avatar at once.
        MoveTo(data.EndPos, data.Direction, /*duration=*/0, data.IsRelativeMove);
        return;
    }

    // An avatar that has no parent yet has just got on the vehicle.
    const engine::Transform& transform = Avatar->Transform();
    if (!transform.Parent()) EnterVehicle(*vehicle);
    const bool isAlreadyThere = engine::Distance(transform.LocalPosition(), data.EndPos) <= MinVehicleMove;
    if (isAlreadyThere) return;

    const Vector3 worldTarget = vehicle->PointToWorld(data.EndPos);
    const float duration = MoveDuration(engine::Distance(transform.Position(), worldTarget));
    MoveTo(data.EndPos, data.Direction, duration, data.IsRelativeMove);
}

void NetworkPlayer::ReceiveMoveData(const PlayerWalkData& data) {
    if (!Avatar) return;
    const PlayerRecord nearbyPlayer = NetworkManager::GetNearByPlayer(NetworkId);
    // The session module puts the avatars of seated players on their seats. Stop them and leave them there.
    const bool isSeated = nearbyPlayer && IsSeated(*nearbyPlayer);
    if (isSeated) {
        ResetTween();
        return;
    }

    const engine::Transform& transform = Avatar->Transform();
    // An avatar has a parent only while it's on a vehicle.
    const bool wasOnVehicle = transform.Parent() != nullptr;
    const bool isOnVehicle = data.IsRelativeMove;
    if (isOnVehicle && !wasOnVehicle) {
        if (engine::Transform* vehicle = Vehicle()) EnterVehicle(*vehicle);
    } else if (!isOnVehicle && wasOnVehicle) {
        LeaveVehicle();
    }

    // `EndPos` and LocalPosition() are both relative to the vehicle, or to the world if there's no vehicle.
    const float duration = MoveDuration(engine::Distance(transform.LocalPosition(), data.EndPos));
    MoveTo(data.EndPos, data.Direction, duration, data.IsRelativeMove);
}

/// Copies the avatar's pose to CurrentPosition and CurrentDirection.
void NetworkPlayer::UpdateCurrentPose() {
    if (!Avatar) return;
    CurrentPosition = Avatar->Transform().Position();
    CurrentDirection = Avatar->Transform().Euler();
}

void NetworkPlayer::MoveTo(Vector3 position, Vector3 direction, float duration, bool isLocal) {
    ResetTween();
    if (!Avatar) return;
    engine::Sequence move(Avatar.Get());
    // An avatar on a vehicle has the vehicle as its parent. Without a vehicle, it has no parent, and its
    // local position is the one in the world.
    move.Append(engine::Tween::MoveLocal(&Avatar->Transform(), duration, position));
    if (isLocal)
        TurnOnVehicle(move, direction, duration);
    else
        TurnWhileWalking(move, direction);
    m_move = engine::Tweens::Get().Start(std::move(move));
}

/// Adds the avatar's turning on a vehicle to `move`: to `direction`, which is relative to the vehicle, within
/// `duration` seconds. During the move, keeps CurrentPosition and CurrentDirection up to date.
void NetworkPlayer::TurnOnVehicle(engine::Sequence& move, Vector3 direction, float duration) {
    if (const engine::Transform* vehicle = Vehicle()) {
        // `direction` has Euler angles. SendStartMove() has converted them with DirectionToLocal(), so
        // reverse that.
        const auto rotation = engine::Quaternion::Euler(vehicle->DirectionToWorld(direction));
        move.AppendParallel(engine::Tween::Turn(&Avatar->Transform(), duration, rotation));
    }
    move.OnStep([this] { UpdateCurrentPose(); });
}

/// Adds the avatar's turning to `move`: towards its movement on the way, and to `direction` (Euler angles) at
/// the end. During the move, keeps CurrentPosition and CurrentDirection up to date.
void NetworkPlayer::TurnWhileWalking(engine::Sequence& move, Vector3 direction) {
    engine::Transform* transform = &Avatar->Transform();
    const Vector3 finalFacing =
        (engine::Quaternion::Euler(direction) * Vector3::Forward()).Horizontal().Normalised();
    move.OnStep([this, transform, finalFacing, lastPosition = transform->Position()]() mutable {
        const Vector3 newPosition = transform->Position();
        const Vector3 step = newPosition - lastPosition;
        lastPosition = newPosition;
        FaceWalkingDirection(*transform, step.Horizontal().Normalised(), finalFacing);
        UpdateCurrentPose();
    });
    move.OnComplete([this, transform, finalFacing] {
        transform->SetForward(finalFacing);
        UpdateCurrentPose();
    });
}

void NetworkPlayer::ResetTween() { m_move.Stop(); }

// --- The local player

/// The downloaded session module sends the move to the server.
void NetworkPlayer::SendStartMove(Vector3 target, EWalkAction walkAction) {
    if (target == NoTarget) return;

    const auto move = std::make_shared<Message::MovePlayer>();
    move->playerId = NetworkId;
    move->from = CurrentPosition;
    move->position = target;
    move->rotation = CurrentDirection;
    move->walkAction = walkAction;

    if (IsOnVehicle()) {
        const engine::Transform* vehicle = Vehicle();
        if (!vehicle) {
            // Send nothing: other clients expect a position relative to the vehicle, which can't be
            // calculated without the vehicle.
            LoggerUtils::LogError(engine::Format("not find vehicleId:{0}", BindInfo->Id), "vehicle",
                                  LoggerUtils::red);
            return;
        }
        // `from` stays a point in the world.
        move->position = vehicle->PointToLocal(target);
        // Euler angles aren't a direction, but the receiving client converts them back with
        // DirectionToWorld().
        move->rotation = vehicle->DirectionToLocal(CurrentDirection);
        move->IsRelativeMove = true;
    }
    engine::MessageBus::Get().Post(Message::Type::MovePlayer, move);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
