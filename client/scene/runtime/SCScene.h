#pragma once

#include "client/scene/runtime/SCComponent.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// The scripts of the space itself. They run on an object of their own.
class SCSpace final : public SCBase {
public:
    explicit SCSpace(std::shared_ptr<SCSpaceModel> model) : model(std::move(model)) {}

    void Create() override;
    void Destroy() override;

    void AddScript(const std::string& className, const std::string& library,
                   SCScriptPropertyModel::ParamList paramList, const Protocol::OnComplete& onComplete);
    /// Deletes all scripts of the class `className`.
    void DeleteScript(const std::string& className);
    void UpdateScriptValue(const std::string& className, const std::string& varName, const SCValue& varValue,
                           const Protocol::OnComplete& onComplete) const;
    SCValue GetSpaceScriptValue(const std::string& className, const std::string& varName) const;

private:
    engine::SceneObject& ScriptRoot();

    const std::shared_ptr<SCSpaceModel> model;
    std::vector<std::shared_ptr<SCProperty>> properties;
    engine::Ref<engine::SceneObject> spaceScriptRoot;
};

/// A running scene, built from its description. Must be owned by a std::shared_ptr.
///
/// A component is identified by the instance id of its object, so it can be found only when the object
/// exists. Functions that search for a component return an empty result if there is none.
class SCScene final : public SCBase, public std::enable_shared_from_this<SCScene> {
public:
    using InstanceId = std::string;

    explicit SCScene(std::shared_ptr<SCSceneModel> model) : Model(std::move(model)) {}

    const std::shared_ptr<SCSceneModel> Model;

    engine::Event<> SceneCreateStartEvent;
    /// Raised with the average progress of all components, between 0 and 1.
    engine::Event<float> SceneCreateProgressEvent;
    /// Raised once, when every component has loaded or failed, with an error code and a message. The code is
    /// -1 if a component has failed, otherwise 0. The other components stay in the scene even after a
    /// failure. The component that finishes last gets its transform and its scripts only after this event.
    engine::Event<int32_t, const std::string&> SceneCreateCompleteEvent;

    void Create() override;
    void Destroy() override;

    SCSpace& Space() { return *space; }
    engine::SceneObject* GetComponentsRoot() const { return componentsRoot.Get(); }

    // --- Components

    void AddComponent(std::shared_ptr<SCGeneralComponentModel> componentModel, const SCTransform& transform,
                      const Protocol::OnComplete& onComplete);
    void DeleteComponent(const InstanceId& instanceID);
    std::shared_ptr<SCComponent> GetComponent(const InstanceId& instanceID) const;
    InstanceId GetComponentInstanceID(const std::string& objectID) const;
    std::vector<InstanceId> GetComponentInstanceIDS() const;
    /// Copies the current parameter values of all components' scripts into the description, so that they are
    /// saved.
    void UpdateAllComponentScriptValue() const;

private:
    void CreateComponents();
    void CreateComponent(const std::shared_ptr<SCGeneralComponentModel>& model);
    void UpdateLoadStatus();
    void AddLoaded(const std::shared_ptr<SCComponent>& component);

    std::shared_ptr<SCSpace> space;
    /// The loaded components. Those that are still loading are in the next two lists.
    std::vector<std::shared_ptr<SCComponent>> components;
    /// `loadingComponents`: all components from Create(), until the last of them has loaded or failed.
    /// `m_beingAdded`: components from AddComponent() that are still loading.
    std::vector<std::shared_ptr<SCComponent>> loadingComponents, m_beingAdded;
    engine::Ref<engine::SceneObject> componentsRoot;
    /// Whether Create() is still adding components, so that loading can't be complete yet.
    bool m_creating = false;
    bool m_destroyed = false;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
