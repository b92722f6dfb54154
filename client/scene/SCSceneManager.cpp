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

/// Codes of a DownloadReport.
constexpr int32_t DownloadRunning = 1, DownloadSucceeded = 0, DownloadFailed = -1;

/// Passes the state of a component's download to `callback`. If the download has succeeded, also records that
/// the component is on this device.
void ReportDownload(const std::string& componentID, const SCLoaderResult<engine::Template>& result,
                    const Protocol::ISCSceneManagerService::DownloadReport& callback) {
    constexpr const char* LogPrefix = "[SC][SCSceneManager][HandleDownloadComponentInfo]Component ID:";
    if (result.Status == LoadStatus::DOWNLOAD) {
        callback(DownloadRunning, result.Progress);
    } else if (result.Status == LoadStatus::FAIL) {
        LoggerUtils::LogError(LogPrefix + componentID + " Download Failed");
        callback(DownloadFailed, 0);
    } else {
        LoggerUtils::Log(LogPrefix + componentID + " Download Success");
        SCComponentLocalStorage::Instance().MarkDownloaded(componentID);
        callback(DownloadSucceeded, 1);
    }
}

}  // namespace

// ---- Loading and saving

void SCSceneManager::LoadScene(const Text& config) {
    SceneLoadStartEvent.Raise();
    SceneLoadProgressEvent.Raise(0);

    ++m_currentLoad;
    const auto onDescriptionRead = [this, load = m_currentLoad](const std::shared_ptr<SCSceneModel>& model) {
        // LoadScene() or UnLoadScene() may have been called in the meantime.
        const bool isOutdated = load != m_currentLoad;
        if (isOutdated) return;

        if (!model) {
            LoggerUtils::LogError("[SC][SCSceneManager][LoadScene]Parse Config Failed!!!");
            SceneLoadCompleteEvent.Raise(-1, "Parse Config Failed!!!");
            return;
        }
        CreateScene(model);
    };
    scSceneConfig->Load(config, onDescriptionRead);
}

void SCSceneManager::CreateScene(const std::shared_ptr<SCSceneModel>& model) {
    // Keep the scene alive until Create() returns, since a listener or a script may call UnLoadScene().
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
    // Scripts may have changed their parameters. Copy the current values into the description first.
    scScene->UpdateAllComponentScriptValue();
    return scSceneConfig->Serialize(*scScene->Model);
}

void SCSceneManager::UnLoadScene() {
    // A load that is still running is out of date from now on.
    ++m_currentLoad;
    // The function for sending requests is only for this scene. Callers set it again before each load.
    SetHttpDelegate(nullptr);

    const std::shared_ptr<SCScene> scene = std::exchange(scScene, nullptr);
    if (scene) scene->Destroy();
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

/// Fetches a component's configuration and its catalog, which lists its files, from the back end. Returns
/// null if one of them isn't available.
engine::Task<SCSceneManager::Model> SCSceneManager::FetchComponent(std::string componentID) {
    const auto info = co_await ApiService::FindComponent(componentID);
    if (!info) co_return nullptr;
    const Model model = info->config_info.configModel;
    if (!model->AssetModel) co_return nullptr;

    // UpdateCatalog() only logs errors, so check afterwards whether there is a catalog.
    co_await CatalogUtils::UpdateCatalog(model, info->vum_url);
    try {
        // This throws if the component's id can't be the name of a folder.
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
    App::Instance()->StartTask(CheckNewestVersion(componentID, std::move(callback)));
}

/// Tells `callback` whether the newest version of a component is on this device.
engine::Task<> SCSceneManager::CheckNewestVersion(std::string componentID,
                                                  std::function<void(bool)> callback) {
    const auto info = co_await ApiService::FindComponent(componentID);
    if (!info) {
        callback(false);
        co_return;
    }

    SCComponentLocalStorage& storage = SCComponentLocalStorage::Instance();
    SCComponentLocalStorageModel local = storage.Query(componentID);
    const bool isOutdated = CatalogUtils::IsUpdate(*info->config_info.configModel, info->vum_url);
    if (isOutdated) {
        local.IsDownloaded = false;
        // If the storage has no entry, `local` is an empty one. Don't add that.
        if (storage.Contain(componentID)) storage.Update(local);
    }
    callback(local.IsDownloaded);
}

void SCSceneManager::DownloadComponent(const Text& componentID, DownloadReport callback) {
    App::Instance()->StartTask(DownloadFiles(componentID, std::move(callback)));
}

/// Downloads a component's files. Calls `callback` with the progress, and at last with the outcome.
engine::Task<> SCSceneManager::DownloadFiles(std::string componentID, DownloadReport callback) {
    const Model model = co_await FetchComponent(componentID);
    if (!model) {
        callback(DownloadFailed, 0);
        co_return;
    }

    const auto onReport = [id = model->ID, callback](const SCLoaderResult<engine::Template>& result) {
        ReportDownload(id, result, callback);
    };
    const SCAssetModel& asset = *model->AssetModel;
    const bool isAddressable = asset.Type == SCAssetModel::AssetType::Addressable;
    const SCAssetsType type = isAddressable ? SCAssetsType::Addressable : SCAssetsType::AssetsBundle;
    // This also loads the downloaded asset into memory, but releases it after the last report.
    SCAssetsLoader::Instance().LoadAsset<engine::Template>(type, asset.RealPath, asset.Key, onReport);
}

void SCSceneManager::AddComponent(const Text& componentID, const SCTransform& transform,
                                  std::shared_ptr<SCExtraInfo> extraInfo, OnComplete onComplete) {
    if (!scScene) return ReportFailure(onComplete);
    App::Instance()->StartTask(
        FetchAndAdd(scScene, componentID, transform, std::move(extraInfo), std::move(onComplete)));
}

/// Fetches a component from the back end and adds it to `scene`.
engine::Task<> SCSceneManager::FetchAndAdd(std::weak_ptr<SCScene> scene, std::string componentID,
                                           SCTransform transform, std::shared_ptr<SCExtraInfo> extraInfo,
                                           OnComplete onComplete) {
    const Model model = co_await FetchComponent(componentID);
    // The scene may have been unloaded while the component was fetched.
    const std::shared_ptr<SCScene> loadedScene = scene.lock();
    if (!model || !loadedScene) {
        ReportFailure(onComplete);
        co_return;
    }
    if (extraInfo) *model->ExtraInfo = *extraInfo;

    // `transform` replaces the transform from the component's configuration.
    SCProperties& properties = model->Properties;
    const auto ownTransform =
        std::ranges::find(properties, SCPropertyModel::PropertyType::Transform, &SCPropertyModel::Type);
    if (ownTransform != properties.end()) properties.erase(ownTransform);
    loadedScene->AddComponent(model, transform, onComplete);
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
