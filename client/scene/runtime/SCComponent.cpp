#include "client/scene/runtime/SCComponent.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"
#include "client/scene/registry/SCComponentLocalStorage.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/JsonMapping.h"
#include "engine/render/Camera.h"
#include "engine/script/ScriptModule.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using APPFramework::Utility::LoggerUtils;
using engine::SceneObject;

namespace {

/// Disables the cameras and listeners of a component's object, since the user sees and hears through the
/// player's own. Cameras that draw into a texture stay enabled.
void DisableCamerasAndListeners(SceneObject& object) {
    constexpr bool IncludeInactive = true;
    for (engine::Camera* camera : object.GetComponentsBelow<engine::Camera>(IncludeInactive)) {
        if (!camera->target) camera->SetEnabled(false);
    }
    for (engine::AudioListener* listener : object.GetComponentsBelow<engine::AudioListener>(IncludeInactive))
        listener->SetEnabled(false);
}

}  // namespace

const std::string& SCComponentObject::InstanceID() const {
    if (instanceID.empty()) instanceID = engine::ToText(Owner().InstanceId());
    return instanceID;
}

// ---- Creating and destroying

/// Prepares the component's transform and scripts. The component's object doesn't exist yet: when it does,
/// LoadProperties() applies them.
void SCComponent::Create() {
    ComponentCreateStartEvent.Raise();
    for (const auto& model : Model->Properties) {
        if (const auto property = SCProperty::Make(model)) properties.push_back(property);
    }
}

void SCComponent::Destroy() {
    ComponentCreateStartEvent.Clear();
    ComponentCreateProgressEvent.Clear();
    ComponentCreateCompleteEvent.Clear();
    // Empty the list before the loop, since a script that is destroyed may remove other scripts.
    for (const auto& property : std::exchange(properties, {})) property->Destroy();
    if (hostGo) hostGo->Destroy();
}

void SCComponent::OnComponentCreateProgress(float progress) {
    m_task.Progress = progress;
    ComponentCreateProgressEvent.Raise(progress);
}

void SCComponent::OnComponentCreateFailed() {
    m_task.Status = SCLoadTask::LoadStatus::Failed;
    ComponentCreateCompleteEvent.Raise(-1, "Assets Load Failed");
}

void SCComponent::OnComponentLoadAssetsComplete(SceneObject& object) {
    hostGo = &object;
    // Other code recognises the component's object by its SCComponentObject.
    const auto componentObject = object.AddComponent<SCComponentObject>();
    componentObject->ItemType = Model->ExtraInfo->ItemType;
    componentObject->SubType = Model->ExtraInfo->SubType;
    m_instanceID = componentObject->InstanceID();

    m_task = {.Status = SCLoadTask::LoadStatus::Success, .Progress = 1};
    ComponentCreateCompleteEvent.Raise(0, "Assets Load Success");
}

void SCComponent::LoadProperties() {
    // Loop over a copy of the list, since a script may add or remove other scripts.
    for (const auto& property : std::vector(properties)) {
        const bool wasRemoved = std::ranges::count(properties, property) == 0;
        if (wasRemoved) continue;
        property->HostGo = hostGo;
        property->Create();
    }
}

// ---- Transform

std::shared_ptr<SCTransformProperty> SCComponent::TransformProperty() const {
    for (const auto& property : properties) {
        auto transformProperty = std::dynamic_pointer_cast<SCTransformProperty>(property);
        if (transformProperty) return transformProperty;
    }
    return nullptr;
}

void SCComponent::UpdateTransform(std::shared_ptr<SCTransform> transform) {
    const auto property = TransformProperty();
    if (property) property->UpdateTransform(std::move(transform));
}

std::shared_ptr<SCTransform> SCComponent::GetTransform() const {
    const auto property = TransformProperty();
    return property ? property->GetTransform() : nullptr;
}

// ---- Scripts

void SCComponent::AddScript(const std::string& className, const std::string& library,
                            SCScriptPropertyModel::ParamList paramList,
                            const Protocol::OnComplete& onComplete) {
    // The object may have been destroyed by other code.
    if (!hostGo) {
        if (onComplete) onComplete(-1, /*object=*/nullptr);
        return;
    }
    SCScripts::Add(properties, Model->Properties, *hostGo,
                   std::make_shared<SCScriptPropertyModel>(className, library, std::move(paramList)));
    if (onComplete) onComplete(0, /*object=*/nullptr);
}

void SCComponent::DeleteScript(const std::string& className) {
    SCScripts::Delete(properties, Model->Properties, className);
}

bool SCComponent::IsScriptExist(const std::string& className) const {
    return SCScripts::Find(properties, className) != nullptr;
}

void SCComponent::UpdateScriptValue(const std::string& className, const std::string& varName,
                                    const SCValue& varValue, const Protocol::OnComplete& onComplete) {
    SCScripts::UpdateValue(properties, className, varName, varValue, onComplete);
}

SCValue SCComponent::GetScriptValue(const std::string& className, const std::string& varName) const {
    return SCScripts::GetValue(properties, className, varName);
}

void SCComponent::CaptureScriptValues() {
    if (!hostGo) return;
    for (engine::Component* component : hostGo->Components()) {
        const engine::ScriptType* type = engine::ScriptModule::TypeOf(*component);
        const bool isSceneScript = type && dynamic_cast<ISCScriptInterface*>(component);
        if (!isSceneScript) continue;

        for (const auto& member : type->Members()) {
            const bool isParameter = member.annotations.Find<SCComponentParamAttribute>() != nullptr;
            const bool isReadable = member.read != nullptr;
            if (isParameter && isReadable)
                UpdateModelValue(type->Name(), member.name, type->Get(*component, member.name).ToString());
        }
    }
}

/// Changes a parameter's value in the component's description, but not in the running script.
void SCComponent::UpdateModelValue(const std::string& className, const std::string& varName,
                                   const SCValue& varValue) {
    for (const auto& model : Model->Properties) {
        const auto script = std::dynamic_pointer_cast<SCScriptPropertyModel>(model);
        if (!script || script->ClassName != className) continue;
        for (const auto& param : script->Params) {
            if (param->VarName == varName) param->VarValue = varValue;
        }
    }
}

// ---- Components from a catalog

/// Waits until the component's description is up to date, and then calls Create() again.
engine::Task<> SCGeneralComponent::CreateWhenUpdated(std::shared_ptr<SCGeneralComponent> self) {
    const auto hasWaitEnded = [&self] { return !self->Model->IsUpdating || self->m_destroyed; };
    co_await engine::Until(hasWaitEnded);
    if (!self->m_destroyed) self->Create();
}

void SCGeneralComponent::Create() {
    if (Model->IsUpdating) {
        // CreateWhenUpdated() calls this function again when the update has ended.
        APPFramework::Utility::App::Instance()->StartTask(CreateWhenUpdated(shared_from_this()));
        return;
    }
    SCComponent::Create();

    const auto& asset = static_cast<const SCGeneralComponentModel&>(*Model).AssetModel;
    if (!asset) {
        HandleAssetsLoadEvent({LoadStatus::FAIL, 0});
        return;
    }

    const auto onAssetLoaded = [weak = weak_from_this()](const Result& result) {
        const auto self = weak.lock();
        if (self) self->HandleAssetsLoadEvent(result);
    };
    const bool isAddressable = asset->Type == SCAssetModel::AssetType::Addressable;
    const SCAssetsType type = isAddressable ? SCAssetsType::Addressable : SCAssetsType::AssetsBundle;
    SCAssetsLoader::Instance().LoadAsset<engine::Template>(type, asset->RealPath, asset->Key, onAssetLoaded);
}

void SCGeneralComponent::Destroy() {
    m_destroyed = true;
    SCComponent::Destroy();
}

void SCGeneralComponent::HandleAssetsLoadEvent(const Result& result) {
    // Ignore reports after Destroy(), which doesn't stop the download, and reports after the outcome.
    if (m_destroyed || LoadTask().IsOver()) return;
    if (result.Status == LoadStatus::DOWNLOAD) {
        OnComponentCreateProgress(result.Progress);
    } else if (result.Status == LoadStatus::FAIL) {
        LoggerUtils::LogError("[SC][SCGeneralComponent][HandleAssetsLoadEvent]Download failed");
        OnComponentCreateFailed();
    } else {
        SCComponentLocalStorage::Instance().MarkDownloaded(Model->ID);
        CreateObject(result.ResultObj);
    }
}

/// Creates the component's object from its loaded asset.
void SCGeneralComponent::CreateObject(const engine::Asset<engine::Template>& asset) {
    SceneObject* object = nullptr;
    // Other code may have destroyed `parent` while the asset was loading.
    if (parent) engine::CatchAndLog("Component", [&] { object = engine::Instantiate(asset->Root()); });
    if (!object) {
        LoggerUtils::LogError("[SC][SCGeneralComponent][HandleAssetsLoadEvent]Instantiate failed");
        OnComponentCreateFailed();
        return;
    }
    object->SetParent(parent.Get());
    DisableCamerasAndListeners(*object);
    OnComponentLoadAssetsComplete(*object);
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
