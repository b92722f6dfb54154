#include <algorithm>

#include "client/core/Message.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/framework/LoggerUtils.h"
#include "engine/scene/Application.h"

// Where players go: others' avatars after what arrives, the own player's moves to the world.

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::Utility::LoggerUtils;
using engine::Vector3;

namespace {

/// On a vehicle a step this short isn't worth a move.
constexpr float SmallestRide = 0.1f;
/// How fast a figure turns to where it goes: the part of the way that a second would take.
constexpr float TurnRate = 10;

bool IsSeated(const Defines::PlayerInfo& player) { return player.SitNO.value_or(0) != 0; }

/// While it walks it looks where it goes, unless that is backwards.
void TurnAlong(engine::Transform& figure, Vector3 way, Vector3 facing) {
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

void NetworkPlayer::GetOn(engine::Transform& vehicle) {
    Avatar->Owner().SetParent(&vehicle.Owner());
    LoggerUtils::Log("get on vehicle", "vehicle", LoggerUtils::lightblue);
}

void NetworkPlayer::GetOff() {
    Avatar->Owner().SetParent(nullptr);
    LoggerUtils::Log("get off vehicle", "vehicle", LoggerUtils::lightblue);
}

float NetworkPlayer::DurationOf(float distance) const {
    // For no way at no speed the quotient is no number, and the first of the two counts.
    return std::min(MaxMoveSynDuration, distance / MoveSpeed);
}

// --- Others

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
        if (!figure.Parent()) GetOn(*vehicle);
        if (engine::Distance(figure.LocalPosition(), target) <= SmallestRide) return;
        target = vehicle->PointToWorld(target);
    } else if (figure.Parent()) {
        GetOff();
    }
    MoveTo(data->EndPos, data->Direction, DurationOf(engine::Distance(figure.Position(), target)),
           data->IsRelativeMove);
}

void NetworkPlayer::ReceiveMoveData(const PlayerWalkData& data) {
    if (!Avatar) return;
    const PlayerRecord near = NetworkManager::GetNearByPlayer(NetworkId);
    if (near && IsSeated(*near)) return ResetTween();

    const engine::Transform& figure = Avatar->Transform();
    if (data.IsRelativeMove) {
        engine::Transform* vehicle = figure.Parent() ? nullptr : Vehicle();
        if (vehicle) GetOn(*vehicle);
    } else if (figure.Parent()) {
        GetOff();
    }
    // Off a vehicle both places are the same.
    MoveTo(data.EndPos, data.Direction, DurationOf(engine::Distance(figure.LocalPosition(), data.EndPos)),
           data.IsRelativeMove);
}

void NetworkPlayer::NoteWhereItStands() {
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
            move.Join(engine::Tween::Turn(figure, duration, engine::Quaternion::Euler(angles)));
        }
        move.OnStep([this] { NoteWhereItStands(); });
    } else {
        const Vector3 facing =
            (engine::Quaternion::Euler(direction) * Vector3::Forward()).Level().Normalised();
        move.OnStep([this, figure, facing, last = figure->Position()]() mutable {
            const Vector3 now = figure->Position();
            TurnAlong(*figure, (now - std::exchange(last, now)).Level().Normalised(), facing);
            NoteWhereItStands();
        });
        move.OnComplete([this, figure, facing] {
            figure->SetForward(facing);
            NoteWhereItStands();
        });
    }
    m_move = engine::Tweens::Get().Start(std::move(move));
}

void NetworkPlayer::ResetTween() { m_move.Stop(); }

// --- The own player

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
            // A place in the world would be taken for one on the vehicle.
            LoggerUtils::LogError(engine::Format("not find vehicleId:{0}", BindInfo->Id), "vehicle",
                                  LoggerUtils::red);
            return;
        }
        move->position = vehicle->PointToLocal(target);
        // The receiver turns the angles back in the same way.
        move->rotation = vehicle->DirectionToLocal(CurrentDirection);
        move->IsRelativeMove = true;
    }
    engine::MessageBus::Get().Post(Message::Type::MovePlayer, move);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
