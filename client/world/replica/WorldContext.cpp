#include "client/world/replica/WorldContext.h"

#include <google/protobuf/arena.h>

#include <algorithm>
#include <array>

#include "client/protocol/world_protocal_define.pb.h"
#include "client/world/native/DataParser.h"
#include "client/world/replica/MessageHelpers.h"
#include "client/world/replica/NetworkObjectParamsKey.h"
#include "client/world/replica/ProtobufTransUtils.h"

namespace Telvo::Zuzi::QEL::World::Core {

using namespace Protocol::Defines;
using namespace Utils::ProtobufTransUtils;
using engine::JsonData;
using engine::Payload;

namespace {

void RaiseWorldEvent(const WorldEventList& worldEvent, WorldEventType type, const Payload& data) {
    RaiseOrLog(worldEvent, type, WorldErrorCode::DEFAULT_ERROR, 0, data);
}

/// Returns the record with this id, or null. Returns a shared pointer, because a listener may remove the
/// record from `near` while the caller still uses it.
template <typename Record>
std::shared_ptr<Record> Find(const engine::OrderedMap<uint64_t, std::shared_ptr<Record>>& near, uint64_t id) {
    const auto* known = near.Find(id);
    return known ? *known : nullptr;
}

/// Removes the record with this id from `near`. Raises the event first, so that listeners can still look up
/// the record. If there is no such record, raises the event without data.
template <typename Dictionary>
void RemoveNearby(Dictionary& near, uint64_t id, const WorldEventList& worldEvent, WorldEventType type) {
    const auto known = Find(near, id);
    RaiseWorldEvent(worldEvent, type, known ? Payload(known) : Payload());
    near.Remove(id);
}

const GameObject::MsgAnyMapObject& Unpack(const std::string& bytes, google::protobuf::Arena& arena) {
    using Object = GameObject::MsgAnyMapObject;
    auto* object = google::protobuf::Arena::CreateMessage<Object>(&arena);
    if (object->ParseFromString(bytes)) return *object;
    throw engine::InvalidArgumentError(Utils::DataParser::ErrorText<Object>(bytes.size()));
}

}  // namespace

// --- Roles and spaces

void WorldContext::UpdateRoleList(const QELBase::Proto::SCRoleListRes& roleList) {
    AvatarExpire = nullptr;
    if (!roleList.modelconfig().empty()) {
        CatchAndLog([&] { AvatarExpire = JsonData::Parse(roleList.modelconfig()); });
    }
    RoleList.clear();
    for (const auto& role : roleList.arrplayerlist()) {
        CatchAndLog([&] { RoleList.push_back(ToPlayer(role)); });
    }

    if (RoleList.empty() || !selectedPlayer) {
        selectedPlayer = RoleList.empty() ? nullptr : RoleList.front();
        return;
    }
    const PlayerInfo& first = *RoleList.front();
    selectedPlayer->Id = first.Id;
    selectedPlayer->Gender = first.Gender;
    selectedPlayer->Name = first.Name;
    selectedPlayer->StaticId = first.StaticId;
}

void WorldContext::FindPlayerAndSet(uint64_t instanceId) {
    const auto role = std::find_if(RoleList.begin(), RoleList.end(),
                                   [&](const auto& player) { return player->Id == instanceId; });
    if (role != RoleList.end()) selectedPlayer = *role;
}

std::shared_ptr<EnterWorldUpd> WorldContext::SolveEnterWorldUpd(
    const QELBase::Proto::SCEnterWordSpaceUpd& msg, uint64_t timeStamp) {
    // Do everything that can fail first, so that a damaged message changes nothing.
    const auto world = ToWorld(msg.msgworld());
    const auto space = ToSpace(msg.msgworldspace());
    const auto& source = RequirePresent(msg.msgplayer().msgplayer());
    const auto player = ToPlayer(source);

    EnterWorldSpaceTimestamp = timeStamp;
    ExtractSpaceParam(msg.msgworldspace());
    UpdateChatBan(*player);

    if (!selectedPlayer || selectedPlayer->Id != player->Id) FindPlayerAndSet(player->Id);
    if (const auto own = selectedPlayer) {
        own->ReceivePlayerChanged(*player);
        own->UpdateAllFileds(*player);
    } else {
        selectedPlayer = player;
    }

    CurrentWorld = world;
    CurrentSpace = space;
    InitPosition = player->Position();
    if (source.msgchar().msgmapobj().msgposdir().has_msgdirection()) {
        InitRotation = engine::Quaternion::Euler(player->Direction());
    }
    return std::make_shared<EnterWorldUpd>(selectedPlayer, world, space, msg.resourcesdir(),
                                           msg.resourcename(), CurrentSpaceInitParams, InitPosition,
                                           InitRotation, ForbidCnt, UnForbidTime);
}

void WorldContext::UpdateChatBan(const PlayerInfo& player) {
    // Forget the chat ban if the user has entered the space with a different character than last time. For
    // the same character, the old values stay valid unless `player` has new ones.
    if (player.Id != m_enteredId) ForbidCnt = UnForbidTime = 0;
    m_enteredId = player.Id;
    if (!player.Pool) return;
    using Key = NetworkObjectParamsKey;
    if (const auto* count = std::get_if<int64_t>(&player.Pool->GetVar(Key::ForbidCnt))) ForbidCnt = *count;
    if (const auto* end = std::get_if<int64_t>(&player.Pool->GetVar(Key::ForbidTime))) {
        const auto now = static_cast<int64_t>(EnterWorldSpaceTimestamp / 1000);
        UnForbidTime = *end > now ? *end - now : 0;
    }
}

std::shared_ptr<SpaceChangedUpd> WorldContext::ExtractSpaceParam(const GameObject::MsgWorldSpace& space) {
    if (!IsPresent(space)) return nullptr;
    const auto& id = space.msgobject().instanceid();
    CurrentSpaceCopyId = id.etype() == GameObject::Copy ? id.nid() : 0;
    const auto variables = ToVarPool(space.msgobject().varpool());
    CurrentSpaceInitParams = variables ? VarsToJson(variables->AllVars, variables->DelVars) : "";
    return std::make_shared<SpaceChangedUpd>(CurrentSpaceInitParams, CurrentSpaceCopyId);
}

// --- Nearby players and objects

void WorldContext::SolveNearByUpd(const QELBase::Proto::SCMsgNearbyUpd& msg, WorldEventList worldEvent) {
    for (const auto& id : msg.arrdelids()) {
        if (id.etype() == GameObject::Player) {
            RemoveNearby(nearByPlayers, id.nid(), worldEvent, WorldEventType::NEARBY_PLAYER_LEAVE);
        } else if (id.etype() == GameObject::Npc) {
            RemoveNearby(nearByObjects, id.nid(), worldEvent, WorldEventType::NEARBY_NPC_DELETE);
        }
    }

    // A message contains either packed objects or plain ones, never both. Parse all packed objects in the
    // same small buffer, because it stays in the processor's cache.
    std::array<char, 16 * 1024> memory;
    for (const std::string& bytes : msg.bytesaddorupdobjs()) {
        google::protobuf::Arena arena(memory.data(), memory.size());
        CatchAndLog([&] { ProcNearby(Unpack(bytes, arena), worldEvent); });
    }
    if (!msg.bytesaddorupdobjs().empty()) return;
    for (const auto& object : msg.arraddorupdobjs()) ProcNearby(object, worldEvent);
}

void WorldContext::ProcNearby(const GameObject::MsgAnyMapObject& nearbyObj,
                              const WorldEventList& worldEvent) {
    if (nearbyObj.has_msgplayer()) {
        CatchAndLog([&] {
            const auto player = ToPlayer(nearbyObj.msgplayer());
            if (nearByPlayers.Has(player->Id)) return SolvePlayerChanged(player);
            nearByPlayers.Set(player->Id, player);
            RaiseWorldEvent(worldEvent, WorldEventType::NEARBY_PLAYER_ENTER, player);
        });
    }
    if (nearbyObj.has_msgnpc()) {
        CatchAndLog([&] {
            const auto npc = ToNpc(nearbyObj.msgnpc());
            if (const auto known = Find(nearByObjects, npc->Id))
                return known->Update(*npc, nearbyObj.msgnpc());
            nearByObjects.Set(npc->Id, npc);
            RaiseWorldEvent(worldEvent, WorldEventType::NEARBY_NPC_ADD, npc);
        });
    }
}

void WorldContext::SolvePlayerChanged(const std::shared_ptr<PlayerInfo>& mp) {
    if (!mp) return;
    const bool isOwn = selectedPlayer && selectedPlayer->Id == mp->Id;
    const auto player = isOwn ? selectedPlayer : Find(nearByPlayers, mp->Id);
    if (player) player->ReceivePlayerChanged(*mp);
}

void WorldContext::SolveInteractionUpd(const QELBase::Proto::SCInteractionUpd& msg,
                                       WorldEventList worldEvent) {
    const std::string& command = msg.strcmd();
    const auto receive = [&](auto receiver) {
        if (receiver) receiver->ReceiveInteractionUpd(command);
    };
    for (const auto& id : msg.dstids()) {
        if (id.etype() == GameObject::Player) receive(Find(nearByPlayers, id.nid()));
        if (id.etype() == GameObject::Npc) receive(Find(nearByObjects, id.nid()));
    }
    if (!msg.dstids().empty()) return;

    if (command == strReplaceLogout) {
        RaiseWorldEvent(worldEvent, WorldEventType::REPLACE_LOGOUT, command);
        Clear();
    } else {
        receive(selectedPlayer);
    }
}

void WorldContext::SolvePlayerWalk(const QELBase::Proto::CSCliPlayerWalkReq& message) {
    const auto direction = ToVector(RequirePresent(message.msgdir()));
    const auto start = ToVector(RequirePresent(message.msgstartpos()));
    const auto end = ToVector(RequirePresent(message.msgendpos()));
    if (const auto player = Find(nearByPlayers, RequirePresent(message.msgplayerid()).nid())) {
        player->ReceivePlayerWalk(direction, start, end, EWalkAction::None, true);
    }
}

void WorldContext::SolveBodyChange(const QELBase::Proto::CSCliBodyPartChgPosReq& message) {
    const auto& pose = message.msgposdir();
    RequirePresent(pose.msgposition());
    RequirePresent(pose.msgdirection());
    if (const auto player = Find(nearByPlayers, RequirePresent(message.msgplayerid()).nid())) {
        player->ReceiveBodyChange(message.bodypart(), ToTransformInfo(pose));
    }
}

void WorldContext::ClearNearby() {
    nearByPlayers.Clear();
    nearByObjects.Clear();
}

void WorldContext::Clear() {
    selectedPlayer = nullptr;
    CurrentWorld = nullptr;
    CurrentSpace = nullptr;
    InitPosition = {};
    RoleList.clear();
    CurrentSpaceCopyId = 0;
    ClearNearby();
}

}  // namespace Telvo::Zuzi::QEL::World::Core
