#pragma once

#include "client/scene/assets/SCAssetsLoader.h"
#include "client/scene/description/SCSceneModel.h"
#include "client/scene/runtime/SCProperty.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Stands on each component's object.
class SCComponentObject : public engine::Component {
public:
    /// What kind of item it is; -1 for none.
    int32_t ItemType = -1, SubType = -1;

    /// By which one finds the component in its scene.
    const std::string& InstanceID() const;

    BOOST_DESCRIBE_CLASS(SCComponentObject, (engine::Component), (ItemType, SubType), (), ())

private:
    mutable std::string instanceID;
};

struct SCLoadTask {
    enum class LoadStatus { Loading = 0, Failed = 1, Success = 2 };

    LoadStatus Status = LoadStatus::Loading;
    /// 0 to 1.
    float Progress = 0;

    bool Over() const { return Status != LoadStatus::Loading; }
};

/// A component on its way into the world, and in it.
class SCComponent : public SCBase {
public:
    explicit SCComponent(std::shared_ptr<SCComponentModel> model) : Model(std::move(model)) {}

    const std::shared_ptr<SCComponentModel> Model;

    engine::Event<> ComponentCreateStartEvent;
    engine::Event<float> ComponentCreateProgressEvent;
    /// 0 once its object is there, -1 when it can't be made.
    engine::Event<int32_t, const std::string&> ComponentCreateCompleteEvent;

    const SCLoadTask& LoadTask() const { return m_task; }
    /// Empty until the object is there.
    const std::string& InstanceID() const { return m_instanceID; }
    engine::SceneObject* HostGo() const { return hostGo.Get(); }

    void Create() override;
    void Destroy() override;
    /// Places the object and begins its scripts.
    void LoadProperties();

    /// Does nothing for one that the description places nowhere.
    void UpdateTransform(std::shared_ptr<SCTransform> transform);
    std::shared_ptr<SCTransform> GetTransform() const;

    // --- Scripts, by their class without regard to case

    void AddScript(const std::string& className, const std::string& library,
                   SCScriptPropertyModel::ParamList paramList, const Protocol::OnComplete& onComplete);
    /// The first one.
    void DeleteScript(const std::string& className);
    bool IsScriptExist(const std::string& className) const;
    void UpdateScriptValue(const std::string& className, const std::string& varName, const SCValue& varValue,
                           const Protocol::OnComplete& onComplete);
    SCValue GetScriptValue(const std::string& className, const std::string& varName) const;
    /// Takes over what the running scripts hold in members that are saved.
    void CaptureScriptValues();

protected:
    void OnComponentCreateProgress(float progress);
    void OnComponentCreateFailed();
    void OnComponentLoadAssetsComplete(engine::SceneObject& object);

private:
    std::shared_ptr<SCTransformProperty> Place() const;
    void UpdateModelValue(const std::string& className, const std::string& varName, const SCValue& varValue);

    SCLoadTask m_task;
    std::string m_instanceID;
    std::vector<std::shared_ptr<SCProperty>> properties;
    engine::Ref<engine::SceneObject> hostGo;
};

/// One whose object comes from a catalog. What comes after its Destroy() places nothing.
class SCGeneralComponent final : public SCComponent, public std::enable_shared_from_this<SCGeneralComponent> {
public:
    /// `parent` is what its object hangs in.
    SCGeneralComponent(std::shared_ptr<SCGeneralComponentModel> model, engine::SceneObject& parent)
        : SCComponent(std::move(model)), parent(&parent) {}

    void Create() override;
    void Destroy() override;

private:
    using Result = SCLoaderResult<engine::Template>;

    static engine::Task<> CreateWhenUpdated(std::shared_ptr<SCGeneralComponent> self);
    void HandleAssetsLoadEvent(const Result& result);

    engine::Ref<engine::SceneObject> parent;
    bool m_destroyed = false;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
