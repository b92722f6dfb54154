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

/// Networked objects by id, their templates, and those that are hidden until the next one of their kind
/// comes.
class NetworkObjectTable {
public:
    using Template = engine::Asset<engine::Template>;
    using Objects = std::vector<engine::Ref<NetworkObject>>;

    std::unordered_map<PoolKey, Template> ObjectPrefabsDict;
    /// The last one put in comes out first.
    std::unordered_map<PoolKey, Objects> ObjectPool;
    bool Inited = false;

    /// None when it isn't registered or was destroyed.
    NetworkObject* GetObject(uint64_t id) const;
    /// In the order in which they came. Those that were destroyed read none.
    const Objects& GetAllObjects() const { return NetworkObjects; }
    /// Hands over what was made from templates, and forgets it; parts of the scene stay.
    std::vector<NetworkObject*> RemoveAllObjects();

protected:
    ~NetworkObjectTable() = default;

    /// False, with a log line, for an id that is taken.
    bool Enter(NetworkObject& object);
    /// The object, which counts no more; none when there was none.
    NetworkObject* Leave(uint64_t id);
    /// Under the templates' own ids.
    void ReadTemplates(const std::vector<Template>& templates, void (*complain)(const std::string& name));
    void Pool(NetworkObject& object, PoolKey key);
    static void Hide(NetworkObject& object, engine::SceneObject& below);

    Objects NetworkObjects;
    std::unordered_map<uint64_t, engine::Ref<NetworkObject>> NetworkObjectMap;
};

/// Who and what is in the current space: the other players, the NPCs, and the objects that stand for them.
///
/// It goes with its scene and is made anew at the next access. The session fills it. Players that leave are
/// destroyed with their avatars; objects are hidden below the registry's own object and used again. A
/// template for another skin than the default one has to be put into ObjectPrefabsDict itself.
class NetworkSetting : public VR::Singleton2<NetworkSetting>, public NetworkObjectTable {
public:
    using Player = std::shared_ptr<NetworkPlayer>;
    using Npc = std::shared_ptr<NetworkNpc>;
    using NpcRecord = std::shared_ptr<Defines::NpcInfo>;

    std::vector<Template> ObjectPrefabs;

    /// Reads the templates, and puts the scene's own networked objects away until the world reports them.
    void Init();

    static Player Me();
    Player GetPlayer(uint64_t id) const;
    /// In the order in which they came.
    const std::vector<Player>& GetAllPlayer() const { return Players; }
    /// A second one with the same id is refused and stays unconnected.
    void AddPlayer(const Player& player);
    bool DeletePlayer(uint64_t id);
    void DeleteAllPlayer();

    Npc GetNpc(uint64_t id) const;
    /// The first one of an id stays for as long as its object is here.
    void AddNpc(const Npc& npc);
    bool DeleteNpc(uint64_t id);
    void DeleteAllNpc();

    NpcRecord GetNearbyNPC(uint64_t nid) const;
    void AddNearbyNPC(uint64_t nid, const NpcRecord& info) { nearbyNPCs[nid] = info; }
    void RemoveNearbyNPC(uint64_t nid) { nearbyNPCs.erase(nid); }

    void AddObject(NetworkObject* object, const std::shared_ptr<InstantiateNPCMessage>& instMsg = nullptr);
    /// Puts it away, and forgets its NPC.
    bool DeleteObject(uint64_t id);
    void DeleteAllObjects();
    /// Puts it away for the next one of its template and skin.
    void RecycleObject(NetworkObject* obj);
    void HideNetworkObject(NetworkObject* obj);
    void SendDeleteNpcMessage(engine::Transform& trans);
    /// The skin that this NPC's object has put on; 0 when it is unknown.
    int32_t SkinOf(uint64_t id) const;

    void OnStarted() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(NetworkSetting, (VR::Singleton2<NetworkSetting>), (ObjectPrefabs), (), ())

private:
    std::vector<Player> Players;
    std::unordered_map<uint64_t, Player> PlayerMap;
    std::unordered_map<uint64_t, Npc> NpcMap;
    std::unordered_map<uint64_t, NpcRecord> nearbyNPCs;
};

/// Templates that every space may use when it has none of its own, with a pool for them.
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
