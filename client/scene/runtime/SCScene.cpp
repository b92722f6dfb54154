#include "client/scene/runtime/SCScene.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using APPFramework::Utility::LoggerUtils;
using engine::SceneObject;

// ---- The space

SceneObject& SCSpace::Root() {
    if (!spaceScriptRoot) spaceScriptRoot = SceneObject::Create("SCSpaceScriptRoot");
    return *spaceScriptRoot;
}

void SCSpace::Create() {
    // Loop over a copy of the list, since a script may add or remove other scripts.
    for (const auto& property : std::vector(model->Properties)) {
        if (property->Type != SCPropertyModel::PropertyType::Script) continue;
        const bool wasRemoved = std::ranges::count(model->Properties, property) == 0;
        if (wasRemoved) continue;

        const auto script = std::make_shared<SCScriptProperty>(property);
        properties.push_back(script);
        script->HostGo = &Root();
        script->Create();
    }
}

void SCSpace::Destroy() {
    if (spaceScriptRoot) spaceScriptRoot->Destroy();
    properties.clear();
}

void SCSpace::AddScript(const std::string& className, const std::string& library,
                        SCScriptPropertyModel::ParamList paramList, const Protocol::OnComplete& onComplete) {
    SCScripts::Add(properties, model->Properties, Root(),
                   std::make_shared<SCScriptPropertyModel>(className, library, std::move(paramList)));
    if (onComplete) onComplete(0, nullptr);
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

void SCScene::Create() {
    SceneCreateStartEvent.Raise();
    space = std::make_shared<SCSpace>(Model->SpaceModel);
    space->Create();
    componentsRoot = SceneObject::Create("SCComponentsRoot");
    CreateComponents();
}

void SCScene::CreateComponents() {
    // Keep the scene alive, since a listener of an event below may destroy it.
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
        UpdateLoadStatus();
    } else {
        SceneCreateProgressEvent.Raise(1);
        SceneCreateCompleteEvent.Raise(0, "Success");
    }
}

void SCScene::CreateComponent(const std::shared_ptr<SCGeneralComponentModel>& model) {
    const auto component = std::make_shared<SCGeneralComponent>(model, *componentsRoot);
    loadingComponents.push_back(component);

    // Capture a plain pointer: with a shared_ptr, the component's own event would keep it alive.
    const auto onComplete = [this, raw = component.get()](int32_t errorCode, const std::string&) {
        // Keep the scene and the component alive: a listener of SceneCreateCompleteEvent may destroy them.
        const auto scene = shared_from_this();
        const auto created = raw->shared_from_this();
        UpdateLoadStatus();
        if (errorCode == 0) AddLoaded(created);
    };
    const auto self = shared_from_this();
    component->ComponentCreateStartEvent += {self, [this] { UpdateLoadStatus(); }};
    component->ComponentCreateProgressEvent += {self, [this](float) { UpdateLoadStatus(); }};
    component->ComponentCreateCompleteEvent += {self, onComplete};
    component->Create();
}

void SCScene::AddLoaded(const std::shared_ptr<SCComponent>& component) {
    if (m_destroyed) {
        component->Destroy();
        return;
    }
    components.push_back(component);
    component->LoadProperties();
}

void SCScene::UpdateLoadStatus() {
    size_t failed = 0, succeeded = 0;
    float progress = 0;
    for (const auto& component : loadingComponents) {
        const SCLoadTask& task = component->LoadTask();
        if (task.Status == SCLoadTask::LoadStatus::Failed) ++failed;
        if (task.Status == SCLoadTask::LoadStatus::Success) ++succeeded;
        progress += task.IsOver() ? 1 : task.Progress;
    }
    const size_t total = loadingComponents.size();
    if (total == 0) return;

    const bool isLoading = m_creating || failed + succeeded < total;
    if (isLoading) {
        SceneCreateProgressEvent.Raise(progress / static_cast<float>(total));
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
    for (const auto& component : std::vector(m_added))
        component->ComponentCreateCompleteEvent.Raise(-1, "The scene was destroyed");
    if (space) space->Destroy();
    SceneCreateStartEvent.Clear();
    SceneCreateProgressEvent.Clear();
    SceneCreateCompleteEvent.Clear();
    for (auto* list : {&components, &loadingComponents, &m_added}) {
        for (const auto& component : std::exchange(*list, {})) component->Destroy();
    }
    if (componentsRoot) componentsRoot->Destroy();
}

// ---- Changes while the scene runs

void SCScene::AddComponent(std::shared_ptr<SCGeneralComponentModel> componentModel,
                           const SCTransform& transform, const Protocol::OnComplete& onComplete) {
    if (!componentsRoot) {
        if (onComplete) onComplete(-1, nullptr);
        return;
    }
    componentModel->Properties.push_back(std::make_shared<SCTransformPropertyModel>(transform));
    const auto component = std::make_shared<SCGeneralComponent>(componentModel, *componentsRoot);
    m_added.push_back(component);

    // Capture a plain pointer: with a shared_ptr, the component's own event would keep it alive.
    const auto onCreated = [this, raw = component.get(), onComplete](int32_t errorCode, const std::string&) {
        // Keep the scene and the component alive, since the component's scripts may destroy them.
        const auto scene = shared_from_this();
        const auto created = raw->shared_from_this();
        std::erase(m_added, created);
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
