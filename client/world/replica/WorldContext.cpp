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
    constexpr int32_t NoDetail = 0;
    RaiseOrLog(worldEvent, type, WorldErrorCode::DEFAULT_ERROR, NoDetail, data);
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

/// Parses a packed object. `arena` owns the result.
const GameObject::MsgAnyMapObject& Unpack(const std::string& bytes, google::protobuf::Arena& arena) {
    using Object = GameObject::MsgAnyMapObject;
    auto* object = google::protobuf::Arena::CreateMessage<Object>(&arena);
    const bool isValid = object->ParseFromString(bytes);
    if (!isValid) throw engine::InvalidArgumentError(Utils::DataParser::ErrorText<Object>(bytes.size()));
    return *object;
}

/// Passes a command to a player or NPC; does nothing if `receiver` is null. Takes a copy of the pointer,
/// because a listener may remove the record.
template <typename Record>
void PassCommand(std::shared_ptr<Record> receiver, const std::string& command) {
    if (receiver) receiver->ReceiveInteractionUpd(command);
}

}  // namespace

// --- Roles and spaces

void WorldContext::UpdateRoleList(const QELBase::Proto::SCRoleListRes& roleList) {
    // The list also tells when each avatar model may be used.
    AvatarExpire = nullptr;
    if (!roleList.modelconfig().empty()) {
        CatchAndLog([&] { AvatarExpire = JsonData::Parse(roleList.modelconfig()); });
    }
    RoleList.clear();
    for (const auto& role : roleList.arrplayerlist()) {
        CatchAndLog([&] { RoleList.push_back(ToPlayer(role)); });
    }
    SelectFirstRole();
}

/// Makes the first character in RoleList the local player. If the list is empty, there is none.
void WorldContext::SelectFirstRole() {
    if (RoleList.empty()) {
        selectedPlayer = nullptr;
        return;
    }
    const std::shared_ptr<PlayerInfo>& firstRole = RoleList.front();
    if (!selectedPlayer) {
        selectedPlayer = firstRole;
        return;
    }

    // Others listen to the events of the local player's record, so update the record instead of replacing it.
    // Its other members are updated when the user enters a space.
    selectedPlayer->Id = firstRole->Id;
    selectedPlayer->Gender = firstRole->Gender;
    selectedPlayer->Name = firstRole->Name;
    selectedPlayer->StaticId = firstRole->StaticId;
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
    // The message contains no world and no space if the user has left the world.
    if (IsPresent(msg.msgworldspace())) StoreSpaceParams(msg.msgworldspace());
    UpdateChatBan(*player);
    UpdateLocalPlayer(player);

    CurrentWorld = world;
    CurrentSpace = space;
    InitPosition = player->Position();
    // Without a direction in the message, InitRotation keeps its old value.
    if (source.msgchar().msgmapobj().msgposdir().has_msgdirection()) {
        InitRotation = engine::Quaternion::Euler(player->Direction());
    }
    return MakeEnterWorldUpd(msg);
}

/// Returns the data for the listeners of ENTER_WORLD_SUCCESS. Call this after storing the new space's state.
std::shared_ptr<EnterWorldUpd> WorldContext::MakeEnterWorldUpd(
    const QELBase::Proto::SCEnterWordSpaceUpd& msg) const {
    auto entered = std::make_shared<EnterWorldUpd>();
    entered->Player = selectedPlayer;
    entered->World = CurrentWorld;
    entered->Space = CurrentSpace;
    entered->ResourcesDir = msg.resourcesdir();
    entered->ResourcesName = msg.resourcename();
    entered->CurrentSpaceInitParams = CurrentSpaceInitParams;
    entered->InitPosition = InitPosition;
    entered->InitRotation = InitRotation;
    entered->ForbidCnt = ForbidCnt;
    entered->UnForbidTime = UnForbidTime;
    return entered;
}

/// Updates the local player from the record that came with the entry into a space.
void WorldContext::UpdateLocalPlayer(const std::shared_ptr<PlayerInfo>& player) {
    const bool isOtherRole = !selectedPlayer || selectedPlayer->Id != player->Id;
    // Change `selectedPlayer` to this character's record from the role list, if there is one.
    if (isOtherRole) FindPlayerAndSet(player->Id);

    // Hold the record, because a listener may replace `selectedPlayer`.
    const auto localPlayer = selectedPlayer;
    if (localPlayer) {
        // ReceivePlayerChanged() raises the events, but skips empty values. UpdateAllFileds() then takes
        // these over, too.
        localPlayer->ReceivePlayerChanged(*player);
        localPlayer->UpdateAllFileds(*player);
    } else {
        selectedPlayer = player;
    }
}

/// Reads from the player's variables how often the user was banned from the chat (ForbidCnt), and for how
/// many more seconds (UnForbidTime).
void WorldContext::UpdateChatBan(const PlayerInfo& player) {
    // Forget the chat ban if the user has entered the space with a different character than last time. For
    // the same character, the old values stay valid unless `player` has new ones.
    const bool isOtherRole = player.Id != m_lastEnteredId;
    if (isOtherRole) ForbidCnt = UnForbidTime = 0;
    m_lastEnteredId = player.Id;
    if (!player.Pool) return;

    using Key = NetworkObjectParamsKey;
    const auto* count = std::get_if<int64_t>(&player.Pool->GetVar(Key::ForbidCnt));
    if (count) ForbidCnt = *count;

    const auto* endSeconds = std::get_if<int64_t>(&player.Pool->GetVar(Key::ForbidTime));
    if (endSeconds) {
        const auto nowSeconds = static_cast<int64_t>(EnterWorldSpaceTimestamp / 1000);
        UnForbidTime = *endSeconds > nowSeconds ? *endSeconds - nowSeconds : 0;
    }
}

std::shared_ptr<SpaceChangedUpd> WorldContext::ExtractSpaceParam(const GameObject::MsgWorldSpace& space) {
    if (!IsPresent(space)) return nullptr;
    StoreSpaceParams(space);
    return std::make_shared<SpaceChangedUpd>(CurrentSpaceInitParams, CurrentSpaceCopyId);
}

/// Stores the variables (as JSON) and the copy id of the space that the user is in. A copy is an instance of
/// a space.
void WorldContext::StoreSpaceParams(const GameObject::MsgWorldSpace& space) {
    const auto& id = space.msgobject().instanceid();
    const bool isCopy = id.etype() == GameObject::Copy;
    CurrentSpaceCopyId = isCopy ? id.nid() : 0;

    const auto variables = ToVarPool(space.msgobject().varpool());
    CurrentSpaceInitParams = variables ? VarsToJson(variables->AllVars, variables->DelVars) : "";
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

    // The server sends objects either packed or plain. If a message has packed ones, its plain ones are
    // ignored.
    const bool hasPackedObjects = !msg.bytesaddorupdobjs().empty();
    if (!hasPackedObjects) {
        for (const auto& object : msg.arraddorupdobjs()) ProcNearby(object, worldEvent);
        return;
    }

    // Parse all packed objects in the same small buffer, because it stays in the processor's cache.
    std::array<char, 16 * 1024> memory;
    for (const std::string& bytes : msg.bytesaddorupdobjs()) {
        google::protobuf::Arena arena(memory.data(), memory.size());
        CatchAndLog([&] { ProcNearby(Unpack(bytes, arena), worldEvent); });
    }
}

/// Adds or updates the player, the NPC, or both, that a message contains.
void WorldContext::ProcNearby(const GameObject::MsgAnyMapObject& nearbyObj,
                              const WorldEventList& worldEvent) {
    // An error in one part must not keep the other part from being read.
    if (nearbyObj.has_msgplayer()) {
        CatchAndLog([&] { AddOrUpdatePlayer(nearbyObj.msgplayer(), worldEvent); });
    }
    if (nearbyObj.has_msgnpc()) {
        CatchAndLog([&] { AddOrUpdateNpc(nearbyObj.msgnpc(), worldEvent); });
    }
}

void WorldContext::AddOrUpdatePlayer(const GameObject::MsgPlayer& message, const WorldEventList& worldEvent) {
    const auto player = ToPlayer(message);
    if (nearByPlayers.Has(player->Id)) {
        SolvePlayerChanged(player);
    } else {
        nearByPlayers.Set(player->Id, player);
        RaiseWorldEvent(worldEvent, WorldEventType::NEARBY_PLAYER_ENTER, player);
    }
}

void WorldContext::AddOrUpdateNpc(const GameObject::MsgNpc& message, const WorldEventList& worldEvent) {
    const auto npc = ToNpc(message);
    const auto known = Find(nearByObjects, npc->Id);
    if (known) {
        // The record doesn't tell which values the update contains, so Update() looks at the message, too.
        known->Update(*npc, message);
    } else {
        nearByObjects.Set(npc->Id, npc);
        RaiseWorldEvent(worldEvent, WorldEventType::NEARBY_NPC_ADD, npc);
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
    for (const auto& id : msg.dstids()) {
        if (id.etype() == GameObject::Player) {
            PassCommand(Find(nearByPlayers, id.nid()), command);
        } else if (id.etype() == GameObject::Npc) {
            PassCommand(Find(nearByObjects, id.nid()), command);
        }
    }

    // A command without receivers is for the local player.
    const bool isForLocalPlayer = msg.dstids().empty();
    if (IsReplaceLogout(msg)) {
        RaiseWorldEvent(worldEvent, WorldEventType::REPLACE_LOGOUT, command);
        Clear();
    } else if (isForLocalPlayer) {
        PassCommand(selectedPlayer, command);
    }
}

bool WorldContext::IsReplaceLogout(const QELBase::Proto::SCInteractionUpd& msg) {
    return msg.dstids().empty() && msg.strcmd() == strReplaceLogout;
}

/// Handles a move of a nearby player. Throws if a part of the move is missing.
void WorldContext::SolvePlayerWalk(const QELBase::Proto::CSCliPlayerWalkReq& message) {
    const auto direction = ToVector(RequirePresent(message.msgdir()));
    const auto start = ToVector(RequirePresent(message.msgstartpos()));
    const auto end = ToVector(RequirePresent(message.msgendpos()));
    const uint64_t playerId = RequirePresent(message.msgplayerid()).nid();

    const auto player = Find(nearByPlayers, playerId);
    if (player) {
        player->ReceivePlayerWalk(direction, start, end, EWalkAction::None, /*updateTransInfo=*/true);
    }
}

/// Handles a new pose of a nearby player's body part.
void WorldContext::SolveBodyChange(const QELBase::Proto::CSCliBodyPartChgPosReq& message) {
    // Throw if a part of the pose is missing. ToTransformInfo() would replace it by zero.
    const auto& pose = message.msgposdir();
    RequirePresent(pose.msgposition());
    RequirePresent(pose.msgdirection());
    const uint64_t playerId = RequirePresent(message.msgplayerid()).nid();

    const auto player = Find(nearByPlayers, playerId);
    if (player) player->ReceiveBodyChange(message.bodypart(), ToTransformInfo(pose));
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
