#pragma once

#include "client/framework/Service.h"
#include "client/scene/registry/SCHttpManager.h"
#include "client/scene/runtime/SCScene.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader::Protocol {

/// Builds the contents of a space from a description. The description lists components: objects with an
/// asset, a transform and scripts. Scripts can change the components while users are in the space.
///
///     const auto scene = ServiceManager::Get<ISCSceneManagerService>();
///     scene->SetHttpDelegate(http);                       // before each load
///     scene->SceneLoadCompleteEvent += {this, &Launcher::OnComplete};
///     scene->LoadScene(description);
///
/// `instanceID` identifies a component in the running scene: it's the instance id of the component's object.
/// `componentID` is the component's id in the server's registry.
///
/// If no scene is loaded, functions with an `onComplete` report failure, and functions that return something
/// return an empty result. Main thread only.
class ISCSceneManagerService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"SCSceneLoader", "Scene"}; }

    using Text = std::string;
    using ParamList = SCScriptPropertyModel::ParamList;
    using HttpDelegate = VR::Vask::SCHttpManager::HttpDelegate;
    /// Reports the state of a download. `code` is 1 while it runs, 0 when it has succeeded and -1 when it has
    /// failed. `progress` is between 0 and 1.
    using DownloadReport = std::function<void(int32_t code, float progress)>;

    engine::Event<> SceneLoadStartEvent;
    engine::Event<float> SceneLoadProgressEvent;
    /// Raised at the end of loading, with an error code and a message. The code is -1 if the description
    /// can't be read or a component can't be loaded, otherwise 0. A component that fails doesn't keep the
    /// others out of the scene.
    engine::Event<int32_t, const Text&> SceneLoadCompleteEvent;

    /// Builds a scene from the description `config`. Call UnLoadScene() first, or the objects of the previous
    /// scene stay.
    virtual void LoadScene(const Text& config) = 0;
    /// Returns the scene's description, with the current values of the components' scripts. Returns an empty
    /// text if no scene is loaded.
    virtual Text SaveScene() = 0;
    /// Destroys the scene. Also removes the function that was set with SetHttpDelegate().
    virtual void UnLoadScene() = 0;
    /// Returns whether the last load has updated a component to a newer version. If so, the description has
    /// changed, and should be saved again.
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

    /// Tells `callback` whether this device has the component's current version.
    virtual void CheckComponentDownload(const Text& componentID, std::function<void(bool)> callback) = 0;
    virtual void DownloadComponent(const Text& componentID, DownloadReport callback) = 0;
    /// Adds a component from the server's registry, and downloads its files if necessary.
    virtual void AddComponent(const Text& componentID, const SCTransform& transform,
                              std::shared_ptr<SCExtraInfo> extraInfo, OnComplete onComplete) = 0;
    void AddComponent(const Text& componentID, std::shared_ptr<SCExtraInfo> extraInfo,
                      OnComplete onComplete) {
        AddComponent(componentID, SCTransform(), std::move(extraInfo), std::move(onComplete));
    }
    /// Adds a component whose catalog (the list of its files) is already on this device, at
    /// `assets->RealPath`. `type` is ignored, since there is only one.
    virtual void AddComponent(SCComponentModel::ComponentType type, const Text& componentID,
                              const SCTransform& transform, std::shared_ptr<SCAssetModel> assets,
                              std::shared_ptr<SCExtraInfo> extraInfo, OnComplete onComplete) = 0;
    virtual void DeleteComponent(const Text& instanceID) = 0;

    // --- Scripts of components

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
