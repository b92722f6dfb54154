#include "client/scene/description/SCSceneConfig.h"

#include <algorithm>
#include <functional>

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

void CopyParamValues(const SCProperties& old, SCScriptPropertyModel& script) {
    for (const auto& property : old) {
        if (property->Type != PropertyType::Script) continue;
        const auto& former = static_cast<const SCScriptPropertyModel&>(*property);
        if (former.ClassName != script.ClassName) continue;
        for (const auto& param : script.Params) {
            for (const auto& value : former.Params) {
                if (value->VarName == param->VarName) param->VarValue = value->VarValue;
            }
        }
    }
}

/// Returns `fresh`, the properties of a component's new version, but with the transform and the values of the
/// scripts' parameters from `old`.
SCProperties Merge(const SCProperties& old, const SCProperties& fresh) {
    SCProperties merged = CopyOf(fresh);
    const SCTransformPropertyModel* place = FindTransform(old);
    for (const auto& property : merged) {
        if (property->Type == PropertyType::Script)
            CopyParamValues(old, static_cast<SCScriptPropertyModel&>(*property));
        else if (property->Type == PropertyType::Transform && place)
            static_cast<SCTransformPropertyModel&>(*property).Transform = place->Transform;
    }
    if (place && !FindTransform(merged))
        merged.insert(merged.begin(), std::make_shared<SCTransformPropertyModel>(*place->Transform));
    return merged;
}

}  // namespace

void SCSceneConfig::Load(const std::string& config, OnComplete complete) {
    if (!complete) return;
    onComplete = std::move(complete);
    ++m_load;
    IsConfigUpdate = false;
    auto model = std::make_shared<SCSceneModel>();
    try {
        if (!model->Parse(engine::JsonData::Parse(config))) model = nullptr;
    } catch (const std::exception& error) {
        LoggerUtils::LogError("[SC][SCSceneConfig][Parse] error message:" + std::string(error.what()));
        model = nullptr;
    }
    if (model && !model->ComponentModels.empty())
        UpdateFromRegistry(model);
    else
        NotifyComplete(model);
}

void SCSceneConfig::NotifyComplete(const std::shared_ptr<SCSceneModel>& model) {
    for (size_t i = MaxComponents; model && i < model->ComponentModels.size(); ++i)
        model->ComponentModels[i]->IsOffline = true;
    if (const OnComplete complete = std::exchange(onComplete, nullptr)) complete(model);
}

void SCSceneConfig::UpdateFromRegistry(const std::shared_ptr<SCSceneModel>& model) {
    std::vector<std::string> ids;
    for (const auto& component : model->ComponentModels) {
        if (ids.size() < MaxComponents) ids.push_back(component->ID);
    }
    const auto answered = [self = shared_from_this(), load = m_load, model](bool success,
                                                                            const HttpComponentData& known) {
        if (load != self->m_load) return;
        if (success) self->Update(*model, known);
        self->NotifyComplete(model);
    };
    ApiService::QueryComponentInfo(ids, answered);
}

void SCSceneConfig::Update(const SCSceneModel& model, const HttpComponentData& known) {
    engine::OrderedMap<std::string, Group> kinds;
    for (const auto& component : model.ComponentModels) {
        const HttpComponentInfo* info = known.Find(component->ID);
        const auto general = std::dynamic_pointer_cast<SCGeneralComponentModel>(component);
        // Leave a component unchanged if the server's registry of components doesn't know it.
        if (!info || !general) continue;
        component->IsDisable = info->IsDisabled();
        component->IsOffline = !info->IsDisabled() && info->IsOffline();
        if (component->IsDisable || component->IsOffline) continue;
        component->IsUpdating = true;
        kinds[component->ID].push_back(general);
    }
    std::vector<engine::Task<>> updates;
    for (const auto& [id, components] : kinds)
        updates.push_back(Update(shared_from_this(), m_load, components, *known.Find(id)));
    App::Instance()->StartTask(RunAll(std::move(updates)));
}

engine::Task<> SCSceneConfig::Update(std::shared_ptr<SCSceneConfig> self, uint32_t load, Group components,
                                     HttpComponentInfo info) {
    // Clears `IsUpdating` when this function ends, even with an exception. The components are created in the
    // scene only after that.
    const std::shared_ptr<void> end(nullptr, [components](void*) {
        for (const auto& component : components) component->IsUpdating = false;
    });
    const std::string catalog = PathUtils::CatalogFilePath(info.id);
    const auto isCurrent = [&](const auto& component) {
        return component->AssetModel && component->Version == info.config_info.version &&
               engine::files::Exists(catalog);
    };
    // Fetch the configuration only if a component is outdated or has no catalog on this device.
    if (!std::ranges::all_of(components, isCurrent)) {
        engine::Task<HttpComponentInfo> fetch = ApiService::FetchConfiguration(info);
        info = co_await std::move(fetch);
        const auto& fresh = info.config_info.configModel;
        if (!fresh || !fresh->AssetModel) std::erase_if(components, std::not_fn(isCurrent));
    }
    if (components.empty()) co_return;
    // If the components' files have moved to another address, UpdateCatalog() fetches a new catalog, and
    // deletes the old one if that fails. But if all components are current, the old catalog is still good. So
    // keep a copy, to restore it below.
    const std::string known =
        std::ranges::all_of(components, isCurrent) ? engine::files::Read(catalog) : std::string();
    for (const auto& component : components) {
        if (!isCurrent(component)) {
            const SCGeneralComponentModel& fresh = *info.config_info.configModel;
            if (load == self->m_load) self->IsConfigUpdate = true;
            component->AssetModel = CopyOf(fresh.AssetModel);
            component->Version = info.config_info.version;
            component->Properties = Merge(component->Properties, fresh.Properties);
        }
        component->AssetModel->RealPath = catalog;
    }
    co_await CatalogUtils::UpdateCatalog(components.front(), info.vum_url);
    if (!known.empty() && !engine::files::Exists(catalog)) engine::files::Write(catalog, known);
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
