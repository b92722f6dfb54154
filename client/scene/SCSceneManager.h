#pragma once

#include "client/scene/ISCSceneManagerService.h"
#include "client/scene/description/SCSceneConfig.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

class SCSceneManager final : public Protocol::ISCSceneManagerService,
                             public std::enable_shared_from_this<SCSceneManager> {
public:
    void LoadScene(const Text& config) override;
    Text SaveScene() override;
    void UnLoadScene() override;
    bool HasComponentUpdate() override { return scSceneConfig->IsConfigUpdate; }
    void SetHttpDelegate(HttpDelegate httpDelegate) override;

    void AddSpaceScript(const Text& className, const Text& library, ParamList paramList,
                        Protocol::OnComplete onComplete) override;
    void DeleteSpaceScript(const Text& className) override;
    void UpdateSpaceScriptValue(const Text& className, const Text& varName, const SCValue& varValue,
                                Protocol::OnComplete onComplete) override;
    SCValue GetSpaceScriptValue(const Text& className, const Text& varName) override;

    engine::SceneObject* GetComponentsRoot() override;
    Text GetComponentID(const Text& instanceID) override;
    Text GetComponentInstanceID(const Text& objectID) override;
    std::shared_ptr<SCComponent> GetComponent(const Text& instanceID) override;
    std::vector<Text> GetComponentInstanceIDS() override;
    Text GetComponentObjectID(const Text& instanceID) override;
    std::shared_ptr<SCExtraInfo> GetComponentItemType(const Text& instanceID) override;
    void UpdateComponentTransform(const Text& instanceID, std::shared_ptr<SCTransform> transform) override;
    std::shared_ptr<SCTransform> GetComponentTransform(const Text& instanceID) override;

    void CheckComponentDownload(const Text& componentID, std::function<void(bool)> callback) override;
    void DownloadComponent(const Text& componentID, DownloadReport callback) override;
    void AddComponent(const Text& componentID, const SCTransform& transform,
                      std::shared_ptr<SCExtraInfo> extraInfo, Protocol::OnComplete onComplete) override;
    void AddComponent(SCComponentModel::ComponentType type, const Text& componentID,
                      const SCTransform& transform, std::shared_ptr<SCAssetModel> assets,
                      std::shared_ptr<SCExtraInfo> extraInfo, Protocol::OnComplete onComplete) override;
    using ISCSceneManagerService::AddComponent;
    void DeleteComponent(const Text& instanceID) override;

    void AddComponentScript(const Text& instanceID, const Text& className, const Text& library,
                            ParamList paramList, Protocol::OnComplete onComplete) override;
    void DeleteComponentScript(const Text& instanceID, const Text& className) override;
    bool IsComponentScriptExist(const Text& instanceID, const Text& className) override;
    void UpdateComponentScriptValue(const Text& instanceID, const Text& className, const Text& varName,
                                    const SCValue& varValue, Protocol::OnComplete onComplete) override;
    SCValue GetComponentScriptValue(const Text& instanceID, const Text& className,
                                    const Text& varName) override;

private:
    using Model = std::shared_ptr<SCGeneralComponentModel>;

    void CreateScene(const std::shared_ptr<SCSceneModel>& model);
    static engine::Task<Model> FetchComponent(std::string componentID);
    static engine::Task<> CheckNewestVersion(std::string componentID, std::function<void(bool)> callback);
    static engine::Task<> DownloadFiles(std::string componentID, DownloadReport callback);
    static engine::Task<> FetchAndAdd(std::weak_ptr<SCScene> scene, std::string componentID,
                                      SCTransform transform, std::shared_ptr<SCExtraInfo> extraInfo,
                                      Protocol::OnComplete onComplete);

    std::shared_ptr<SCScene> scScene;
    const std::shared_ptr<SCSceneConfig> scSceneConfig = std::make_shared<SCSceneConfig>();
    /// The number of the current load. Results of loads with an earlier number are ignored.
    uint32_t m_currentLoad = 0;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
