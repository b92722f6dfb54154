#pragma once

#include "client/scene/runtime/SCComponent.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// The space's own scripts, on an object of their own.
class SCSpace final : public SCBase {
public:
    explicit SCSpace(std::shared_ptr<SCSpaceModel> model) : model(std::move(model)) {}

    void Create() override;
    void Destroy() override;

    void AddScript(const std::string& className, const std::string& library,
                   SCScriptPropertyModel::ParamList paramList, const Protocol::OnComplete& onComplete);
    /// All of that class.
    void DeleteScript(const std::string& className);
    void UpdateScriptValue(const std::string& className, const std::string& varName, const SCValue& varValue,
                           const Protocol::OnComplete& onComplete) const;
    SCValue GetSpaceScriptValue(const std::string& className, const std::string& varName) const;

private:
    engine::SceneObject& Root();

    const std::shared_ptr<SCSpaceModel> model;
    std::vector<std::shared_ptr<SCProperty>> properties;
    engine::Ref<engine::SceneObject> spaceScriptRoot;
};

/// A description as it stands in the world. Keep it in a std::shared_ptr.
///
/// Components are found by the instance ids of their objects, once those are there; a look-up that finds none
/// answers an empty result.
class SCScene final : public SCBase, public std::enable_shared_from_this<SCScene> {
public:
    using InstanceId = std::string;

    explicit SCScene(std::shared_ptr<SCSceneModel> model) : Model(std::move(model)) {}

    const std::shared_ptr<SCSceneModel> Model;

    engine::Event<> SceneCreateStartEvent;
    /// The mean of all components, 0 to 1.
    engine::Event<float> SceneCreateProgressEvent;
    /// Once, when every component has ended: 0, or -1 when one of them failed. The others stand all the same.
    /// The last one gets its place and its scripts after this.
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
    /// Takes over what the running scripts hold, so that it's saved.
    void UpdateAllComponentScriptValue() const;

private:
    void CreateComponents();
    void UpdateLoadStatus();
    void Keep(const std::shared_ptr<SCComponent>& component);

    std::shared_ptr<SCSpace> space;
    /// Those whose objects are there.
    std::vector<std::shared_ptr<SCComponent>> components;
    /// Those that the present pass waits for, and those that were added by hand.
    std::vector<std::shared_ptr<SCComponent>> loadingComponents, m_added;
    engine::Ref<engine::SceneObject> componentsRoot;
    /// More components are still to come, so the pass can't be over.
    bool m_beginning = false;
    bool m_destroyed = false;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
