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

}  // namespace

// ---- Incoming changes

void NetworkManager::SetCurrentState(State state) {
    if (std::exchange(m_currentState, state) == state || state != State::EnterSpace) return;
    // Copy both lists, because listeners may change them while they're read.
    const auto players = GetWorldService().GetNearbyPlayerDictionary();
    const auto npcs = GetWorldService().GetNearByNpcDictionary();
    for (const auto& [id, player] : players) {
        if (!CurrentRegistry().GetPlayer(id)) SolveNearbyPlayerEnter(player);
    }
    for (const auto& [id, npc] : npcs) {
        if (!CurrentRegistry().GetNearbyNPC(id)) SolveNearbyNpcAdd(npc, true);
    }
}

void NetworkManager::SolveNearbyPlayerEnter(const PlayerRecord& info) {
    if (m_currentState == State::EnterSpace) playerMsgCache.Add(info->Id, {info, true}, engine::Now());
}

void NetworkManager::SolveNearbyPlayerLeave(const PlayerRecord& info) {
    playerMsgCache.Add(info->Id, {info, false}, engine::Now());
}

void NetworkManager::SolveNearbyNpcAdd(const NpcRecord& info, bool skinChanged) {
    npcMsgCache.Add(info->Id, {info, true, skinChanged}, engine::Now());
}

void NetworkManager::SolveNearbyNpcDelete(const NpcRecord& info) {
    npcMsgCache.Add(info->Id, {info, false, false}, engine::Now());
}

void NetworkManager::CheckNearbyTimeouts() {
    playerMsgCache.CheckTimeouts(engine::Now());
    npcMsgCache.CheckTimeouts(engine::Now());
}

void NetworkManager::RemoveAllNearby() {
    // Clear the queues first, or waiting players would appear in the next space.
    playerMsgCache.Clear();
    npcMsgCache.Clear();
    NetworkSetting& near = CurrentRegistry();
    near.DeleteAllPlayer();
    near.DeleteAllObjects();
}

// ---- Players

void NetworkManager::DealPlayerMsg(const PlayerMsg& message, const Done& done) {
    if (message.enters) return CreateNearbyPlayer(message.info, done);
    const uint64_t id = message.info->Id;
    if (const auto player = CurrentRegistry().GetPlayer(id)) {
        Raise(NetworkEvent::PlayerLeave, player);
        CurrentRegistry().DeletePlayer(id);
    }
    done();
}

void NetworkManager::CreateNearbyPlayer(const PlayerRecord& info, const Done& done) {
    // Do nothing if the player has left while this operation was waiting in its queue. A player who has
    // returned has a new `info`, and a new operation in the queue.
    if (GetWorldService().GetNearbyPlayer(info->Id) != info) return done();
    const auto player = std::make_shared<NetworkPlayer>(info, false);
    CurrentRegistry().AddPlayer(player);
    if (!player->Connected) {
        // There's already a player with this id, so discard the new one.
        player->OnDestroy();
        return done();
    }
    NetworkUtility::InitPlayer(player, info, [this, player, info, done] {
        if (player->ConsumeNewAvatar()) {
            engine::CatchAndLog("Can't complete a player who enters", [&] {
                AddAvatarHandlers(*player, true);
                Raise(NetworkEvent::PlayerAdd, player);
                UpdatePlayerInfo(*player, info, info, true, true, GetTimeStamp());
            });
        }
        done();
    });
}

void NetworkManager::AddAvatarHandlers(NetworkPlayer& player, bool withNewFace) {
    if (!player.Avatar) return;
    PlayerBinderFactory::AddOtherPlayerBinder(&player.Avatar->Owner(), player.Platform);
    player.Avatar->Owner().GetOrAddComponent<Rtc::RtcOtherPlayerHandler>();
    if (withNewFace) player.Avatar->OnFaceChanged = true;
}

void NetworkManager::UpdatePlayerInfo(NetworkPlayer& player, const PlayerRecord& curPlayer,
                                      const PlayerRecord& msgPlayer, bool playerInfoChanged,
                                      bool playerStateChanged, uint64_t timeStamp) {
    player.BindInfo = BasicTypeConvert::ToVehicleBindInfo(curPlayer->BindInfo);
    player.bBindVehicle = curPlayer->IsBindVehicle;
    if (playerInfoChanged) player.ReceivePlayerInfo(curPlayer);
    if (player.Avatar && msgPlayer->FacesVersion.value_or(0) > player.facesVersion)
        player.Avatar->OnFaceChanged = true;
    if (playerStateChanged) player.ReceivePlayerStateData(curPlayer->Basicstate);
    engine::CatchAndLog("Can't apply the data of a player",
                        [&] { player.ReceiveData(*msgPlayer, timeStamp); });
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
        // Skip this if another refresh has replaced this one, or if the player has left. Call `onFinish`
        // anyway.
        if (player->ConsumeNewAvatar()) {
            AddAvatarHandlers(*player, info->FacesVersion && *info->FacesVersion >= player->facesVersion);
            Raise(NetworkEvent::PlayerAdd, player);
            // The time stamp doesn't matter, because the player's data hasn't changed.
            constexpr uint64_t SomeTime = 1111;
            UpdatePlayerInfo(*player, info, info, false, false, SomeTime);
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

void NetworkManager::SolvePlayerFacesDataNew(uint64_t NId, uint32_t FacesVersion, const std::string& Faces) {
    auto player = CurrentRegistry().GetPlayer(NId);
    if (const auto& me = GlobalData::Instance().Me; !player && me && me->NetworkId == NId) player = me;
    if (!player || FacesVersion < player->facesVersion) return;
    player->faces = Faces;
    player->ReceivePlayerFaceData(Faces);
    player->facesVersion = FacesVersion;
}

NetworkManager::PlayerRecord NetworkManager::GetNearByPlayer(uint64_t playerId) {
    const auto& me = GlobalData::Instance().Me;
    return me && me->playerInfo->Id == playerId ? nullptr : GetWorldService().GetNearbyPlayer(playerId);
}

void NetworkManager::SetNetMsgVar(const QELBase::Proto::GameObject::MsgPlayer& mp,
                                  const PlayerInfo& msgPlayer, const std::string& key, uint64_t selfId,
                                  std::string& curValue, std::string& meValue, bool& stateChanged) {
    const auto object = NetworkUtility::ToMapObject(mp.msgchar().msgmapobj());
    if (!object || !object->Object || !object->Object->Pool) return;
    const VarPool& pool = *object->Object->Pool;
    std::string value;
    if (!pool.IsDeleted(key)) {
        const auto* text = std::get_if<std::string>(&pool.GetVar(key));
        if (!text || text->empty() || *text == curValue) return;
        value = *text;
    }
    const MapObjectInfo* known = msgPlayer.Char ? msgPlayer.Char->MapObj.get() : nullptr;
    if (known && known->Object && known->Object->InstanceId == selfId) meValue = value;
    curValue = value;
    stateChanged = true;
}

// ---- NPCs

void NetworkManager::DealNPCMsg(const NpcMsg& message, const Done& done) {
    const NpcRecord& info = message.info;
    if (!message.enters) {
        // Call RemoveNearbyNPC() last: it removes the data from which DeleteObject() reads the NPC's skin.
        CurrentRegistry().DeleteObject(info->Id);
        CurrentRegistry().RemoveNearbyNPC(info->Id);
        return done();
    }
    if (m_currentState != State::EnterSpace) return done();
    CurrentRegistry().AddNearbyNPC(info->Id, info);
    const uint64_t now = GetTimeStamp();
    if (NetworkObject* there = CurrentRegistry().GetObject(info->Id)) {
        // CreateNetworkObject() may have created the object before the server reported it.
        if (!CurrentRegistry().GetNpc(info->Id)) RegisterNpc(info, *there, now);
        return done();
    }
    const engine::Vector3 at = info->Position(), turned = info->Direction();
    const uint64_t staticId = info->StaticId.value_or(0);
    NetworkObject* object = InstantiateNetworkObject(staticId, info->LocalSkinID, at.x, at.y, at.z, turned.x,
                                                     turned.y, turned.z, nullptr, false);
    if (object) {
        RegisterNpc(info, *object, now);
        return done();
    }
    if (EventListeners.Empty()) return done();
    const auto request = std::make_shared<InstantiateNPCMessage>();
    request->staticId = staticId;
    request->instanceId = info->Id;
    request->timeStamp = now;
    request->info = info;
    request->skinChanged = message.skinChanged;
    request->onComplete = done;
    Raise(NetworkEvent::InstantiateNPC, request);
}

void NetworkManager::RegisterNpc(const NpcRecord& info, NetworkObject& object, uint64_t now) {
    CurrentRegistry().AddNpc(std::make_shared<NetworkNpc>(info, &object));
    if (CurrentRegistry().GetObject(info->Id) != &object) {
        object.Id = info->Id;
        object.OnIDChanged.Raise(info->Id);
        CurrentRegistry().AddObject(&object);
    }
    object.Owner().SetActive(true);
    object.OwnerId = info->OwnerId;
    if (info->Pool) object.ReceiveVarPool(info->Pool, now);
    if (info->ClientFunctions) object.ReceiveClientFunctions(*info->ClientFunctions);
    object.Inited = true;
}

void NetworkManager::DeleteNetObject(EnumGameObjectType etype, uint64_t nid, bool keepGO) {
    if (etype == EnumGameObjectType::Npc) {
        if (!keepGO) CurrentRegistry().DeleteObject(nid);
        CurrentRegistry().RemoveNearbyNPC(nid);
    } else if (etype == EnumGameObjectType::Player && !keepGO) {
        const auto player = CurrentRegistry().GetPlayer(nid);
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
    NetworkObject* object = nullptr;
    while (!object && !found->second.empty()) {
        object = found->second.back().Get();
        found->second.pop_back();
    }
    if (found->second.empty()) table.ObjectPool.erase(found);
    return object;
}

NetworkObject* MakeFromTemplate(const NetworkObjectTable& table, PoolKey key, engine::SceneObject* parent) {
    const auto found = table.ObjectPrefabsDict.find(key);
    if (found == table.ObjectPrefabsDict.end() || !found->second) return nullptr;
    engine::SceneObject* made = engine::Instantiate(found->second->Root(), parent);
    const auto object = made->GetComponent<NetworkObject>();
    if (!object) {
        made->Destroy();
        return nullptr;
    }
    object->IsStatic = false;
    object->OnStaticChanged.Raise(false);
    return object;
}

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
    engine::SceneObject* below = parent ? &parent->Owner() : nullptr;
    NetworkObject* object = global ? nullptr : TakeOrCreate<NetworkSetting>(key, below);
    if (!object) object = TakeOrCreate<NetworkSettingGlobal>(key, below);
    if (!object) return nullptr;
    object->StaticId = staticId;
    object->Inited = false;
    engine::Transform& place = object->Transform();
    place.SetPosition({position_x, position_y, position_z});
    place.SetLocalScale(place.LocalScale() * object->LocalScale());
    place.SetRotation(engine::Quaternion::Euler({direction_x, direction_y, direction_z}));
    place.Owner().SetActive(true);
    return object;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
