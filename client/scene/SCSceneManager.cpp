#include "client/scene/SCSceneManager.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"
#include "client/scene/registry/CatalogUtils.h"
#include "client/scene/registry/Paths.h"
#include "client/scene/registry/SCComponentLocalStorage.h"
#include "engine/device/Files.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using engine::Format;
using Protocol::OnComplete;

namespace {

void ReportFailure(const OnComplete& onComplete) {
    if (onComplete) onComplete(-1, nullptr);
}

}  // namespace

// ---- Loading and saving

void SCSceneManager::LoadScene(const Text& config) {
    SceneLoadStartEvent.Raise();
    SceneLoadProgressEvent.Raise(0);
    const uint32_t load = ++m_load;
    scSceneConfig->Load(config, [this, load](const std::shared_ptr<SCSceneModel>& model) {
        if (load != m_load) return;
        if (model) return CreateScene(model);
        LoggerUtils::LogError("[SC][SCSceneManager][LoadScene]Parse Config Failed!!!");
        SceneLoadCompleteEvent.Raise(-1, "Parse Config Failed!!!");
    });
}

void SCSceneManager::CreateScene(const std::shared_ptr<SCSceneModel>& model) {
    const auto scene = std::make_shared<SCScene>(model);
    scScene = scene;
    scene->SceneCreateStartEvent +=
        [] { LoggerUtils::Log("[SC][SCSceneManager][CreateScene]SceneCreateStartEvent"); };
    scene->SceneCreateProgressEvent += [this](float progress) {
        LoggerUtils::Log(Format("[SC][SCSceneManager][CreateScene]SceneCreateProgressEvent:{0}", progress));
        SceneLoadProgressEvent.Raise(progress);
    };
    scene->SceneCreateCompleteEvent += [this](int32_t errorCode, const Text& errorMessage) {
        LoggerUtils::Log(
            Format("[SC][SCSceneManager][CreateScene]SceneCreateCompleteEvent, errorCode:{0}, "
                   "errorMessage:{1}",
                   errorCode, errorMessage));
        SceneLoadCompleteEvent.Raise(errorCode, errorMessage);
    };
    scene->Create();
}

std::string SCSceneManager::SaveScene() {
    if (!scScene) {
        LoggerUtils::LogError("[SC][SCSceneManager][SaveScene]scScene == null");
        return "";
    }
    scScene->UpdateAllComponentScriptValue();
    return scSceneConfig->Serialize(*scScene->Model);
}

void SCSceneManager::UnLoadScene() {
    ++m_load;
    SetHttpDelegate(nullptr);
    if (const auto scene = std::exchange(scScene, nullptr)) scene->Destroy();
}

void SCSceneManager::SetHttpDelegate(HttpDelegate httpDelegate) {
    VR::Vask::SCHttpManager::Instance().SetHttpDelegate(std::move(httpDelegate));
}

// ---- Scripts of the space

void SCSceneManager::AddSpaceScript(const Text& className, const Text& library, ParamList paramList,
                                    OnComplete onComplete) {
    if (!scScene) return ReportFailure(onComplete);
    scScene->Space().AddScript(className, library, std::move(paramList), onComplete);
}

void SCSceneManager::DeleteSpaceScript(const Text& className) {
    if (scScene) scScene->Space().DeleteScript(className);
}

void SCSceneManager::UpdateSpaceScriptValue(const Text& className, const Text& varName,
                                            const SCValue& varValue, OnComplete onComplete) {
    if (!scScene) return ReportFailure(onComplete);
    scScene->Space().UpdateScriptValue(className, varName, varValue, onComplete);
}

SCValue SCSceneManager::GetSpaceScriptValue(const Text& className, const Text& varName) {
    return scScene ? scScene->Space().GetSpaceScriptValue(className, varName) : SCValue();
}

// ---- Components

engine::SceneObject* SCSceneManager::GetComponentsRoot() {
    return scScene ? scScene->GetComponentsRoot() : nullptr;
}

std::shared_ptr<SCComponent> SCSceneManager::GetComponent(const Text& instanceID) {
    return scScene ? scScene->GetComponent(instanceID) : nullptr;
}

std::string SCSceneManager::GetComponentID(const Text& instanceID) {
    const auto component = GetComponent(instanceID);
    return component ? component->Model->ID : "";
}

std::string SCSceneManager::GetComponentObjectID(const Text& instanceID) {
    const auto component = GetComponent(instanceID);
    return component ? component->Model->ObjectID : "";
}

std::shared_ptr<SCExtraInfo> SCSceneManager::GetComponentItemType(const Text& instanceID) {
    const auto component = GetComponent(instanceID);
    return component ? component->Model->ExtraInfo : nullptr;
}

std::string SCSceneManager::GetComponentInstanceID(const Text& objectID) {
    return scScene ? scScene->GetComponentInstanceID(objectID) : "";
}

std::vector<std::string> SCSceneManager::GetComponentInstanceIDS() {
    return scScene ? scScene->GetComponentInstanceIDS() : std::vector<std::string>();
}

void SCSceneManager::UpdateComponentTransform(const Text& instanceID,
                                              std::shared_ptr<SCTransform> transform) {
    if (const auto component = GetComponent(instanceID)) component->UpdateTransform(std::move(transform));
}

std::shared_ptr<SCTransform> SCSceneManager::GetComponentTransform(const Text& instanceID) {
    const auto component = GetComponent(instanceID);
    return component ? component->GetTransform() : nullptr;
}

void SCSceneManager::DeleteComponent(const Text& instanceID) {
    if (scScene) scScene->DeleteComponent(instanceID);
}

// ---- Components from the registry

engine::Task<SCSceneManager::Model> SCSceneManager::FetchComponent(std::string componentID) {
    const auto info = co_await ApiService::FindComponent(componentID);
    if (!info || !info->config_info.configModel->AssetModel) co_return nullptr;
    const Model model = info->config_info.configModel;
    co_await CatalogUtils::UpdateCatalog(model, info->vum_url);
    try {
        const std::string catalog = PathUtils::CatalogFilePath(model->ID);
        if (!engine::files::Exists(catalog)) co_return nullptr;
        model->AssetModel->RealPath = catalog;
    } catch (const std::exception& error) {
        LoggerUtils::LogError(std::string("[SC][SCSceneManager] ") + error.what());
        co_return nullptr;
    }
    co_return model;
}

void SCSceneManager::CheckComponentDownload(const Text& componentID, std::function<void(bool)> callback) {
    if (!SCComponentLocalStorage::Instance().Contain(componentID)) return callback(false);
    App::Instance()->StartTask(Check(componentID, std::move(callback)));
}

engine::Task<> SCSceneManager::Check(std::string componentID, std::function<void(bool)> callback) {
    const auto info = co_await ApiService::FindComponent(componentID);
    SCComponentLocalStorage& storage = SCComponentLocalStorage::Instance();
    SCComponentLocalStorageModel local = storage.Query(componentID);
    if (info && CatalogUtils::IsUpdate(*info->config_info.configModel, info->vum_url)) {
        local.IsDownloaded = false;
        if (storage.Contain(componentID)) storage.Update(local);
    }
    callback(info && local.IsDownloaded);
}

void SCSceneManager::DownloadComponent(const Text& componentID, DownloadReport callback) {
    App::Instance()->StartTask(Download(componentID, std::move(callback)));
}

engine::Task<> SCSceneManager::Download(std::string componentID, DownloadReport callback) {
    const Model model = co_await FetchComponent(componentID);
    if (!model) {
        callback(-1, 0);
        co_return;
    }
    const auto reported = [id = model->ID, callback](const SCLoaderResult<engine::Template>& result) {
        constexpr const char* Place = "[SC][SCSceneManager][HandleDownloadComponentInfo]Component ID:";
        if (result.Status == LoadStatus::DOWNLOAD) return callback(1, result.Progress);
        if (result.Status == LoadStatus::FAIL) {
            LoggerUtils::LogError(Place + id + " Download Failed");
            return callback(-1, 0);
        }
        LoggerUtils::Log(Place + id + " Download Success");
        SCComponentLocalStorage::Instance().MarkDownloaded(id);
        callback(0, 1);
    };
    const bool isAddressable = model->AssetModel->Type == SCAssetModel::AssetType::Addressable;
    SCAssetsLoader::Instance().LoadAsset<engine::Template>(
        isAddressable ? SCAssetsType::Addressable : SCAssetsType::AssetsBundle, model->AssetModel->RealPath,
        model->AssetModel->Key, reported);
}

void SCSceneManager::AddComponent(const Text& componentID, const SCTransform& transform,
                                  std::shared_ptr<SCExtraInfo> extraInfo, OnComplete onComplete) {
    if (!scScene) return ReportFailure(onComplete);
    App::Instance()->StartTask(
        Add(scScene, componentID, transform, std::move(extraInfo), std::move(onComplete)));
}

engine::Task<> SCSceneManager::Add(std::weak_ptr<SCScene> scene, std::string componentID,
                                   SCTransform transform, std::shared_ptr<SCExtraInfo> extraInfo,
                                   OnComplete onComplete) {
    const Model model = co_await FetchComponent(componentID);
    const auto target = scene.lock();
    if (!model || !target) {
        ReportFailure(onComplete);
        co_return;
    }
    if (extraInfo) *model->ExtraInfo = *extraInfo;
    auto& properties = model->Properties;
    const auto place =
        std::ranges::find(properties, SCPropertyModel::PropertyType::Transform, &SCPropertyModel::Type);
    if (place != properties.end()) properties.erase(place);
    target->AddComponent(model, transform, onComplete);
}

void SCSceneManager::AddComponent(SCComponentModel::ComponentType, const Text& componentID,
                                  const SCTransform& transform, std::shared_ptr<SCAssetModel> assets,
                                  std::shared_ptr<SCExtraInfo> extraInfo, OnComplete onComplete) {
    if (!scScene) return ReportFailure(onComplete);
    scScene->AddComponent(
        std::make_shared<SCGeneralComponentModel>(componentID, std::move(assets), std::move(extraInfo)),
        transform, onComplete);
}

// ---- Scripts of components

void SCSceneManager::AddComponentScript(const Text& instanceID, const Text& className, const Text& library,
                                        ParamList paramList, OnComplete onComplete) {
    const auto component = GetComponent(instanceID);
    if (!component) return ReportFailure(onComplete);
    component->AddScript(className, library, std::move(paramList), onComplete);
}

void SCSceneManager::DeleteComponentScript(const Text& instanceID, const Text& className) {
    if (const auto component = GetComponent(instanceID)) component->DeleteScript(className);
}

bool SCSceneManager::IsComponentScriptExist(const Text& instanceID, const Text& className) {
    const auto component = GetComponent(instanceID);
    return component && component->IsScriptExist(className);
}

void SCSceneManager::UpdateComponentScriptValue(const Text& instanceID, const Text& className,
                                                const Text& varName, const SCValue& varValue,
                                                OnComplete onComplete) {
    const auto component = GetComponent(instanceID);
    if (!component) return ReportFailure(onComplete);
    component->UpdateScriptValue(className, varName, varValue, onComplete);
}

SCValue SCSceneManager::GetComponentScriptValue(const Text& instanceID, const Text& className,
                                                const Text& varName) {
    const auto component = GetComponent(instanceID);
    return component ? component->GetScriptValue(className, varName) : SCValue();
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
