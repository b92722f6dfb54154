#pragma once

#include "client/scene/assets/SCAssetsLoader.h"
#include "client/scene/description/SCSceneModel.h"
#include "client/scene/runtime/SCProperty.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Engine component on the scene object of every SCComponent. Lets other code recognise such an object and
/// read its instance id.
class SCComponentObject : public engine::Component {
public:
    /// Type and subtype of the item that the component represents. Both are -1 if it doesn't represent an
    /// item.
    int32_t ItemType = -1, SubType = -1;

    /// Returns the id by which the scene finds the component.
    const std::string& InstanceID() const;

    BOOST_DESCRIBE_CLASS(SCComponentObject, (engine::Component), (ItemType, SubType), (), ())

private:
    mutable std::string instanceID;
};

struct SCLoadTask {
    enum class LoadStatus { Loading = 0, Failed = 1, Success = 2 };

    LoadStatus Status = LoadStatus::Loading;
    /// Loading progress, from 0 to 1.
    float Progress = 0;

    bool IsOver() const { return Status != LoadStatus::Loading; }
};

/// A component of a running scene. Its object is created when the asset has been loaded.
class SCComponent : public SCBase {
public:
    explicit SCComponent(std::shared_ptr<SCComponentModel> model) : Model(std::move(model)) {}

    const std::shared_ptr<SCComponentModel> Model;

    engine::Event<> ComponentCreateStartEvent;
    engine::Event<float> ComponentCreateProgressEvent;
    /// Raised with 0 when the component's object exists, or with -1 if it can't be created.
    engine::Event<int32_t, const std::string&> ComponentCreateCompleteEvent;

    const SCLoadTask& LoadTask() const { return m_task; }
    /// Returns the instance id of the component's object; an empty text until the object exists.
    const std::string& InstanceID() const { return m_instanceID; }
    engine::SceneObject* HostGo() const { return hostGo.Get(); }

    void Create() override;
    void Destroy() override;
    /// Applies the component's transform to its object, and adds the scripts. The object must exist already.
    void LoadProperties();

    /// Changes the component's transform. Does nothing if the component's description contains no transform.
    void UpdateTransform(std::shared_ptr<SCTransform> transform);
    std::shared_ptr<SCTransform> GetTransform() const;

    // --- Scripts. Class names are compared without regard to case

    void AddScript(const std::string& className, const std::string& library,
                   SCScriptPropertyModel::ParamList paramList, const Protocol::OnComplete& onComplete);
    /// Deletes the first script of the class `className`.
    void DeleteScript(const std::string& className);
    bool IsScriptExist(const std::string& className) const;
    void UpdateScriptValue(const std::string& className, const std::string& varName, const SCValue& varValue,
                           const Protocol::OnComplete& onComplete);
    SCValue GetScriptValue(const std::string& className, const std::string& varName) const;
    /// Copies the current values of the scripts' parameters into the component's description, so that they
    /// are saved with it. Parameters are all members with an SCComponentParamAttribute.
    void CaptureScriptValues();

protected:
    void OnComponentCreateProgress(float progress);
    void OnComponentCreateFailed();
    /// Called when the component's `object` has been created.
    void OnComponentLoadAssetsComplete(engine::SceneObject& object);

private:
    std::shared_ptr<SCTransformProperty> TransformProperty() const;
    void UpdateModelValue(const std::string& className, const std::string& varName, const SCValue& varValue);

    SCLoadTask m_task;
    std::string m_instanceID;
    std::vector<std::shared_ptr<SCProperty>> properties;
    engine::Ref<engine::SceneObject> hostGo;
};

/// A component whose object is created from an asset in a catalog. If the asset arrives after Destroy(), no
/// object is created.
class SCGeneralComponent final : public SCComponent, public std::enable_shared_from_this<SCGeneralComponent> {
public:
    /// The component's object is created below `parent`.
    SCGeneralComponent(std::shared_ptr<SCGeneralComponentModel> model, engine::SceneObject& parent)
        : SCComponent(std::move(model)), parent(&parent) {}

    void Create() override;
    void Destroy() override;

private:
    using Result = SCLoaderResult<engine::Template>;

    static engine::Task<> CreateWhenUpdated(std::shared_ptr<SCGeneralComponent> self);
    void HandleAssetsLoadEvent(const Result& result);
    void CreateObject(const engine::Asset<engine::Template>& asset);

    engine::Ref<engine::SceneObject> parent;
    bool m_destroyed = false;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
