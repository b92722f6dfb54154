#include "client/scene/description/SCSceneConfig.h"

#include <algorithm>
#include <functional>

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/scene/registry/CatalogUtils.h"
#include "client/scene/registry/Places.h"
#include "client/scene/registry/SideBySide.h"
#include "engine/base/OrderedMap.h"
#include "engine/device/Files.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using PropertyType = SCPropertyModel::PropertyType;

namespace {

/// No device shows more, whatever a description says: each may bring a film. The others are kept, not built.
constexpr size_t MostComponents = 1000;

const SCTransformPropertyModel* PlaceIn(const SCProperties& properties) {
    const auto found = std::ranges::find(properties, PropertyType::Transform, &SCPropertyModel::Type);
    return found == properties.end() ? nullptr : static_cast<const SCTransformPropertyModel*>(found->get());
}

void KeepValues(const SCProperties& old, SCScriptPropertyModel& script) {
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

/// The new version's properties, where the component stands and with the values that it had.
SCProperties Merge(const SCProperties& old, const SCProperties& fresh) {
    SCProperties merged = CopyOf(fresh);
    const SCTransformPropertyModel* place = PlaceIn(old);
    for (const auto& property : merged) {
        if (property->Type == PropertyType::Script)
            KeepValues(old, static_cast<SCScriptPropertyModel&>(*property));
        else if (property->Type == PropertyType::Transform && place)
            static_cast<SCTransformPropertyModel&>(*property).Transform = place->Transform;
    }
    if (place && !PlaceIn(merged))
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
        CheckComponents(model);
    else
        NotifyComplete(model);
}

void SCSceneConfig::NotifyComplete(const std::shared_ptr<SCSceneModel>& model) {
    for (size_t i = MostComponents; model && i < model->ComponentModels.size(); ++i)
        model->ComponentModels[i]->IsOffline = true;
    if (const OnComplete complete = std::exchange(onComplete, nullptr)) complete(model);
}

void SCSceneConfig::CheckComponents(const std::shared_ptr<SCSceneModel>& model) {
    std::vector<std::string> ids;
    for (const auto& component : model->ComponentModels) {
        if (ids.size() < MostComponents) ids.push_back(component->ID);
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
    engine::OrderedMap<std::string, Kind> kinds;
    for (const auto& component : model.ComponentModels) {
        const HttpComponentInfo* info = known.Find(component->ID);
        const auto general = std::dynamic_pointer_cast<SCGeneralComponentModel>(component);
        // One that the registry doesn't know stays as the description has it.
        if (!info || !general) continue;
        component->IsDisable = info->Disabled();
        component->IsOffline = !info->Disabled() && info->Offline();
        if (component->IsDisable || component->IsOffline) continue;
        component->IsUpdating = true;
        kinds[component->ID].push_back(general);
    }
    std::vector<engine::Task<>> updates;
    for (const auto& [id, components] : kinds)
        updates.push_back(Update(shared_from_this(), m_load, components, *known.Find(id)));
    App::Instance()->StartTask(SideBySide(std::move(updates)));
}

engine::Task<> SCSceneConfig::Update(std::shared_ptr<SCSceneConfig> self, uint32_t load, Kind components,
                                     HttpComponentInfo info) {
    // However this ends, whoever waits for them goes on.
    const std::shared_ptr<void> end(nullptr, [components](void*) {
        for (const auto& component : components) component->IsUpdating = false;
    });
    const std::string catalog = PathUtils::CatalogFilePath(info.id);
    const auto isCurrent = [&](const auto& component) {
        return component->AssetModel && component->Version == info.config_info.version &&
               engine::files::Exists(catalog);
    };
    // What lies here complete stands without its configuration.
    if (!std::ranges::all_of(components, isCurrent)) {
        engine::Task<HttpComponentInfo> fetch = ApiService::FetchConfiguration(info);
        info = co_await std::move(fetch);
        const auto& fresh = info.config_info.configModel;
        if (!fresh || !fresh->AssetModel) std::erase_if(components, std::not_fn(isCurrent));
    }
    if (components.empty()) co_return;
    // The same version may have moved to another address. Where that gives nothing, the old catalog serves.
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
