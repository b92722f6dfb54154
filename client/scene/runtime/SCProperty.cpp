#include "client/scene/runtime/SCProperty.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"
#include "engine/script/ScriptModule.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using APPFramework::Utility::LoggerUtils;
using engine::EqualsIgnoringCase;
using PropertyType = SCPropertyModel::PropertyType;

std::shared_ptr<SCProperty> SCProperty::Make(const std::shared_ptr<SCPropertyModel>& model) {
    if (model->Type == PropertyType::Transform) return std::make_shared<SCTransformProperty>(model);
    if (model->Type == PropertyType::Script) return std::make_shared<SCScriptProperty>(model);
    return nullptr;
}

void SCTransformProperty::Create() {
    if (!HostGo) return;
    // Position and rotation are relative to the world, but the scale is relative to the parent.
    const SCTransform& transform = *TransformModel().Transform;
    HostGo->Transform().SetPosition(transform.Position);
    HostGo->Transform().SetEuler(transform.Rotation);
    HostGo->Transform().SetLocalScale(transform.Scale);
}

void SCTransformProperty::UpdateTransform(std::shared_ptr<SCTransform> transform) {
    if (!transform) return;
    TransformModel().Transform = std::move(transform);
    // Apply the new transform to the object.
    Create();
}

// ---- Scripts

const engine::ScriptType* SCScriptProperty::FindClass(const std::string& name) {
    constexpr const char* Module = "Telvo.Zuzi.QEL.SCScripts";
    const auto& modules = engine::ScriptModule::LoadedModules();
    const auto module = std::ranges::find_if(
        modules, [](const auto& loaded) { return EqualsIgnoringCase(loaded->Name(), Module); });
    if (module == modules.end()) {
        LoggerUtils::LogError("[SC][SCScriptProperty][BindScript]assembly == null");
        return nullptr;
    }
    const engine::ScriptType* type = (*module)->FindType(name);
    const bool isComponentClass = type && type->AsComponentType();
    if (!isComponentClass) {
        LoggerUtils::LogError("[SC][SCScriptProperty][BindScript]type == null");
        return nullptr;
    }
    return type;
}

void SCScriptProperty::Create() {
    if (!HostGo) return;
    const engine::ScriptType* type = FindClass(ClassName());
    if (!type) return;

    // The object may already have a script of this class, from its asset or from another property. Use that
    // one (the last if there are several), otherwise add a script.
    const engine::ComponentType* componentType = type->AsComponentType();
    for (engine::Component* component : HostGo->Components()) {
        if (&component->Type() == componentType) ueComponent = component;
    }
    if (!ueComponent) ueComponent = HostGo->AddComponent(*componentType).Get();

    for (const auto& param : Script().Params) PassToScript(*param);
}

void SCScriptProperty::Destroy() {
    if (ueComponent) ueComponent->Remove();
    SCProperty::Destroy();
}

std::shared_ptr<SCScriptParamModel> SCScriptProperty::Find(const std::string& varName) const {
    const auto& params = Script().Params;
    const auto found = std::ranges::find_if(
        params, [&](const auto& param) { return EqualsIgnoringCase(param->VarName, varName); });
    return found == params.end() ? nullptr : *found;
}

/// Gives the script the value of `param`. Does nothing if the script has no such parameter.
void SCScriptProperty::PassToScript(const SCScriptParamModel& param) const {
    // The script's class wasn't found, or other code has removed the script.
    if (!ueComponent) {
        LoggerUtils::LogError("[SC][SCScriptProperty][SetUEComponentValue]ueComponent == null");
        return;
    }
    auto* script = dynamic_cast<ISCScriptInterface*>(ueComponent.Get());
    const engine::ScriptType* type = engine::ScriptModule::TypeOf(*ueComponent);
    if (!script || !type) return;
    const bool hasParam = type->FindMember(param.VarName) != nullptr;
    if (!hasParam) return;

    try {
        script->UpdateScriptValue(param.VarName, param.VarValue, /*onComplete=*/nullptr);
    } catch (const std::exception& error) {
        LoggerUtils::LogError("[SC][SetUEComponentValue] UpdateScriptValue Exception:" +
                              std::string(error.what()));
    }
}

void SCScriptProperty::UpdateValue(const std::string& varName, const SCValue& varValue,
                                   const Protocol::OnComplete& onComplete) {
    const auto param = Find(varName);
    if (param) {
        param->VarValue = varValue;
        PassToScript(*param);
    }
    if (onComplete) onComplete(param ? 0 : -1, nullptr);
}

SCValue SCScriptProperty::GetValue(const std::string& varName) const {
    const auto param = Find(varName);
    return param ? param->VarValue : SCValue();
}

// ---- The scripts of one component or space

std::shared_ptr<SCScriptProperty> SCScripts::Find(const Properties& properties,
                                                  const std::string& className) {
    for (const auto& property : properties) {
        const auto script = std::dynamic_pointer_cast<SCScriptProperty>(property);
        if (script && EqualsIgnoringCase(script->ClassName(), className)) return script;
    }
    return nullptr;
}

void SCScripts::UpdateValue(const Properties& properties, const std::string& className,
                            const std::string& varName, const SCValue& varValue,
                            const Protocol::OnComplete& onComplete) {
    if (const auto script = Find(properties, className))
        script->UpdateValue(varName, varValue, onComplete);
    else if (onComplete)
        onComplete(-1, nullptr);
}

SCValue SCScripts::GetValue(const Properties& properties, const std::string& className,
                            const std::string& varName) {
    const auto script = Find(properties, className);
    return script ? script->GetValue(varName) : SCValue();
}

void SCScripts::Add(Properties& properties, SCProperties& models, engine::SceneObject& host,
                    std::shared_ptr<SCScriptPropertyModel> model) {
    models.push_back(model);  // so that the script is saved
    const auto script = std::make_shared<SCScriptProperty>(std::move(model));
    properties.push_back(script);
    script->HostGo = &host;
    script->Create();
}

bool SCScripts::Delete(Properties& properties, SCProperties& models, const std::string& className) {
    const auto script = Find(properties, className);
    if (!script) return false;
    script->Destroy();
    std::erase(models, script->Model);
    std::erase(properties, script);
    return true;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
