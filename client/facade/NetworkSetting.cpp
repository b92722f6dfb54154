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

/// Adds `templates` to `table`, from which the client creates networked objects. Also adds the client's own
/// NetworkObject to each template. Skips templates without the scripts' NetworkObject, and passes their names
/// to `complain`.
void Register(const std::vector<engine::Asset<engine::Template>>& templates,
              Zuzi::QEL::MetaCore::NetworkObjectTable& table, void (*complain)(const std::string& name)) {
    for (const auto& one : templates) {
        if (!one) continue;
        const auto object = one->Root().GetComponent<NetworkObject>();
        if (!object) {
            complain(one->Root().Name());
            continue;
        }
        object->InitNewNetworkObject();
        table.ObjectPrefabsDict[{object->StaticId, CoreSetting::Instance()->NpcSkinId(object->Id)}] = one;
    }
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
    std::vector<engine::Ref<engine::SceneObject>> hidden;
    for (NetworkObject* object : engine::Scenes::Get().FindAll<NetworkObject>(true)) {
        if (object->IsStatic && !object->Owner().Active()) hidden.emplace_back(&object->Owner());
    }
    for (const auto& object : hidden) {
        if (!object) continue;
        const bool isKnown = object->GetComponent<NetworkObject::CoreObject>() || !registry.Inited;
        object->SetActive(true);
        if (object) object->SetActive(false);
        // SetActive(true) has added a CoreObject to this object. `registry` had collected the scene's
        // CoreObjects before that, so add the new one to its pool here.
        if (!object || isKnown) continue;
        if (const auto twin = object->GetComponent<NetworkObject::CoreObject>())
            registry.RecycleObject(twin.Get());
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
