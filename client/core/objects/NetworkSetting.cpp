#include "client/core/objects/NetworkSetting.h"

#include <algorithm>

#include "client/core/GlobalData.h"
#include "client/core/objects/NetworkNpc.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/framework/LoggerUtils.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::Utility::LoggerUtils;

namespace {

constexpr int32_t DefaultSkin = 0;

}  // namespace

// --- NetworkObjectTable

NetworkObject* NetworkObjectTable::GetObject(uint64_t id) const {
    const auto found = NetworkObjectMap.find(id);
    return found == NetworkObjectMap.end() ? nullptr : found->second.Get();
}

std::vector<NetworkObject*> NetworkObjectTable::RemoveAllObjects() {
    // Static objects are part of the scene, so they stay registered.
    std::vector<NetworkObject*> removed;
    for (const auto& object : NetworkObjects) {
        if (object && !object->IsStatic) removed.push_back(object.Get());
    }

    // Also forget destroyed objects.
    const auto isRemoved = [](const engine::Ref<NetworkObject>& object) {
        return !object || !object->IsStatic;
    };
    std::erase_if(NetworkObjects, isRemoved);
    std::erase_if(NetworkObjectMap, [&](const auto& idAndObject) { return isRemoved(idAndObject.second); });
    return removed;
}

bool NetworkObjectTable::Register(NetworkObject& object) {
    if (GetObject(object.Id)) {
        engine::LogError("AddObject Error. NetworkObject with Id {0} allready exist.", object.Id);
        return false;
    }
    // Remove the entry of an object that had this id and was destroyed without leaving the registry.
    Unregister(object.Id);
    NetworkObjectMap[object.Id] = &object;
    NetworkObjects.push_back(&object);
    return true;
}

NetworkObject* NetworkObjectTable::Unregister(uint64_t id) {
    const auto found = NetworkObjectMap.find(id);
    if (found == NetworkObjectMap.end()) return nullptr;
    const engine::Ref<NetworkObject> object = found->second;
    NetworkObjectMap.erase(found);
    std::erase(NetworkObjects, object);
    return object.Get();
}

void NetworkObjectTable::ReadTemplates(const std::vector<Template>& templates,
                                       void (*reportMissing)(const std::string& name)) {
    for (const Template& source : templates) {
        if (!source) continue;
        if (const auto object = source->Root().GetComponent<NetworkObject>())
            ObjectPrefabsDict[{.staticID = object->StaticId, .skinID = DefaultSkin}] = source;
        else
            reportMissing(source->Root().Name());
    }
    Inited = true;
}

void NetworkObjectTable::AddToPool(NetworkObject& object, PoolKey key) {
    object.OnRecycled();
    Objects& pool = ObjectPool[key];
    // Add the object only once. Otherwise it would be used for two things at the same time.
    if (std::find(pool.begin(), pool.end(), &object) == pool.end()) pool.push_back(&object);
}

void NetworkObjectTable::Hide(NetworkObject& object, engine::SceneObject& newParent) {
    object.Owner().SetActive(false);
    object.Owner().SetParent(&newParent);
}

// --- NetworkSetting

void NetworkSetting::Init() {
    ReadTemplates(ObjectPrefabs, [](const std::string& name) {
        LoggerUtils::Log("NetworkSetting Init Warning. Fail to find NetworkObject in " + name + ".",
                         "NetworkSetting", LoggerUtils::white);
    });
    // Hide the objects that the scene already contains until the server reports objects of their kind.
    for (NetworkObject* object : engine::Scenes::Get().FindAll<NetworkObject>(/*withInactive=*/true)) {
        if (object->IsStatic) RecycleObject(object);
    }
}

void NetworkSetting::OnStarted() {
    if (!Inited) Init();
}

void NetworkSetting::OnDestroyed() {
    // Delete the players, or avatars that are still being created would appear in the next scene.
    DeleteAllPlayer();
    DeleteAllNpc();
    Singleton2::OnDestroyed();
}

NetworkSetting::Player NetworkSetting::Me() { return GlobalData::Instance().Me; }

NetworkSetting::Player NetworkSetting::GetPlayer(uint64_t id) const {
    const auto found = PlayerMap.find(id);
    return found == PlayerMap.end() ? nullptr : found->second;
}

void NetworkSetting::AddPlayer(const Player& player) {
    if (!player) return;
    const bool isNew = PlayerMap.emplace(player->NetworkId, player).second;
    if (!isNew) {
        engine::LogError("AddPlayer Error. Player with NetworkId {0} allready exist.", player->NetworkId);
        return;
    }
    Players.push_back(player);
    // From now on, the player accepts an avatar.
    player->Connected = true;
}

bool NetworkSetting::DeletePlayer(uint64_t id) {
    const Player player = GetPlayer(id);
    if (!player) return false;
    PlayerMap.erase(id);
    std::erase(Players, player);
    // From now on, the player accepts no avatar.
    player->Connected = false;
    player->OnDestroy();
    return true;
}

void NetworkSetting::DeleteAllPlayer() {
    PlayerMap.clear();
    const std::vector<Player> removed = std::exchange(Players, {});
    for (const Player& player : removed) {
        // From now on, the player accepts no avatar.
        player->Connected = false;
        player->OnDestroy();
    }
}

NetworkSetting::Npc NetworkSetting::GetNpc(uint64_t id) const {
    const auto found = NpcMap.find(id);
    return found == NpcMap.end() ? nullptr : found->second;
}

void NetworkSetting::AddNpc(const Npc& npc) {
    if (!npc) return;
    const uint64_t id = npc->Info()->Id;
    const Npc registered = GetNpc(id);
    if (!registered) {
        NpcMap[id] = npc;
        return;
    }

    // If an NPC without an object stayed, the new NPC's object would get no updates.
    const bool isObjectGone = !GetObject(id);
    const bool isReplaced = isObjectGone && npc->NetObject();
    const Npc& remaining = isReplaced ? npc : registered;
    const Npc& discarded = isReplaced ? registered : npc;
    NpcMap[id] = remaining;

    // Both may listen to the same record. UnRegistEvent() removes all handlers from it, so subscribe the
    // remaining NPC again.
    discarded->UnRegistEvent();
    remaining->RegistEvent();
}

bool NetworkSetting::DeleteNpc(uint64_t id) {
    const Npc npc = GetNpc(id);
    if (!npc) return false;
    NpcMap.erase(id);
    npc->UnRegistEvent();
    return true;
}

void NetworkSetting::DeleteAllNpc() {
    const std::unordered_map<uint64_t, Npc> removed = std::exchange(NpcMap, {});
    for (const auto& [id, npc] : removed) npc->UnRegistEvent();
}

NetworkSetting::NpcRecord NetworkSetting::GetNearbyNPC(uint64_t nid) const {
    const auto found = nearbyNPCs.find(nid);
    return found == nearbyNPCs.end() ? nullptr : found->second;
}

int32_t NetworkSetting::NpcSkinId(uint64_t id) const {
    if (const NpcRecord info = GetNearbyNPC(id)) return info->LocalSkinID;
    const Npc npc = GetNpc(id);
    return npc ? npc->Info()->LocalSkinID : DefaultSkin;
}

void NetworkSetting::AddObject(NetworkObject* object, const std::shared_ptr<InstantiateNPCMessage>& instMsg) {
    if (object && Register(*object)) object->EnableNet(instMsg);
}

bool NetworkSetting::DeleteObject(uint64_t id) {
    const engine::Ref<NetworkObject> object = Unregister(id);
    const bool isFound = object != nullptr;
    // This calls the hook `onDisableNet`, which may destroy the object. RecycleObject() does nothing then.
    if (object) object->DisableNet();
    RecycleObject(object.Get());
    DeleteNpc(id);
    return isFound;
}

void NetworkSetting::DeleteAllObjects() {
    NetworkObjectMap.clear();
    const Objects removed = std::exchange(NetworkObjects, {});
    for (const auto& object : removed) RecycleObject(object.Get());
    DeleteAllNpc();
    nearbyNPCs.clear();
}

void NetworkSetting::RecycleObject(NetworkObject* obj) {
    if (!obj) return;
    // The hidden object must get no more updates of the NPC.
    if (const Npc npc = GetNpc(obj->Id)) npc->UnRegistEvent();
    AddToPool(*obj, {.staticID = obj->StaticId, .skinID = NpcSkinId(obj->Id)});

    // A script that receives the message may destroy the object. `remaining` is null then, and
    // HideNetworkObject() does nothing.
    const engine::Ref<NetworkObject> remaining = obj;
    SendDeleteNpcMessage(obj->Transform());
    HideNetworkObject(remaining.Get());
}

void NetworkSetting::HideNetworkObject(NetworkObject* obj) {
    if (obj) Hide(*obj, /*newParent=*/Owner());
}

void NetworkSetting::SendDeleteNpcMessage(engine::Transform& trans) {
    engine::MessageBus::Get().Post(Message::Type::DeleteNpcFromServer,
                                   engine::Ref<engine::Transform>(&trans));
}

// --- NetworkSettingGlobal

void NetworkSettingGlobal::Init() {
    ReadTemplates(ObjectPrefabs, [](const std::string& name) {
        LoggerUtils::LogError(
            "NetworkSettingGlobal Init Warning. Fail to find NetworkObject in " + name + ".",
            "NetworkSettingGlobal", LoggerUtils::white);
    });
}

void NetworkSettingGlobal::OnStarted() {
    if (!Inited) Init();
}

void NetworkSettingGlobal::AddObject(NetworkObject* object) {
    if (object) Register(*object);
}

bool NetworkSettingGlobal::DeleteObject(uint64_t id) {
    NetworkObject* object = Unregister(id);
    RecycleObject(object);
    return object != nullptr;
}

void NetworkSettingGlobal::DeleteAllObjects() {
    NetworkObjectMap.clear();
    const Objects removed = std::exchange(NetworkObjects, {});
    for (const auto& object : removed) RecycleObject(object.Get());
}

void NetworkSettingGlobal::RecycleObject(NetworkObject* obj) {
    if (!obj) return;
    // NPCs are registered only in NetworkSetting, whichever registry has their object.
    const auto npc = NetworkSetting::Instance()->GetNpc(obj->Id);
    const int32_t skin = npc ? npc->Info()->LocalSkinID : DefaultSkin;
    AddToPool(*obj, {.staticID = obj->StaticId, .skinID = skin});
    Hide(*obj, /*newParent=*/Owner());
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
