#include "client/facade/NetworkSetting.h"

#include "client/core/session/NetworkManager.h"
#include "client/facade/GlobalData.h"
#include "client/facade/NetworkObject.h"
#include "client/framework/LoggerUtils.h"
#include "engine/scene/Scenes.h"

namespace Telvo::VR::Vask {

using APPFramework::Utility::LoggerUtils;

namespace {

using CoreSetting = Zuzi::QEL::MetaCore::NetworkSetting;

// Each networked object has two components: the scripts' NetworkObject, and the client's own CoreObject. When
// the first is created, it adds the second. The client's own NetworkSetting, called `registry` here, collects
// the CoreObjects of a scene in a pool.

/// Adds `templates` to `table`, from which the client creates networked objects. Also adds the client's own
/// NetworkObject to each template. Skips templates without the scripts' NetworkObject, and passes their names
/// to `logMissing`.
void Register(const std::vector<engine::Asset<engine::Template>>& templates,
              Zuzi::QEL::MetaCore::NetworkObjectTable& table, void (*logMissing)(const std::string& name)) {
    for (const engine::Asset<engine::Template>& objectTemplate : templates) {
        if (!objectTemplate) continue;
        const auto object = objectTemplate->Root().GetComponent<NetworkObject>();
        if (!object) {
            logMissing(objectTemplate->Root().Name());
            continue;
        }
        // This adds the client's own NetworkObject.
        object->InitNewNetworkObject();
        // The client finds templates by static id and skin. Objects other than NPCs have the skin 0.
        const auto skin = CoreSetting::Instance()->NpcSkinId(object->Id);
        table.ObjectPrefabsDict[{object->StaticId, skin}] = objectTemplate;
    }
}

/// Returns the inactive networked objects that are part of the loaded scenes. Those that were created from
/// templates aren't static.
std::vector<engine::Ref<engine::SceneObject>> FindInactiveObjects() {
    std::vector<engine::Ref<engine::SceneObject>> inactive;
    for (NetworkObject* object : engine::Scenes::Get().FindAll<NetworkObject>(/*withInactive=*/true)) {
        if (object->IsStatic && !object->Owner().Active()) inactive.emplace_back(&object->Owner());
    }
    return inactive;
}

/// Activates a networked object for a moment, so that its NetworkObject::OnCreated() connects it to the
/// client: that adds a CoreObject, the client's own component, if there is none.
void ConnectInactiveObject(const engine::Ref<engine::SceneObject>& object, CoreSetting& registry) {
    // `registry` puts the scene's CoreObjects into its pool when it's initialised, but doesn't look for new
    // ones later.
    const bool hadCoreObject = object->GetComponent<NetworkObject::CoreObject>().Get() != nullptr;
    const bool isPoolFilled = registry.Inited;
    object->SetActive(true);
    // Scripts that have run meanwhile may have destroyed the object.
    if (object) object->SetActive(false);

    // If SetActive(true) has added a CoreObject too late for that, put it into the pool here.
    if (!object || hadCoreObject || !isPoolFilled) return;
    if (const auto twin = object->GetComponent<NetworkObject::CoreObject>())
        registry.RecycleObject(twin.Get());
}

/// Returns the client's own `Registry` component, or adds one to `owner` if there is none. There must be only
/// one: a second registry would put the scene's objects into its own pool, where the client doesn't look for
/// them.
template <typename Registry>
engine::Ref<Registry> FindOrAdd(engine::SceneObject& owner,
                                const std::vector<engine::Asset<engine::Template>>& templates) {
    if (const auto present = engine::Scenes::Get().FindFirst<Registry>()) return present;
    const auto added = owner.AddComponent<Registry>();
    added->ObjectPrefabs = templates;
    return added;
}

}  // namespace

// --- Templates and players of a scene

std::shared_ptr<NetworkPlayer> NetworkSetting::Me() { return GlobalData::Instance().Me; }

void NetworkSetting::OnCreated() { newNetworkSetting = FindOrAdd<CoreSetting>(Owner(), ObjectPrefabs); }

void NetworkSetting::OnStarted() {
    if (!Inited) Init();
}

void NetworkSetting::Init() {
    CoreSetting& registry = *CoreSetting::Instance();
    Register(ObjectPrefabs, registry, [](const std::string& name) {
        LoggerUtils::Log("NetworkSetting Init Warning. Fail to find NetworkObject in " + name + ".",
                         "NetworkSetting");
    });

    const std::vector<engine::Ref<engine::SceneObject>> inactive = FindInactiveObjects();
    for (const engine::Ref<engine::SceneObject>& object : inactive) {
        if (object) ConnectInactiveObject(object, registry);
    }
    Inited = true;
}

const std::vector<std::shared_ptr<NetworkPlayer>>& NetworkSetting::GetAllPlayer() {
    Players.clear();
    if (newNetworkSetting) {
        for (const auto& player : newNetworkSetting->GetAllPlayer())
            Players.push_back(std::make_shared<NetworkPlayer>(player));
    }
    return Players;
}

// --- Templates for all scenes, and the server's time

void NetworkSettingGlobal::OnCreated() {
    newNetworkSettingGlobal = FindOrAdd<CoreSetting>(Owner(), ObjectPrefabs);
}

void NetworkSettingGlobal::OnStarted() {
    if (!Inited) Init();
}

void NetworkSettingGlobal::Init() {
    Register(ObjectPrefabs, *CoreSetting::Instance(), [](const std::string& name) {
        LoggerUtils::LogError(
            "NetworkSettingGlobal Init Warning. Fail to find NetworkObject in " + name + ".",
            "NetworkSettingGlobal");
    });
    Inited = true;
}

void NetworkManager::OnFrame() {
    using Session = Zuzi::QEL::MetaCore::NetworkManager;
    if (Session::IsInstanceValid()) SvrTimestamp = Session::Instance()->SvrTimestamp;
}

}  // namespace Telvo::VR::Vask
