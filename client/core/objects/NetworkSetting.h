#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "client/core/objects/NetworkObject.h"
#include "client/core/objects/PoolKey.h"
#include "client/framework/Singleton.h"
#include "client/world/replica/NpcInfo.h"
#include "engine/scene/Scenes.h"

namespace Telvo::Zuzi::QEL::MetaCore {

class NetworkNpc;
class NetworkPlayer;

/// A registry of networked objects by id, with their templates and with pools of hidden objects for reuse.
class NetworkObjectTable {
public:
    using Template = engine::Asset<engine::Template>;
    using Objects = std::vector<engine::Ref<NetworkObject>>;

    std::unordered_map<PoolKey, Template> ObjectPrefabsDict;
    /// Hidden objects by template. The one that was added last is reused first.
    std::unordered_map<PoolKey, Objects> ObjectPool;
    bool Inited = false;

    /// Returns null if no object has this id, or if the object has been destroyed.
    NetworkObject* GetObject(uint64_t id) const;
    /// Returns the objects in the order in which they were added. References to destroyed objects are null.
    const Objects& GetAllObjects() const { return NetworkObjects; }
    /// Removes all objects that were created from templates, and returns them. Objects that are part of the
    /// scene stay registered.
    std::vector<NetworkObject*> RemoveAllObjects();

protected:
    ~NetworkObjectTable() = default;

    /// Registers an object. Returns false and logs an error if its id is taken.
    bool Register(NetworkObject& object);
    /// Removes an object from the registry and returns it. Returns null if there's none with this id.
    NetworkObject* Unregister(uint64_t id);
    /// Stores the templates by their StaticId, for the default skin. Calls `reportMissing` for each template
    /// without a NetworkObject.
    void ReadTemplates(const std::vector<Template>& templates,
                       void (*reportMissing)(const std::string& name));
    /// Makes the object available for reuse, for the template and skin in `key`.
    void AddToPool(NetworkObject& object, PoolKey key);
    static void Hide(NetworkObject& object, engine::SceneObject& newParent);

    Objects NetworkObjects;
    std::unordered_map<uint64_t, engine::Ref<NetworkObject>> NetworkObjectMap;
};

/// The other players and the NPCs in the current space, with their scene objects.
///
/// This registry is destroyed with its scene, and the next call of Instance() creates a new one.
/// NetworkManager fills it. When a player leaves, their avatar is destroyed. When an NPC or another object
/// disappears, its scene object is only deactivated, and reused later. Init() registers templates for the
/// default skin only; add those for other skins to ObjectPrefabsDict.
class NetworkSetting : public VR::Singleton2<NetworkSetting>, public NetworkObjectTable {
public:
    using Player = std::shared_ptr<NetworkPlayer>;
    using Npc = std::shared_ptr<NetworkNpc>;
    using NpcRecord = std::shared_ptr<Defines::NpcInfo>;

    std::vector<Template> ObjectPrefabs;

    /// Registers the templates in `ObjectPrefabs`, from which objects are created when the server reports
    /// them. Objects that the scene already contains are hidden until the server reports them.
    void Init();

    static Player Me();
    Player GetPlayer(uint64_t id) const;
    /// Returns the other players in the order in which they were added.
    const std::vector<Player>& GetAllPlayer() const { return Players; }
    /// Adds a player and sets its `Connected` flag. Only logs an error if there's already a player with the
    /// same id.
    void AddPlayer(const Player& player);
    /// Removes the player and destroys the avatar. Returns false if there's no player with this id.
    bool DeletePlayer(uint64_t id);
    void DeleteAllPlayer();

    Npc GetNpc(uint64_t id) const;
    /// Adds an NPC. If there's already one with the same id, that one stays, unless its object is gone.
    void AddNpc(const Npc& npc);
    /// Removes the NetworkNpc, but not the NPC's scene object: DeleteObject() removes both. Returns false if
    /// there's no NPC with this id.
    bool DeleteNpc(uint64_t id);
    void DeleteAllNpc();

    NpcRecord GetNearbyNPC(uint64_t nid) const;
    void AddNearbyNPC(uint64_t nid, const NpcRecord& info) { nearbyNPCs[nid] = info; }
    void RemoveNearbyNPC(uint64_t nid) { nearbyNPCs.erase(nid); }

    void AddObject(NetworkObject* object, const std::shared_ptr<InstantiateNPCMessage>& instMsg = nullptr);
    /// Hides the object for reuse and removes the NetworkNpc with the same id. Returns false if there's no
    /// such object.
    bool DeleteObject(uint64_t id);
    /// Removes all objects and NPCs, and hides the objects for reuse. Unlike DeleteObject(), doesn't call
    /// DisableNet().
    void DeleteAllObjects();
    /// Tells scene scripts that the object is gone, hides it, and adds it to the pool for its template and
    /// skin.
    void RecycleObject(NetworkObject* obj);
    void HideNetworkObject(NetworkObject* obj);
    void SendDeleteNpcMessage(engine::Transform& trans);
    /// Returns the skin of the NPC's object; 0 if the NPC is unknown.
    int32_t NpcSkinId(uint64_t id) const;

    void OnStarted() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(NetworkSetting, (VR::Singleton2<NetworkSetting>), (ObjectPrefabs), (), ())

private:
    std::vector<Player> Players;
    std::unordered_map<uint64_t, Player> PlayerMap;
    std::unordered_map<uint64_t, Npc> NpcMap;
    std::unordered_map<uint64_t, NpcRecord> nearbyNPCs;
};

/// A second registry of networked objects, for those of which the current space has no template. It has its
/// own templates and its own pools of hidden objects for reuse.
class NetworkSettingGlobal : public VR::Singleton2<NetworkSettingGlobal>, public NetworkObjectTable {
public:
    std::vector<Template> ObjectPrefabs;

    void Init();
    void AddObject(NetworkObject* object);
    bool DeleteObject(uint64_t id);
    void DeleteAllObjects();
    void RecycleObject(NetworkObject* obj);

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(NetworkSettingGlobal, (VR::Singleton2<NetworkSettingGlobal>), (ObjectPrefabs), (),
                         ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
