#include "client/scene/description/SCSceneConfig.h"

#include <algorithm>
#include <set>

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/scene/registry/CatalogUtils.h"
#include "client/scene/registry/Places.h"
#include "engine/device/Files.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using PropertyType = SCPropertyModel::PropertyType;

namespace {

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
    if (const OnComplete complete = std::exchange(onComplete, nullptr)) complete(model);
}

void SCSceneConfig::CheckComponents(const std::shared_ptr<SCSceneModel>& model) {
    std::vector<std::string> ids;
    for (const auto& component : model->ComponentModels) ids.push_back(component->ID);
    const auto answered = [self = shared_from_this(), load = m_load, model](bool success,
                                                                            const HttpComponentData& known) {
        if (load != self->m_load) return;
        if (success)
            App::Instance()->StartTask(Update(self, load, model, known));
        else
            self->NotifyComplete(model);
    };
    ApiService::QueryComponentInfo(ids, answered);
}

engine::Task<> SCSceneConfig::Update(std::shared_ptr<SCSceneConfig> self, uint32_t load,
                                     std::shared_ptr<SCSceneModel> model, HttpComponentData known) {
    // Several of one kind share their catalog: one that can't be had is asked for only once.
    std::set<std::string> missing;
    for (const auto& component : model->ComponentModels) {
        const HttpComponentInfo* info = known.Find(component->ID);
        const auto general = std::dynamic_pointer_cast<SCGeneralComponentModel>(component);
        // One that the registry doesn't know stays as the description has it.
        if (!info || !general) continue;
        component->IsDisable = info->Disabled();
        component->IsOffline = !info->Disabled() && info->Offline();
        if (!component->IsDisable && !component->IsOffline) {
            if (missing.contains(component->ID)) continue;
            if (!co_await self->Update(general, *info)) missing.insert(component->ID);
        }
        if (load != self->m_load) co_return;
    }
    self->NotifyComplete(model);
}

engine::Task<bool> SCSceneConfig::Update(std::shared_ptr<SCGeneralComponentModel> component,
                                         HttpComponentInfo info) {
    const auto& fresh = info.config_info.configModel;
    if (!fresh || !fresh->AssetModel || !component->AssetModel) co_return true;
    try {
        const std::string catalog = PathUtils::CatalogFilePath(component->ID);
        if (info.config_info.version == component->Version && engine::files::Exists(catalog) &&
            component->AssetModel->RealPath.empty()) {
            // The same version may have moved to another address.
            co_await CatalogUtils::UpdateCatalog(component, info.vum_url);
            component->AssetModel->RealPath = catalog;
            co_return engine::files::Exists(catalog);
        }
        IsConfigUpdate = true;
        component->AssetModel = CopyOf(fresh->AssetModel);
        co_await CatalogUtils::UpdateCatalog(component, info.vum_url);
        component->AssetModel->RealPath = catalog;
        component->Version = info.config_info.version;
        component->Properties = Merge(component->Properties, fresh->Properties);
        co_return engine::files::Exists(catalog);
    } catch (const std::exception& error) {
        engine::LogError("[SC][SCSceneConfig] {0} can't be had: {1}", component->ID, error.what());
    }
    co_return false;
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
