#include "client/core/Message.h"
#include "client/core/objects/NetworkPlayer.h"
#include "session/Session.h"

// The classes of players and networked objects don't send requests to the world server themselves. They post
// the requests on the message bus, and the functions in this file send them.

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;
using Topic = Message::Type;

void Session::ForwardRequests() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topic::MovePlayer, {this, &Session::OnMovePlayer}, /*immediate=*/true);
    bus.Subscribe(Topic::SyncPlayerPose, {this, &Session::OnSyncPlayerPose}, /*immediate=*/true);
    bus.Subscribe(Topic::SyncObject, {this, &Session::OnSyncObject}, /*immediate=*/true);
    bus.Subscribe(Topic::DestroyObject, {this, &Session::OnDestroyObject}, /*immediate=*/true);
}

void Session::OnMovePlayer(const std::shared_ptr<Message::MovePlayer>& move) {
    NetworkManager::Instance()->SendPlayerWalk({.PlayerId = move->playerId,
                                                .Direction = move->rotation,
                                                .StartPos = move->from,
                                                .EndPos = move->position,
                                                .IsRelativeMove = move->IsRelativeMove,
                                                .walkAction = move->walkAction});
}

void Session::OnSyncPlayerPose(const std::shared_ptr<Message::SyncPlayerPose>& pose) {
    const auto& position = pose->position;
    const auto& direction = pose->direction;
    NetworkManager::Instance()->SendPoseChange(pose->playerId, pose->partId, position.x, position.y,
                                               position.z, direction.x, direction.y, direction.z);
}

void Session::OnSyncObject(const std::shared_ptr<Message::SyncObject>& order) {
    NetworkManager& manager = *NetworkManager::Instance();
    const std::string cmd = order->cmd;
    // A command is for one object, or for all objects in `instanceIds`.
    if (order->instanceIds.empty())
        manager.SendInteractionRequest(order->id, cmd, static_cast<int32_t>(order->objectType),
                                       order->response);
    else
        manager.SendInteractionRequest(order->instanceIds, cmd, order->response);
}

void Session::OnDestroyObject(const std::shared_ptr<Message::DestroyObject>& order) {
    NetworkManager::Instance()->DeleteNetworkObject(order->instanceId,
                                                    static_cast<int32_t>(order->objectType), nullptr);
}

}  // namespace Hotfix
