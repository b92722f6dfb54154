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

const std::string& SCComponentObject::InstanceID() const {
    if (instanceID.empty()) instanceID = engine::ToText(Owner().InstanceId());
    return instanceID;
}

// ---- Creating and destroying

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
    const auto facts = object.AddComponent<SCComponentObject>();
    facts->ItemType = Model->ExtraInfo->ItemType;
    facts->SubType = Model->ExtraInfo->SubType;
    m_instanceID = facts->InstanceID();
    m_task = {SCLoadTask::LoadStatus::Success, 1};
    ComponentCreateCompleteEvent.Raise(0, "Assets Load Success");
}

void SCComponent::LoadProperties() {
    // Loop over a copy of the list, since a script may add or remove other scripts.
    for (const auto& property : std::vector(properties)) {
        if (std::ranges::count(properties, property) == 0) continue;
        property->HostGo = hostGo;
        property->Create();
    }
}

// ---- Place

std::shared_ptr<SCTransformProperty> SCComponent::TransformProperty() const {
    for (const auto& property : properties) {
        if (auto place = std::dynamic_pointer_cast<SCTransformProperty>(property)) return place;
    }
    return nullptr;
}

void SCComponent::UpdateTransform(std::shared_ptr<SCTransform> transform) {
    if (const auto place = TransformProperty()) place->UpdateTransform(std::move(transform));
}

std::shared_ptr<SCTransform> SCComponent::GetTransform() const {
    const auto place = TransformProperty();
    return place ? place->GetTransform() : nullptr;
}

// ---- Scripts

void SCComponent::AddScript(const std::string& className, const std::string& library,
                            SCScriptPropertyModel::ParamList paramList,
                            const Protocol::OnComplete& onComplete) {
    // The object may have been destroyed by other code.
    if (!hostGo) {
        if (onComplete) onComplete(-1, nullptr);
        return;
    }
    SCScripts::Add(properties, Model->Properties, *hostGo,
                   std::make_shared<SCScriptPropertyModel>(className, library, std::move(paramList)));
    if (onComplete) onComplete(0, nullptr);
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
        if (!type || !dynamic_cast<ISCScriptInterface*>(component)) continue;
        for (const auto& member : type->Members()) {
            if (member.read && member.annotations.Find<SCComponentParamAttribute>())
                UpdateModelValue(type->Name(), member.name, type->Get(*component, member.name).ToString());
        }
    }
}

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

engine::Task<> SCGeneralComponent::CreateWhenUpdated(std::shared_ptr<SCGeneralComponent> self) {
    const auto ready = [&self] { return !self->Model->IsUpdating || self->m_destroyed; };
    co_await engine::Until(ready);
    if (!self->m_destroyed) self->Create();
}

void SCGeneralComponent::Create() {
    if (Model->IsUpdating)
        return void(APPFramework::Utility::App::Instance()->StartTask(CreateWhenUpdated(shared_from_this())));
    SCComponent::Create();
    const auto& asset = static_cast<const SCGeneralComponentModel&>(*Model).AssetModel;
    const auto answered = [weak = weak_from_this()](const Result& result) {
        if (const auto self = weak.lock()) self->HandleAssetsLoadEvent(result);
    };
    if (!asset) return answered({LoadStatus::FAIL, 0});
    const bool isAddressable = asset->Type == SCAssetModel::AssetType::Addressable;
    SCAssetsLoader::Instance().LoadAsset<engine::Template>(
        isAddressable ? SCAssetsType::Addressable : SCAssetsType::AssetsBundle, asset->RealPath, asset->Key,
        answered);
}

void SCGeneralComponent::Destroy() {
    m_destroyed = true;
    SCComponent::Destroy();
}

void SCGeneralComponent::HandleAssetsLoadEvent(const Result& result) {
    if (m_destroyed || LoadTask().IsOver()) return;
    if (result.Status == LoadStatus::DOWNLOAD) return OnComponentCreateProgress(result.Progress);
    if (result.Status == LoadStatus::FAIL) {
        LoggerUtils::LogError("[SC][SCGeneralComponent][HandleAssetsLoadEvent]Download failed");
        return OnComponentCreateFailed();
    }
    SCComponentLocalStorage::Instance().MarkDownloaded(Model->ID);
    SceneObject* object = nullptr;
    if (parent)
        engine::CatchAndLog("Component", [&] { object = engine::Instantiate(result.ResultObj->Root()); });
    if (!object) {
        LoggerUtils::LogError("[SC][SCGeneralComponent][HandleAssetsLoadEvent]Instantiate failed");
        return OnComponentCreateFailed();
    }
    object->SetParent(parent.Get());
    // The user sees and hears through the player's own camera and listener, so disable those of the
    // component. Cameras that draw into a texture stay enabled.
    for (engine::Camera* camera : object->GetComponentsBelow<engine::Camera>(true)) {
        if (!camera->target) camera->SetEnabled(false);
    }
    for (engine::AudioListener* ears : object->GetComponentsBelow<engine::AudioListener>(true))
        ears->SetEnabled(false);
    OnComponentLoadAssetsComplete(*object);
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
