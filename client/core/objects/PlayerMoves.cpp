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

bool IsSeated(const Defines::PlayerInfo& player) { return player.SitNO.value_or(0) != 0; }

/// Turns a walking avatar to its walking direction, or to `facing` if it walks backwards.
void FaceWalkingDirection(engine::Transform& figure, Vector3 way, Vector3 facing) {
    if (way.SquaredLength() == 0) return;
    if (engine::Dot(way, facing) < 0) return figure.SetForward(facing);
    const float part = engine::FrameTime() * TurnRate;
    const auto turned = engine::Slerp(engine::Quaternion::LookRotation(figure.Forward()),
                                      engine::Quaternion::LookRotation(way), part);
    figure.SetForward(turned * Vector3::Forward());
}

}  // namespace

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

float NetworkPlayer::MoveDuration(float distance) const {
    // Keep the order of the arguments: if distance and speed are both 0, the quotient is NaN, and std::min()
    // then returns its first argument.
    return std::min(MaxMoveSynDuration, distance / MoveSpeed);
}

// --- Other players

void NetworkPlayer::OnMove(const std::shared_ptr<Defines::PlayerMoveData>& data) {
    if (!Avatar) return;
    const PlayerRecord near = NetworkManager::GetNearByPlayer(NetworkId);
    if (!near) return;
    if (IsSeated(*near)) return ResetTween();
    Avatar->SetNetPlayerWalkAction(data->WalkAction);

    const engine::Transform& figure = Avatar->Transform();
    Vector3 target = data->EndPos;
    if (IsOnVehicle()) {
        engine::Transform* vehicle = Vehicle();
        if (!vehicle) return MoveTo(data->EndPos, data->Direction, 0, data->IsRelativeMove);
        if (!figure.Parent()) EnterVehicle(*vehicle);
        if (engine::Distance(figure.LocalPosition(), target) <= MinVehicleMove) return;
        target = vehicle->PointToWorld(target);
    } else if (figure.Parent()) {
        LeaveVehicle();
    }
    MoveTo(data->EndPos, data->Direction, MoveDuration(engine::Distance(figure.Position(), target)),
           data->IsRelativeMove);
}

void NetworkPlayer::ReceiveMoveData(const PlayerWalkData& data) {
    if (!Avatar) return;
    const PlayerRecord near = NetworkManager::GetNearByPlayer(NetworkId);
    if (near && IsSeated(*near)) return ResetTween();

    const engine::Transform& figure = Avatar->Transform();
    if (data.IsRelativeMove) {
        engine::Transform* vehicle = figure.Parent() ? nullptr : Vehicle();
        if (vehicle) EnterVehicle(*vehicle);
    } else if (figure.Parent()) {
        LeaveVehicle();
    }
    // `EndPos` and LocalPosition() are both relative to the vehicle, or to the world if there's no vehicle.
    MoveTo(data.EndPos, data.Direction, MoveDuration(engine::Distance(figure.LocalPosition(), data.EndPos)),
           data.IsRelativeMove);
}

void NetworkPlayer::StorePose() {
    if (!Avatar) return;
    CurrentPosition = Avatar->Transform().Position();
    CurrentDirection = Avatar->Transform().Euler();
}

void NetworkPlayer::MoveTo(Vector3 position, Vector3 direction, float duration, bool isLocal) {
    ResetTween();
    if (!Avatar) return;
    engine::Transform* figure = &Avatar->Transform();
    engine::Sequence move(Avatar.Get());
    move.Append(engine::Tween::MoveLocal(figure, duration, position));
    if (isLocal) {
        if (const engine::Transform* vehicle = Vehicle()) {
            const Vector3 angles = vehicle->DirectionToWorld(direction);
            move.AppendParallel(engine::Tween::Turn(figure, duration, engine::Quaternion::Euler(angles)));
        }
        move.OnStep([this] { StorePose(); });
    } else {
        const Vector3 facing =
            (engine::Quaternion::Euler(direction) * Vector3::Forward()).Horizontal().Normalised();
        move.OnStep([this, figure, facing, last = figure->Position()]() mutable {
            const Vector3 now = figure->Position();
            FaceWalkingDirection(*figure, (now - std::exchange(last, now)).Horizontal().Normalised(), facing);
            StorePose();
        });
        move.OnComplete([this, figure, facing] {
            figure->SetForward(facing);
            StorePose();
        });
    }
    m_move = engine::Tweens::Get().Start(std::move(move));
}

void NetworkPlayer::ResetTween() { m_move.Stop(); }

// --- The local player

void NetworkPlayer::SendStartMove(Vector3 target, EWalkAction walkAction) {
    if (target == Vector3::One()) return;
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
        move->position = vehicle->PointToLocal(target);
        // Convert the Euler angles with DirectionToLocal(), although they aren't a direction: the receiver
        // reverses this with DirectionToWorld().
        move->rotation = vehicle->DirectionToLocal(CurrentDirection);
        move->IsRelativeMove = true;
    }
    engine::MessageBus::Get().Post(Message::Type::MovePlayer, move);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
