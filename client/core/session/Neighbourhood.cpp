#include "client/core/BasicTypeConvert.h"
#include "client/core/GlobalData.h"
#include "client/core/NetworkUtility.h"
#include "client/core/SessionRecords.h"
#include "client/core/objects/NetworkAvatar.h"
#include "client/core/objects/NetworkNpc.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/Answers.h"
#include "client/framework/LoggerUtils.h"
#include "client/player/PlayerBinderFactory.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/voice/RtcHandlers.h"
#include "client/world/WorldService.h"
#include "engine/scene/Application.h"

// The people and things around the own player: from the world's records to scene objects.

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

/// The registry of the current space. It comes anew after a scene load.
NetworkSetting& Near() { return *NetworkSetting::Instance(); }

}  // namespace

// ---- What arrives

void NetworkManager::SetCurrentState(State state) {
    if (std::exchange(m_currentState, state) == state || state != State::EnterSpace) return;
    // Copies: whoever is told of them may change what is near.
    const auto players = TheWorld().GetNearbyPlayerDictionary();
    const auto npcs = TheWorld().GetNearByNpcDictionary();
    for (const auto& [id, player] : players) {
        if (!Near().GetPlayer(id)) SolveNearbyPlayerEnter(player);
    }
    for (const auto& [id, npc] : npcs) {
        if (!Near().GetNearbyNPC(id)) SolveNearbyNpcAdd(npc, true);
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

void NetworkManager::StepNeighbourhood() {
    playerMsgCache.Step(engine::Now());
    npcMsgCache.Step(engine::Now());
}

void NetworkManager::ForgetNeighbourhood() {
    // First, or somebody who waits would appear in the next space.
    playerMsgCache.Clear();
    npcMsgCache.Clear();
    NetworkSetting& near = Near();
    near.DeleteAllPlayer();
    near.DeleteAllObjects();
}

// ---- Players

void NetworkManager::DealPlayerMsg(const PlayerMsg& message, const Done& done) {
    if (message.enters) return EnterPlayer(message.info, done);
    const uint64_t id = message.info->Id;
    if (const auto player = Near().GetPlayer(id)) {
        Raise(NetworkEvent::PlayerLeave, player);
        Near().DeletePlayer(id);
    }
    done();
}

void NetworkManager::EnterPlayer(const PlayerRecord& info, const Done& done) {
    // Somebody may come and go more quickly than avatars are made. Of them all only the last one would stay.
    if (TheWorld().GetNearbyPlayer(info->Id) != info) return done();
    const auto player = std::make_shared<NetworkPlayer>(info, false);
    Near().AddPlayer(player);
    if (!player->Connected) {
        // Is there already.
        player->OnDestroy();
        return done();
    }
    NetworkUtility::InitPlayer(player, info, [this, player, info, done] {
        if (player->ShowsNewAvatar()) {
            engine::Guarded("Player enters", [&] {
                ShowAvatar(*player, true);
                Raise(NetworkEvent::PlayerAdd, player);
                UpdatePlayerInfo(*player, info, info, true, true, GetTimeStamp());
            });
        }
        done();
    });
}

void NetworkManager::ShowAvatar(NetworkPlayer& player, bool withNewFace) {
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
    engine::Guarded("Player data", [&] { player.ReceiveData(*msgPlayer, timeStamp); });
}

void NetworkManager::RefreshPlayerAvatarOther(const PlayerRecord& info, std::function<void()> onFinish) {
    const auto player = Near().GetPlayer(info->Id);
    if (!player) {
        using APPFramework::Utility::LoggerUtils;
        LoggerUtils::LogError(
            engine::Format("@NetworkManager RefreshPlayerAvatarOther {0} not exist ！！！！！！", info->Id),
            "NetworkManager", LoggerUtils::red);
        return;
    }
    NetworkUtility::InitPlayer(player, info, [this, player, info, onFinish = std::move(onFinish)] {
        // Another refresh may have taken its place, or the player has gone: it is finished all the same.
        if (player->ShowsNewAvatar()) {
            ShowAvatar(*player, info->FacesVersion && *info->FacesVersion >= player->facesVersion);
            Raise(NetworkEvent::PlayerAdd, player);
            // Any time does: what the record says is old news.
            constexpr uint64_t SomeTime = 1111;
            UpdatePlayerInfo(*player, info, info, false, false, SomeTime);
        }
        if (onFinish) onFinish();
    });
}

void NetworkManager::SolvePlayerWalk(const QELBase::Proto::CSCliPlayerWalkReq& msg) {
    const uint64_t id = msg.msgplayerid().nid();
    const auto player = Near().GetPlayer(id);
    if (!player) return;
    player->ReceiveMoveData({.PlayerId = id,
                             .Direction = NetworkUtility::ToVector3(msg.msgdir()),
                             .StartPos = NetworkUtility::ToVector3(msg.msgstartpos()),
                             .EndPos = NetworkUtility::ToVector3(msg.msgendpos())});
}

void NetworkManager::SolvePlayerFacesDataNew(uint64_t NId, uint32_t FacesVersion, const std::string& Faces) {
    auto player = Near().GetPlayer(NId);
    if (const auto& me = GlobalData::Instance().Me; !player && me && me->NetworkId == NId) player = me;
    if (!player || FacesVersion < player->facesVersion) return;
    player->faces = Faces;
    player->ReceivePlayerFaceData(Faces);
    player->facesVersion = FacesVersion;
}

NetworkManager::PlayerRecord NetworkManager::GetNearByPlayer(uint64_t playerId) {
    const auto& me = GlobalData::Instance().Me;
    return me && me->playerInfo->Id == playerId ? nullptr : TheWorld().GetNearbyPlayer(playerId);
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
        // The object's place in the pool depends on the record, so that goes last.
        Near().DeleteObject(info->Id);
        Near().RemoveNearbyNPC(info->Id);
        return done();
    }
    if (m_currentState != State::EnterSpace) return done();
    Near().AddNearbyNPC(info->Id, info);
    const uint64_t now = GetTimeStamp();
    if (NetworkObject* there = Near().GetObject(info->Id)) {
        // CreateNetworkObject() may have made it before the world told of it.
        if (!Near().GetNpc(info->Id)) PlaceNpc(info, *there, now);
        return done();
    }
    const engine::Vector3 at = info->Position(), turned = info->Direction();
    const uint64_t staticId = info->StaticId.value_or(0);
    NetworkObject* object = InstantiateNetworkObject(staticId, info->LocalSkinID, at.x, at.y, at.z, turned.x,
                                                     turned.y, turned.z, nullptr, false);
    if (object) {
        PlaceNpc(info, *object, now);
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

void NetworkManager::PlaceNpc(const NpcRecord& info, NetworkObject& object, uint64_t now) {
    Near().AddNpc(std::make_shared<NetworkNpc>(info, &object));
    if (Near().GetObject(info->Id) != &object) {
        object.Id = info->Id;
        object.OnIDChanged.Raise(info->Id);
        Near().AddObject(&object);
    }
    object.Owner().SetActive(true);
    object.OwnerId = info->OwnerId;
    if (info->Pool) object.ReceiveVarPool(info->Pool, now);
    if (info->ClientFunctions) object.ReceiveClientFunctions(*info->ClientFunctions);
    object.Inited = true;
}

void NetworkManager::DeleteNetObject(EnumGameObjectType etype, uint64_t nid, bool keepGO) {
    if (etype == EnumGameObjectType::Npc) {
        if (!keepGO) Near().DeleteObject(nid);
        Near().RemoveNearbyNPC(nid);
    } else if (etype == EnumGameObjectType::Player && !keepGO) {
        const auto player = Near().GetPlayer(nid);
        Raise(NetworkEvent::PlayerLeave, player ? engine::Payload(player) : engine::Payload());
        Near().DeletePlayer(nid);
    }
}

// ---- Placing objects

namespace {

/// The one that was put away last; none when the pool has none.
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
NetworkObject* TakeFrom(PoolKey key, engine::SceneObject* parent) {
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
    NetworkObject* object = global ? nullptr : TakeFrom<NetworkSetting>(key, below);
    if (!object) object = TakeFrom<NetworkSettingGlobal>(key, below);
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
