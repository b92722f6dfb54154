#pragma once

#include "client/framework/Service.h"
#include "client/scene/registry/SCHttpManager.h"
#include "client/scene/runtime/SCScene.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader::Protocol {

/// Builds a space from its description, and lets scripts change it while people stand there.
///
///     const auto scene = ServiceManager::Get<ISCSceneManagerService>();
///     scene->SetHttpDelegate(http);                       // before each load
///     scene->SceneLoadCompleteEvent += {this, &Launcher::OnComplete};
///     scene->LoadScene(description);
///
/// Components are named by the instance ids of their objects. Without a scene, orders that answer fail, and
/// questions get an empty result. Main thread only.
class ISCSceneManagerService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"SCSceneLoader", "Scene"}; }

    using Text = std::string;
    using ParamList = SCScriptPropertyModel::ParamList;
    using HttpDelegate = VR::Vask::SCHttpManager::HttpDelegate;
    /// 1 while it comes, 0 once it's there, -1 for a failure; and how far it is, 0 to 1.
    using DownloadReport = std::function<void(int32_t code, float progress)>;

    engine::Event<> SceneLoadStartEvent;
    engine::Event<float> SceneLoadProgressEvent;
    /// 0, or -1 when the text can't be read or a component can't be had. The others stand all the same.
    engine::Event<int32_t, const Text&> SceneLoadCompleteEvent;

    /// Unload the last one first, or its things stay.
    virtual void LoadScene(const Text& config) = 0;
    /// With what its running scripts hold; empty without a scene.
    virtual Text SaveScene() = 0;
    /// Also forgets the host's HTTP function.
    virtual void UnLoadScene() = 0;
    /// The last load has brought a component up to date, so the description is worth saving.
    virtual bool HasComponentUpdate() = 0;
    virtual void SetHttpDelegate(HttpDelegate httpDelegate) = 0;

    // --- The space's own scripts

    virtual void AddSpaceScript(const Text& className, const Text& library, ParamList paramList,
                                OnComplete onComplete) = 0;
    virtual void DeleteSpaceScript(const Text& className) = 0;
    virtual void UpdateSpaceScriptValue(const Text& className, const Text& varName, const SCValue& varValue,
                                        OnComplete onComplete) = 0;
    virtual SCValue GetSpaceScriptValue(const Text& className, const Text& varName) = 0;

    // --- Components

    virtual engine::SceneObject* GetComponentsRoot() = 0;
    virtual Text GetComponentID(const Text& instanceID) = 0;
    virtual Text GetComponentInstanceID(const Text& objectID) = 0;
    virtual std::shared_ptr<SCComponent> GetComponent(const Text& instanceID) = 0;
    virtual std::vector<Text> GetComponentInstanceIDS() = 0;
    virtual Text GetComponentObjectID(const Text& instanceID) = 0;
    virtual std::shared_ptr<SCExtraInfo> GetComponentItemType(const Text& instanceID) = 0;
    virtual void UpdateComponentTransform(const Text& instanceID, std::shared_ptr<SCTransform> transform) = 0;
    virtual std::shared_ptr<SCTransform> GetComponentTransform(const Text& instanceID) = 0;

    /// Whether this device has the component's present version.
    virtual void CheckComponentDownload(const Text& componentID, std::function<void(bool)> callback) = 0;
    virtual void DownloadComponent(const Text& componentID, DownloadReport callback) = 0;
    /// From the registry.
    virtual void AddComponent(const Text& componentID, const SCTransform& transform,
                              std::shared_ptr<SCExtraInfo> extraInfo, OnComplete onComplete) = 0;
    void AddComponent(const Text& componentID, std::shared_ptr<SCExtraInfo> extraInfo,
                      OnComplete onComplete) {
        AddComponent(componentID, SCTransform(), std::move(extraInfo), std::move(onComplete));
    }
    /// Of an asset that is on this device already.
    virtual void AddComponent(SCComponentModel::ComponentType type, const Text& componentID,
                              const SCTransform& transform, std::shared_ptr<SCAssetModel> assets,
                              std::shared_ptr<SCExtraInfo> extraInfo, OnComplete onComplete) = 0;
    virtual void DeleteComponent(const Text& instanceID) = 0;

    // --- Their scripts

    virtual void AddComponentScript(const Text& instanceID, const Text& className, const Text& library,
                                    ParamList paramList, OnComplete onComplete) = 0;
    virtual void DeleteComponentScript(const Text& instanceID, const Text& className) = 0;
    virtual bool IsComponentScriptExist(const Text& instanceID, const Text& className) = 0;
    virtual void UpdateComponentScriptValue(const Text& instanceID, const Text& className,
                                            const Text& varName, const SCValue& varValue,
                                            OnComplete onComplete) = 0;
    virtual SCValue GetComponentScriptValue(const Text& instanceID, const Text& className,
                                            const Text& varName) = 0;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader::Protocol
