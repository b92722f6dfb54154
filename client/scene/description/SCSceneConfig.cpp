#include "client/scene/description/SCSceneConfig.h"

#include <algorithm>

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/scene/registry/CatalogUtils.h"
#include "client/scene/registry/Paths.h"
#include "client/scene/registry/RunAll.h"
#include "engine/base/OrderedMap.h"
#include "engine/device/Files.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using PropertyType = SCPropertyModel::PropertyType;

namespace {

/// Maximum number of components that are created in the scene. Each component may play a film, so no device
/// can show more. All further components stay in the description, but aren't created.
constexpr size_t MaxComponents = 1000;

const SCTransformPropertyModel* FindTransform(const SCProperties& properties) {
    const auto found = std::ranges::find(properties, PropertyType::Transform, &SCPropertyModel::Type);
    return found == properties.end() ? nullptr : static_cast<const SCTransformPropertyModel*>(found->get());
}

/// Gives the parameters of `script` the values that they have in `oldScript`.
void CopyParamValues(const SCScriptPropertyModel& oldScript, SCScriptPropertyModel& script) {
    for (const auto& param : script.Params) {
        for (const auto& oldParam : oldScript.Params) {
            if (oldParam->VarName == param->VarName) param->VarValue = oldParam->VarValue;
        }
    }
}

/// Gives the parameters of `script` the values that they have in the script of the same class among
/// `oldProperties`.
void CopyParamValues(const SCProperties& oldProperties, SCScriptPropertyModel& script) {
    for (const auto& property : oldProperties) {
        if (property->Type != PropertyType::Script) continue;
        const auto& oldScript = static_cast<const SCScriptPropertyModel&>(*property);
        if (oldScript.ClassName == script.ClassName) CopyParamValues(oldScript, script);
    }
}

/// Clears the components' `IsUpdating` when it's destroyed: at the end of the function that updates them,
/// even with an exception.
struct UpdateEnd {
    std::vector<std::shared_ptr<SCGeneralComponentModel>> components;

    ~UpdateEnd() {
        for (const auto& component : components) component->IsUpdating = false;
    }
};

/// Returns the properties of a component's new version, but keeps the transform and the parameter values that
/// the component has in this scene.
SCProperties Merge(const SCProperties& oldProperties, const SCProperties& newProperties) {
    SCProperties merged = CopyOf(newProperties);
    const SCTransformPropertyModel* oldTransform = FindTransform(oldProperties);
    for (const auto& property : merged) {
        if (property->Type == PropertyType::Script)
            CopyParamValues(oldProperties, static_cast<SCScriptPropertyModel&>(*property));
        else if (property->Type == PropertyType::Transform && oldTransform)
            static_cast<SCTransformPropertyModel&>(*property).Transform = oldTransform->Transform;
    }

    const bool hasLostTransform = oldTransform && !FindTransform(merged);
    if (hasLostTransform)
        merged.insert(merged.begin(), std::make_shared<SCTransformPropertyModel>(*oldTransform->Transform));
    return merged;
}

/// Parses the description of a scene. Returns null if it can't be read.
std::shared_ptr<SCSceneModel> ParseScene(const std::string& config) {
    const auto model = std::make_shared<SCSceneModel>();
    try {
        const bool isValid = model->Parse(engine::JsonData::Parse(config));
        return isValid ? model : nullptr;
    } catch (const std::exception& error) {
        LoggerUtils::LogError("[SC][SCSceneConfig][Parse] error message:" + std::string(error.what()));
        return nullptr;
    }
}

/// Updates a component to `newVersion`, whose configuration must have been fetched.
void ApplyNewVersion(const HttpComponentConfigInfo& newVersion, SCGeneralComponentModel& component) {
    component.AssetModel = CopyOf(newVersion.configModel->AssetModel);
    component.Version = newVersion.version;
    component.Properties = Merge(component.Properties, newVersion.configModel->Properties);
}

}  // namespace

void SCSceneConfig::Load(const std::string& config, OnComplete complete) {
    // Without a callback, nobody would get the model.
    if (!complete) return;
    onComplete = std::move(complete);
    ++m_currentLoad;
    IsConfigUpdate = false;

    const std::shared_ptr<SCSceneModel> model = ParseScene(config);
    const bool hasComponents = model && !model->ComponentModels.empty();
    if (hasComponents)
        UpdateFromRegistry(model);
    else
        NotifyComplete(model);
}

/// Passes `model` to the callback of Load(). It's null if the description can't be read.
void SCSceneConfig::NotifyComplete(const std::shared_ptr<SCSceneModel>& model) {
    // Limit the number of components in the scene: those with `IsOffline` are saved, but not created.
    if (model) {
        for (size_t i = MaxComponents; i < model->ComponentModels.size(); ++i)
            model->ComponentModels[i]->IsOffline = true;
    }

    // Clear the member before the call, since the callback may start the next load, which sets it again.
    const OnComplete complete = std::exchange(onComplete, nullptr);
    if (complete) complete(model);
}

/// Asks the server's registry for the newest versions of the components, and starts to update them.
void SCSceneConfig::UpdateFromRegistry(const std::shared_ptr<SCSceneModel>& model) {
    std::vector<std::string> ids;
    for (const auto& component : model->ComponentModels) {
        // Components beyond the maximum aren't created in the scene, so they need no update.
        if (ids.size() < MaxComponents) ids.push_back(component->ID);
    }

    const auto onResponse = [self = shared_from_this(), load = m_currentLoad, model](
                                bool success, const HttpComponentData& registry) {
        const bool hasNewLoad = load != self->m_currentLoad;
        if (hasNewLoad) return;
        // If the registry can't be reached, the components don't get their catalogs, and fail to load. But
        // the scene itself is still created.
        if (success) self->StartUpdates(*model, registry);
        // Don't wait for the updates: each component is created when its own update has ended.
        self->NotifyComplete(model);
    };
    ApiService::QueryComponentInfo(ids, onResponse);
}

/// Marks the components that `registry` reports as disabled or offline, and starts to update the others.
void SCSceneConfig::StartUpdates(const SCSceneModel& model, const HttpComponentData& registry) {
    // Components with the same id share their files, so they are updated together.
    engine::OrderedMap<std::string, Group> groups;
    for (const auto& component : model.ComponentModels) {
        const HttpComponentInfo* info = registry.Find(component->ID);
        const auto generalComponent = std::dynamic_pointer_cast<SCGeneralComponentModel>(component);
        // Leave a component unchanged if the server's registry of components doesn't know it.
        if (!info || !generalComponent) continue;

        component->IsDisable = info->IsDisabled();
        component->IsOffline = !info->IsDisabled() && info->IsOffline();
        const bool isInUse = !component->IsDisable && !component->IsOffline;
        if (!isInUse) continue;

        // The component isn't created in the scene before UpdateGroup() has ended.
        component->IsUpdating = true;
        groups[component->ID].push_back(generalComponent);
    }

    std::vector<engine::Task<>> updates;
    for (const auto& [id, components] : groups)
        updates.push_back(UpdateGroup(shared_from_this(), m_currentLoad, components, *registry.Find(id)));
    App::Instance()->StartTask(RunAll(std::move(updates)));
}

/// Updates components that have the same id, and their common catalog, to the version that `info` names.
/// `load`: the number of the load to which the components belong.
engine::Task<> SCSceneConfig::UpdateGroup(std::shared_ptr<SCSceneConfig> self, uint32_t load,
                                          Group components, HttpComponentInfo info) {
    // When this function ends, `end` clears IsUpdating, and the components are created in the scene.
    const UpdateEnd end{components};

    // A component is current if it has the newest version, and its catalog is on this device.
    const std::string catalogFile = PathUtils::CatalogFilePath(info.id);
    const auto isCurrent = [&](const auto& component) {
        return component->AssetModel && component->Version == info.config_info.version &&
               engine::files::Exists(catalogFile);
    };

    const bool needsConfiguration = !std::ranges::all_of(components, isCurrent);
    if (needsConfiguration) {
        engine::Task<HttpComponentInfo> fetch = ApiService::FetchConfiguration(info);
        info = co_await std::move(fetch);
    }

    // Outdated components need the new version's asset. Without it, they get no catalog, and fail to load.
    const auto& newModel = info.config_info.configModel;
    const bool hasNewAsset = newModel && newModel->AssetModel;
    Group loadable;
    for (const auto& component : components) {
        if (hasNewAsset || isCurrent(component)) loadable.push_back(component);
    }
    if (loadable.empty()) co_return;

    // If UpdateCatalog() can't fetch a new catalog, it deletes the old one. But if all components are
    // current, the old one is still good, so keep a copy.
    const bool areAllCurrent = std::ranges::all_of(loadable, isCurrent);
    std::string catalogCopy;
    if (areAllCurrent) catalogCopy = engine::files::Read(catalogFile);

    // IsConfigUpdate is only about the components of the last load.
    const bool isLastLoad = load == self->m_currentLoad;
    if (isLastLoad && !areAllCurrent) self->IsConfigUpdate = true;
    for (const auto& component : loadable) {
        if (!isCurrent(component)) ApplyNewVersion(info.config_info, *component);
        component->AssetModel->RealPath = catalogFile;
    }

    co_await CatalogUtils::UpdateCatalog(loadable.front(), info.vum_url);
    const bool mustRestore = !catalogCopy.empty() && !engine::files::Exists(catalogFile);
    if (mustRestore) engine::files::Write(catalogFile, catalogCopy);
}

std::string SCSceneConfig::Serialize(const SCSceneModel& scene) {
    try {
        return scene.Serialize().Write();
    } catch (const std::exception& error) {
        LoggerUtils::LogError("[SC][SCSceneConfig][Serialize] error message:" + std::string(error.what()));
        return "";
    }
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
