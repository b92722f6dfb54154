#include "client/core/Message.h"
#include "client/core/objects/NetworkPlayer.h"
#include "session/Session.h"

// The classes of players and networked objects don't send requests to the world server themselves. They post
// the requests on the message bus, and the functions in this file send them.

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;
using Topic = Message::Type;

/// From now on, sends the requests that other classes post on the message bus.
void Session::ForwardRequestsToServer() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topic::MovePlayer, {this, &Session::OnMovePlayer}, engine::Immediately);
    bus.Subscribe(Topic::SyncPlayerPose, {this, &Session::OnSyncPlayerPose}, engine::Immediately);
    bus.Subscribe(Topic::SyncObject, {this, &Session::OnSyncObject}, engine::Immediately);
    bus.Subscribe(Topic::DestroyObject, {this, &Session::OnDestroyObject}, engine::Immediately);
}

/// Sends a move of the local player.
void Session::OnMovePlayer(const std::shared_ptr<Message::MovePlayer>& move) {
    NetworkManager::Instance()->SendPlayerWalk({.PlayerId = move->playerId,
                                                .Direction = move->rotation,
                                                .StartPos = move->from,
                                                .EndPos = move->position,
                                                .IsRelativeMove = move->IsRelativeMove,
                                                .walkAction = move->walkAction});
}

/// Sends the position and direction of the local player's head, or of one hand.
void Session::OnSyncPlayerPose(const std::shared_ptr<Message::SyncPlayerPose>& pose) {
    const auto& position = pose->position;
    const auto& direction = pose->direction;
    NetworkManager::Instance()->SendPoseChange(pose->playerId, pose->partId, position.x, position.y,
                                               position.z, direction.x, direction.y, direction.z);
}

/// Sends a text command for networked objects: for all in `instanceIds` or, if that is empty, for the object
/// `id`.
void Session::OnSyncObject(const std::shared_ptr<Message::SyncObject>& request) {
    NetworkManager& manager = *NetworkManager::Instance();
    const std::string cmd = request->cmd;
    if (request->instanceIds.empty())
        manager.SendInteractionRequest(request->id, cmd, static_cast<int32_t>(request->objectType),
                                       request->response);
    else
        manager.SendInteractionRequest(request->instanceIds, cmd, request->response);
}

void Session::OnDestroyObject(const std::shared_ptr<Message::DestroyObject>& request) {
    NetworkManager::Instance()->DeleteNetworkObject(
        request->instanceId, static_cast<int32_t>(request->objectType), /*answer=*/nullptr);
}

}  // namespace Hotfix
