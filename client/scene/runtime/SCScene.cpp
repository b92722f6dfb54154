#include "client/scene/runtime/SCScene.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using APPFramework::Utility::LoggerUtils;
using engine::SceneObject;

// ---- The space

/// Returns the object on which the space's scripts run.
SceneObject& SCSpace::ScriptRoot() {
    if (!spaceScriptRoot) spaceScriptRoot = SceneObject::Create("SCSpaceScriptRoot");
    return *spaceScriptRoot;
}

/// Starts the space's own scripts.
void SCSpace::Create() {
    // Loop over a copy of the list, since a script may add or remove other scripts.
    for (const auto& property : std::vector(model->Properties)) {
        if (property->Type != SCPropertyModel::PropertyType::Script) continue;
        const bool wasRemoved = std::ranges::count(model->Properties, property) == 0;
        if (wasRemoved) continue;

        const auto script = std::make_shared<SCScriptProperty>(property);
        properties.push_back(script);
        script->HostGo = &ScriptRoot();
        script->Create();
    }
}

void SCSpace::Destroy() {
    // This also destroys the scripts, which are components of this object.
    if (spaceScriptRoot) spaceScriptRoot->Destroy();
    properties.clear();
}

void SCSpace::AddScript(const std::string& className, const std::string& library,
                        SCScriptPropertyModel::ParamList paramList, const Protocol::OnComplete& onComplete) {
    SCScripts::Add(properties, model->Properties, ScriptRoot(),
                   std::make_shared<SCScriptPropertyModel>(className, library, std::move(paramList)));
    if (onComplete) onComplete(0, /*object=*/nullptr);
}

void SCSpace::DeleteScript(const std::string& className) {
    // Each call deletes one script, until none is left.
    bool wasDeleted = true;
    while (wasDeleted) wasDeleted = SCScripts::Delete(properties, model->Properties, className);
}

void SCSpace::UpdateScriptValue(const std::string& className, const std::string& varName,
                                const SCValue& varValue, const Protocol::OnComplete& onComplete) const {
    SCScripts::UpdateValue(properties, className, varName, varValue, onComplete);
}

SCValue SCSpace::GetSpaceScriptValue(const std::string& className, const std::string& varName) const {
    return SCScripts::GetValue(properties, className, varName);
}

// ---- The scene

/// Starts the space's own scripts, and then creates the components.
void SCScene::Create() {
    SceneCreateStartEvent.Raise();
    space = std::make_shared<SCSpace>(Model->SpaceModel);
    space->Create();
    componentsRoot = SceneObject::Create("SCComponentsRoot");
    CreateComponents();
}

void SCScene::CreateComponents() {
    // Keep the scene alive and loop over a copy of the list, since listeners of the events below may destroy
    // the scene or remove components.
    const auto self = shared_from_this();
    m_creating = true;
    bool hasComponents = false;
    for (const auto& model : std::vector(Model->ComponentModels)) {
        const auto generalModel = std::dynamic_pointer_cast<SCGeneralComponentModel>(model);
        const bool isInUse = generalModel && !model->IsDisable && !model->IsOffline;
        if (!isInUse) continue;

        hasComponents = true;
        CreateComponent(generalModel);
        if (m_destroyed) return;
    }
    m_creating = false;

    if (hasComponents) {
        // All components may have ended already. If so, this reports the end of loading.
        UpdateLoadStatus();
    } else {
        SceneCreateProgressEvent.Raise(1);
        SceneCreateCompleteEvent.Raise(0, "Success");
    }
}

/// Creates a component of the scene's description, and starts to load its asset.
void SCScene::CreateComponent(const std::shared_ptr<SCGeneralComponentModel>& model) {
    const auto component = std::make_shared<SCGeneralComponent>(model, *componentsRoot);
    loadingComponents.push_back(component);

    // Capture a plain pointer: with a shared_ptr, the component's own event would keep it alive.
    const auto onComplete = [this, raw = component.get()](int32_t errorCode, const std::string&) {
        // Keep the scene and the component alive: a listener of SceneCreateCompleteEvent may destroy them.
        const auto scene = shared_from_this();
        const auto created = raw->shared_from_this();
        // Keep this order: UpdateLoadStatus() may raise SceneCreateCompleteEvent, which has to come before
        // the last component gets its transform and scripts.
        UpdateLoadStatus();
        if (errorCode == 0) AddLoaded(created);
    };
    const auto self = shared_from_this();
    component->ComponentCreateStartEvent += {self, [this] { UpdateLoadStatus(); }};
    component->ComponentCreateProgressEvent += {self, [this](float) { UpdateLoadStatus(); }};
    component->ComponentCreateCompleteEvent += {self, onComplete};
    component->Create();
}

/// Adds a component whose object has been created, and applies its transform and scripts.
void SCScene::AddLoaded(const std::shared_ptr<SCComponent>& component) {
    // A listener may have destroyed the scene when the component was created.
    if (m_destroyed) {
        component->Destroy();
        return;
    }
    components.push_back(component);
    component->LoadProperties();
}

/// Reports the progress of the components from Create(), or that all of them have loaded or failed.
void SCScene::UpdateLoadStatus() {
    size_t failed = 0, succeeded = 0;
    float progressSum = 0;
    for (const auto& component : loadingComponents) {
        const SCLoadTask& task = component->LoadTask();
        if (task.Status == SCLoadTask::LoadStatus::Failed) ++failed;
        if (task.Status == SCLoadTask::LoadStatus::Success) ++succeeded;
        progressSum += task.IsOver() ? 1 : task.Progress;
    }
    const size_t total = loadingComponents.size();
    if (total == 0) return;

    // While `m_creating` is true, further components will follow.
    const bool isLoading = m_creating || failed + succeeded < total;
    if (isLoading) {
        SceneCreateProgressEvent.Raise(progressSum / static_cast<float>(total));
        return;
    }

    loadingComponents.clear();
    if (failed == 0) {
        SceneCreateProgressEvent.Raise(1);
        SceneCreateCompleteEvent.Raise(0, "Success");
        return;
    }
    LoggerUtils::LogError(engine::Format("[SC][SCScene][UpdateLoadStatus]Total:{0}, Failed:{1}, Success:{2}",
                                         total, failed, succeeded));
    SceneCreateCompleteEvent.Raise(-1, "scene create failed");
}

void SCScene::Destroy() {
    m_destroyed = true;
    // Report failure to callers of AddComponent() whose components are still loading. Loop over a copy of the
    // list, since each report removes its component from the list.
    for (const auto& component : std::vector(m_beingAdded))
        component->ComponentCreateCompleteEvent.Raise(-1, "The scene was destroyed");
    if (space) space->Destroy();
    SceneCreateStartEvent.Clear();
    SceneCreateProgressEvent.Clear();
    SceneCreateCompleteEvent.Clear();
    for (auto* list : {&components, &loadingComponents, &m_beingAdded}) {
        for (const auto& component : std::exchange(*list, {})) component->Destroy();
    }
    if (componentsRoot) componentsRoot->Destroy();
}

// ---- Changes while the scene runs

void SCScene::AddComponent(std::shared_ptr<SCGeneralComponentModel> componentModel,
                           const SCTransform& transform, const Protocol::OnComplete& onComplete) {
    // This is null before Create(), and after the root object has been destroyed.
    if (!componentsRoot) {
        if (onComplete) onComplete(-1, nullptr);
        return;
    }
    componentModel->Properties.push_back(std::make_shared<SCTransformPropertyModel>(transform));
    const auto component = std::make_shared<SCGeneralComponent>(componentModel, *componentsRoot);
    m_beingAdded.push_back(component);

    // Capture a plain pointer: with a shared_ptr, the component's own event would keep it alive.
    const auto onCreated = [this, raw = component.get(), onComplete](int32_t errorCode, const std::string&) {
        // Keep the scene and the component alive, since the component's scripts may destroy them.
        const auto scene = shared_from_this();
        const auto created = raw->shared_from_this();
        std::erase(m_beingAdded, created);
        const bool hasSucceeded = errorCode == 0;
        if (hasSucceeded) {
            Model->ComponentModels.push_back(created->Model);
            AddLoaded(created);
        }
        if (onComplete) onComplete(hasSucceeded ? 0 : -1, created->HostGo());
    };
    component->ComponentCreateCompleteEvent += {shared_from_this(), onCreated};
    component->Create();
}

void SCScene::DeleteComponent(const InstanceId& instanceID) {
    const auto component = GetComponent(instanceID);
    if (!component) return;
    component->Destroy();
    std::erase(Model->ComponentModels, component->Model);
    std::erase(components, component);
}

std::shared_ptr<SCComponent> SCScene::GetComponent(const InstanceId& instanceID) const {
    const auto found = std::ranges::find(components, instanceID, &SCComponent::InstanceID);
    return found == components.end() ? nullptr : *found;
}

SCScene::InstanceId SCScene::GetComponentInstanceID(const std::string& objectID) const {
    for (const auto& component : components) {
        if (component->Model->ObjectID == objectID) return component->InstanceID();
    }
    return "";
}

std::vector<SCScene::InstanceId> SCScene::GetComponentInstanceIDS() const {
    std::vector<InstanceId> ids;
    for (const auto& component : components) ids.push_back(component->InstanceID());
    return ids;
}

void SCScene::UpdateAllComponentScriptValue() const {
    for (const auto& component : components) component->CaptureScriptValues();
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
