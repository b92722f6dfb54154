#include "client/core/BasicTypeConvert.h"
#include "client/core/GlobalData.h"
#include "client/core/NetworkUtility.h"
#include "client/core/SessionRecords.h"
#include "client/core/objects/NetworkAvatar.h"
#include "client/core/objects/NetworkNpc.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/WorldCallbacks.h"
#include "client/framework/LoggerUtils.h"
#include "client/player/PlayerBinderFactory.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/voice/RtcHandlers.h"
#include "client/world/WorldService.h"
#include "engine/scene/Application.h"

// Creates and removes the scene objects of players and NPCs near the local player.

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

/// Returns the registry of players and objects in the current space. Each scene load creates a new registry,
/// so don't keep the reference.
NetworkSetting& CurrentRegistry() { return *NetworkSetting::Instance(); }

/// Returns the player with this id: the local player, or another one nearby. Returns null if there's neither.
std::shared_ptr<NetworkPlayer> FindPlayer(uint64_t id) {
    if (const auto other = CurrentRegistry().GetPlayer(id)) return other;
    const auto& me = GlobalData::Instance().Me;
    const bool isMe = me && me->NetworkId == id;
    return isMe ? me : nullptr;
}

}  // namespace

// ---- Incoming changes

void NetworkManager::SetCurrentState(State state) {
    const bool hasChanged = state != m_currentState;
    m_currentState = state;
    const bool hasEnteredSpace = hasChanged && state == State::EnterSpace;
    if (!hasEnteredSpace) return;

    // Create the players and NPCs that the server has reported before the local player was in the space. Copy
    // both lists, because listeners may change them while they're read.
    const auto players = GetWorldService().GetNearbyPlayerDictionary();
    const auto npcs = GetWorldService().GetNearByNpcDictionary();
    for (const auto& [id, player] : players) {
        if (!CurrentRegistry().GetPlayer(id)) SolveNearbyPlayerEnter(player);
    }
    for (const auto& [id, npc] : npcs) {
        // An NPC without an object shows no skin yet, so its skin counts as changed.
        if (!CurrentRegistry().GetNearbyNPC(id)) SolveNearbyNpcAdd(npc, /*skinChanged=*/true);
    }
}

void NetworkManager::SolveNearbyPlayerEnter(const PlayerRecord& info) {
    // If the local player isn't in the space yet, SetCurrentState() adds the others later.
    if (m_currentState != State::EnterSpace) return;
    m_playerQueues.Add(info->Id, {.info = info, .enters = true}, engine::Now());
}

void NetworkManager::SolveNearbyPlayerLeave(const PlayerRecord& info) {
    m_playerQueues.Add(info->Id, {.info = info, .enters = false}, engine::Now());
}

void NetworkManager::SolveNearbyNpcAdd(const NpcRecord& info, bool skinChanged) {
    m_npcQueues.Add(info->Id, {.info = info, .enters = true, .skinChanged = skinChanged}, engine::Now());
}

void NetworkManager::SolveNearbyNpcDelete(const NpcRecord& info) {
    m_npcQueues.Add(info->Id, {.info = info, .enters = false}, engine::Now());
}

void NetworkManager::CheckNearbyTimeouts() {
    m_playerQueues.CheckTimeouts(engine::Now());
    m_npcQueues.CheckTimeouts(engine::Now());
}

/// Removes all players and objects nearby, including those that are still being created.
void NetworkManager::RemoveAllNearby() {
    // Clear the queues first, or waiting players would appear in the next space.
    m_playerQueues.Clear();
    m_npcQueues.Clear();

    NetworkSetting& registry = CurrentRegistry();
    registry.DeleteAllPlayer();
    // This also removes all NPCs.
    registry.DeleteAllObjects();
}

// ---- Players

/// Creates a player who has come near, or removes one who has left. Calls `done` afterwards.
void NetworkManager::DealPlayerMsg(const PlayerMsg& message, const Done& done) {
    if (message.enters) {
        CreateNearbyPlayer(message.info, done);
        return;
    }

    const uint64_t id = message.info->Id;
    if (const auto player = CurrentRegistry().GetPlayer(id)) {
        Raise(NetworkEvent::PlayerLeave, player);
        CurrentRegistry().DeletePlayer(id);
    }
    done();
}

/// Creates a player with an avatar. Calls `done` when the player is complete or can't be created.
void NetworkManager::CreateNearbyPlayer(const PlayerRecord& info, const Done& done) {
    // The player may have left while this operation was waiting in its queue. A player who has returned has
    // a new `info`, and a new operation in the queue.
    const bool hasLeft = GetWorldService().GetNearbyPlayer(info->Id) != info;
    if (hasLeft) {
        done();
        return;
    }

    const auto player = std::make_shared<NetworkPlayer>(info, /*isSelfPlayer=*/false);
    CurrentRegistry().AddPlayer(player);
    // The registry refuses a second player with the same id.
    const bool isRefused = CurrentRegistry().GetPlayer(info->Id) != player;
    if (isRefused) {
        player->OnDestroy();
        done();
        return;
    }

    NetworkUtility::InitPlayer(player, info, [this, player, info, done] {
        // False if the player has left, or if RefreshPlayerAvatarOther() has requested another avatar. That
        // function then announces the player.
        const bool hasNewAvatar = player->ConsumeNewAvatar();
        if (hasNewAvatar) {
            engine::CatchAndLog("Can't complete a player who enters",
                                [&] { AnnounceNearbyPlayer(player, info); });
        }
        done();
    });
}

/// Completes a player whose avatar has just been created: adds the avatar's components, tells the listeners,
/// and passes the server's data on to the avatar.
void NetworkManager::AnnounceNearbyPlayer(const std::shared_ptr<NetworkPlayer>& player,
                                          const PlayerRecord& info) {
    AddAvatarHandlers(*player, /*hasNewFace=*/true);
    Raise(NetworkEvent::PlayerAdd, player);
    UpdatePlayerInfo(*player, /*info=*/info, /*message=*/info, /*playerInfoChanged=*/true,
                     /*playerStateChanged=*/true, GetTimeStamp());
}

/// Adds the components that animate the player's avatar, and that let the user hear the player.
void NetworkManager::AddAvatarHandlers(NetworkPlayer& player, bool hasNewFace) {
    if (!player.Avatar) return;
    PlayerBinderFactory::AddOtherPlayerBinder(&player.Avatar->Owner(), player.Platform);
    player.Avatar->Owner().GetOrAddComponent<Rtc::RtcOtherPlayerHandler>();
    // This flag tells that the face must be created again.
    if (hasNewFace) player.Avatar->OnFaceChanged = true;
}

void NetworkManager::UpdatePlayerInfo(NetworkPlayer& player, const PlayerRecord& info,
                                      const PlayerRecord& message, bool playerInfoChanged,
                                      bool playerStateChanged, uint64_t timeStamp) {
    player.BindInfo = BasicTypeConvert::ToVehicleBindInfo(info->BindInfo);
    player.bBindVehicle = info->IsBindVehicle;
    if (playerInfoChanged) player.ReceivePlayerInfo(info);
    const bool hasNewFace = player.Avatar && message->FacesVersion.value_or(0) > player.facesVersion;
    // This flag tells that the face must be created again.
    if (hasNewFace) player.Avatar->OnFaceChanged = true;
    if (playerStateChanged) player.ReceivePlayerStateData(info->Basicstate);
    engine::CatchAndLog("Can't apply the data of a player", [&] { player.ReceiveData(*message, timeStamp); });
}

void NetworkManager::RefreshPlayerAvatarOther(const PlayerRecord& info, std::function<void()> onFinish) {
    const auto player = CurrentRegistry().GetPlayer(info->Id);
    if (!player) {
        using APPFramework::Utility::LoggerUtils;
        LoggerUtils::LogError(
            engine::Format("@NetworkManager RefreshPlayerAvatarOther {0} not exist ！！！！！！", info->Id),
            "NetworkManager", LoggerUtils::red);
        return;
    }
    NetworkUtility::InitPlayer(player, info, [this, player, info, onFinish = std::move(onFinish)] {
        // False if another refresh has replaced this one, or if the player has left.
        const bool hasNewAvatar = player->ConsumeNewAvatar();
        if (hasNewAvatar) {
            // The new avatar has no face yet, so it needs one even if the version is still the same.
            const bool hasNewFace = info->FacesVersion && *info->FacesVersion >= player->facesVersion;
            AddAvatarHandlers(*player, hasNewFace);
            // Listeners learn of a new avatar in the same way as of a new player.
            Raise(NetworkEvent::PlayerAdd, player);
            // Pass the known variables and hand poses on to the new avatar. They aren't a new update from the
            // server, so they get an arbitrary time stamp.
            constexpr uint64_t ArbitraryTime = 1111;
            UpdatePlayerInfo(*player, /*info=*/info, /*message=*/info, /*playerInfoChanged=*/false,
                             /*playerStateChanged=*/false, ArbitraryTime);
        }
        if (onFinish) onFinish();
    });
}

void NetworkManager::SolvePlayerWalk(const QELBase::Proto::CSCliPlayerWalkReq& msg) {
    const uint64_t id = msg.msgplayerid().nid();
    const auto player = CurrentRegistry().GetPlayer(id);
    if (!player) return;
    player->ReceiveMoveData({.PlayerId = id,
                             .Direction = NetworkUtility::ToVector3(msg.msgdir()),
                             .StartPos = NetworkUtility::ToVector3(msg.msgstartpos()),
                             .EndPos = NetworkUtility::ToVector3(msg.msgendpos())});
}

void NetworkManager::SolvePlayerFacesDataNew(uint64_t playerId, uint32_t version, const std::string& faces) {
    const auto player = FindPlayer(playerId);
    if (!player) return;
    const bool isOutdated = version < player->facesVersion;
    if (isOutdated) return;

    player->faces = faces;
    player->ReceivePlayerFaceData(faces);
    player->facesVersion = version;
}

NetworkManager::PlayerRecord NetworkManager::GetNearByPlayer(uint64_t playerId) {
    const auto& me = GlobalData::Instance().Me;
    const bool isMe = me && me->playerInfo->Id == playerId;
    return isMe ? nullptr : GetWorldService().GetNearbyPlayer(playerId);
}

void NetworkManager::SetNetMsgVar(const QELBase::Proto::GameObject::MsgPlayer& message,
                                  const PlayerInfo& player, const std::string& name, uint64_t localPlayerId,
                                  std::string& value, std::string& localPlayerValue, bool& hasChanged) {
    const auto update = NetworkUtility::ToMapObject(message.msgchar().msgmapobj());
    const bool hasVariables = update && update->Object && update->Object->Pool;
    if (!hasVariables) return;
    const VarPool& variables = *update->Object->Pool;

    // Stays empty if the update removes the variable.
    std::string newValue;
    if (!variables.IsDeleted(name)) {
        const auto* text = std::get_if<std::string>(&variables.GetVar(name));
        const bool isNew = text && !text->empty() && *text != value;
        if (!isNew) return;
        newValue = *text;
    }

    const MapObjectInfo* mapObject = player.Char ? player.Char->MapObj.get() : nullptr;
    const bool isLocalPlayer =
        mapObject && mapObject->Object && mapObject->Object->InstanceId == localPlayerId;
    if (isLocalPlayer) localPlayerValue = newValue;
    value = newValue;
    hasChanged = true;
}

// ---- NPCs

/// Creates the object of an NPC that has come near, or removes that of one that has left. Calls `done`
/// afterwards.
void NetworkManager::DealNPCMsg(const NpcMsg& message, const Done& done) {
    if (message.enters) {
        CreateNearbyNpc(message, done);
        return;
    }

    const uint64_t id = message.info->Id;
    // Call RemoveNearbyNPC() last: it removes the data from which DeleteObject() reads the NPC's skin.
    CurrentRegistry().DeleteObject(id);
    CurrentRegistry().RemoveNearbyNPC(id);
    done();
}

namespace {

/// Creates the object that shows the NPC, from a template of the space or else from a global one. Returns
/// null if neither has a template for it.
NetworkObject* InstantiateNpc(const Defines::NpcInfo& info) {
    const engine::Vector3 position = info.Position();
    const engine::Vector3 direction = info.Direction();
    return NetworkManager::InstantiateNetworkObject(info.StaticId.value_or(0), info.LocalSkinID, position.x,
                                                    position.y, position.z, direction.x, direction.y,
                                                    direction.z, /*parent=*/nullptr, /*global=*/false);
}

}  // namespace

/// Finds or creates the object of an NPC. Calls `done` when it's there or can't be created.
void NetworkManager::CreateNearbyNpc(const NpcMsg& message, const Done& done) {
    // If the local player isn't in the space yet, SetCurrentState() adds the NPCs later.
    if (m_currentState != State::EnterSpace) {
        done();
        return;
    }

    const NpcRecord& info = message.info;
    CurrentRegistry().AddNearbyNPC(info->Id, info);
    const uint64_t now = GetTimeStamp();

    // CreateNetworkObject() may have created the object before the server reported it.
    if (NetworkObject* existing = CurrentRegistry().GetObject(info->Id)) {
        const bool hasNpc = CurrentRegistry().GetNpc(info->Id) != nullptr;
        if (!hasNpc) RegisterNpc(info, *existing, now);
        done();
        return;
    }

    if (NetworkObject* created = InstantiateNpc(*info)) {
        RegisterNpc(info, *created, now);
        done();
    } else {
        RequestNpcObject(message, now, done);
    }
}

/// Asks the listeners to create the object of an NPC for which the client has no template.
void NetworkManager::RequestNpcObject(const NpcMsg& message, uint64_t now, const Done& done) {
    // The listener that creates the object calls `done`. Without listeners, nobody would.
    if (m_listeners.Empty()) {
        done();
        return;
    }

    const auto request = std::make_shared<InstantiateNPCMessage>();
    request->staticId = message.info->StaticId.value_or(0);
    request->instanceId = message.info->Id;
    request->timeStamp = now;
    request->info = message.info;
    request->skinChanged = message.skinChanged;
    request->onComplete = done;
    Raise(NetworkEvent::InstantiateNPC, request);
}

/// Makes `object` the scene object of this NPC.
void NetworkManager::RegisterNpc(const NpcRecord& info, NetworkObject& object, uint64_t now) {
    CurrentRegistry().AddNpc(std::make_shared<NetworkNpc>(info, &object));
    // CreateNetworkObject() has already given its objects their id and registered them.
    const bool isRegistered = CurrentRegistry().GetObject(info->Id) == &object;
    if (!isRegistered) {
        object.Id = info->Id;
        object.OnIDChanged.Raise(info->Id);
        CurrentRegistry().AddObject(&object);
    }

    object.Owner().SetActive(true);
    object.OwnerId = info->OwnerId;
    if (info->Pool) object.ReceiveVarPool(info->Pool, now);
    if (info->ClientFunctions) object.ReceiveClientFunctions(*info->ClientFunctions);
    // The first state is complete. From now on, only the local player moves the object if it's their own.
    object.Inited = true;
}

void NetworkManager::DeleteNetObject(EnumGameObjectType etype, uint64_t nid, bool keepGO) {
    if (etype == EnumGameObjectType::Npc) {
        if (!keepGO) CurrentRegistry().DeleteObject(nid);
        CurrentRegistry().RemoveNearbyNPC(nid);
    }

    const bool removesPlayer = etype == EnumGameObjectType::Player && !keepGO;
    if (removesPlayer) {
        const auto player = CurrentRegistry().GetPlayer(nid);
        // Without such a player, the event has no data.
        Raise(NetworkEvent::PlayerLeave, player ? engine::Payload(player) : engine::Payload());
        CurrentRegistry().DeletePlayer(nid);
    }
}

// ---- Creating objects

namespace {

/// Takes the object that was added to the pool last. Returns null if the pool is empty.
NetworkObject* TakePooled(NetworkObjectTable& table, PoolKey key) {
    const auto found = table.ObjectPool.find(key);
    if (found == table.ObjectPool.end()) return nullptr;

    NetworkObjectTable::Objects& pool = found->second;
    NetworkObject* object = nullptr;
    // Objects in the pool may have been destroyed by now. Skip those.
    while (!object && !pool.empty()) {
        object = pool.back().Get();
        pool.pop_back();
    }
    if (pool.empty()) table.ObjectPool.erase(found);
    return object;
}

/// Returns null if there's no template for this key, or if the template has no NetworkObject.
NetworkObject* MakeFromTemplate(const NetworkObjectTable& table, PoolKey key, engine::SceneObject* parent) {
    const auto found = table.ObjectPrefabsDict.find(key);
    const bool hasTemplate = found != table.ObjectPrefabsDict.end() && found->second;
    if (!hasTemplate) return nullptr;

    engine::SceneObject* instance = engine::Instantiate(found->second->Root(), parent);
    const auto object = instance->GetComponent<NetworkObject>();
    if (!object) {
        instance->Destroy();
        return nullptr;
    }
    // Only objects that a scene contains from the start are static. The event updates the copy of this flag
    // that scripts see.
    object->IsStatic = false;
    object->OnStaticChanged.Raise(false);
    return object;
}

/// Takes an object from the registry's pool or creates it from a template. Returns null if there's neither.
/// `Registry`: NetworkSetting or NetworkSettingGlobal.
template <typename Registry>
NetworkObject* TakeOrCreate(PoolKey key, engine::SceneObject* parent) {
    Registry& registry = *Registry::Instance();
    if (!registry.Inited) registry.Init();
    if (NetworkObject* pooled = TakePooled(registry, key)) {
        pooled->Owner().SetParent(parent);
        return pooled;
    }
    return MakeFromTemplate(registry, key, parent);
}

}  // namespace

NetworkObject* NetworkManager::InstantiateNetworkObject(uint64_t staticId, int32_t skinID, float position_x,
                                                        float position_y, float position_z, float direction_x,
                                                        float direction_y, float direction_z,
                                                        engine::Transform* parent, bool global) {
    const PoolKey key{staticId, skinID};
    engine::SceneObject* parentObject = parent ? &parent->Owner() : nullptr;
    NetworkObject* object = nullptr;
    if (!global) object = TakeOrCreate<NetworkSetting>(key, parentObject);
    if (!object) object = TakeOrCreate<NetworkSettingGlobal>(key, parentObject);
    if (!object) return nullptr;

    object->StaticId = staticId;
    // The server's first state for this object hasn't been applied yet.
    object->Inited = false;
    engine::Transform& transform = object->Transform();
    transform.SetPosition({position_x, position_y, position_z});
    // A template may have a scale factor for its new objects. Objects from a pool have the factor 1.
    transform.SetLocalScale(transform.LocalScale() * object->LocalScale());
    transform.SetRotation(engine::Quaternion::Euler({direction_x, direction_y, direction_z}));
    object->Owner().SetActive(true);
    return object;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
