#include "client/framework/modules/XRBehaviour.h"

#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"

namespace Telvo::APPFramework {

using Internal::InternalXRBehaviour;
using Utility::LoggerUtils;

namespace {

/// None when there is no such class or it's no component.
template <typename Manager>
const engine::ComponentType* FindClass(const std::string& name) {
    const engine::ScriptType* type = ServiceManager::Get<Manager>()->GetHotfixType(name);
    return type ? type->Component() : nullptr;
}

engine::Component* Add(engine::SceneObject& object, const engine::ComponentType* type) {
    return type ? object.AddComponent(*type) : nullptr;
}

std::string Describe(const char* format, const std::string& name, const engine::ComponentType* type) {
    return engine::Format(format, name, type ? type->Name() : "");
}

/// A failure is logged and leaves the object as it is then: switched off.
template <typename Host, typename Attach>
void TryAttach(Host& host, Attach attach) {
    if (host.scriptClassName.empty()) return;
    try {
        attach();
    } catch (const std::exception& error) {
        LoggerUtils::LogError(host.scriptClassName + ":" + host.Owner().Name() + ":" + error.what());
    }
}

}  // namespace

namespace Global {

void XRBehaviourOrbix::OnCreated() {
    TryAttach(*this, [this] { Attach(); });
}

void XRBehaviourOrbix::Attach() {
    const engine::ComponentType* type = FindClass<Protocol::IAssetsManager>(scriptClassName);
    // The script wakes up only after it knows its host.
    Owner().SetActive(false);
    if (!type) LoggerUtils::Log(Describe("XRBehaviourOrbix wrong type {0} obj {1}", scriptClassName, type));
    engine::Component* added = Add(Owner(), type);
    const bool first = added != nullptr;
    if (!first) added = Add(Owner(), type);
    XRBehaviour* behaviour = first ? dynamic_cast<XRBehaviour*>(added) : nullptr;
    if (behaviour) {
        behaviour->BaseMono = this;
    } else {
        const bool inner = dynamic_cast<InternalXRBehaviour*>(added) != nullptr;
        LoggerUtils::Log(
            Describe(inner ? "XRBehaviourOrbix okwrong {0} obj {1}" : "XRBehaviourOrbix wrong {0} obj {1}",
                     scriptClassName, type));
    }
    if (first) GenClass = behaviour;
    Owner().SetActive(true);
}

XRBehaviour* XRBehaviourOrbix::DllClass() {
    if (GenClass) return GenClass.Get();
    LoggerUtils::LogWarning("get obj from with no class");
    if (scriptClassName.empty()) {
        LoggerUtils::LogWarning("script Class Name is Null or Empty");
        return nullptr;
    }
    const engine::ComponentType* type = FindClass<Protocol::IAssetsManager>(scriptClassName);
    auto* behaviour = dynamic_cast<XRBehaviour*>(Add(Owner(), type));
    if (!behaviour) {
        LoggerUtils::Log(Describe("inner XRBehaviourOrbix wrong {0} obj {1}", scriptClassName, type));
        return nullptr;
    }
    behaviour->BaseMono = this;
    GenClass = behaviour;
    if (!bInit) {
        behaviour->Init();
        bInit = true;
    }
    return GenClass.Get();
}

}  // namespace Global

namespace Internal {

void InternalXRBehaviourOrbix::OnCreated() {
    TryAttach(*this, [this] { Attach(); });
}

void InternalXRBehaviourOrbix::Attach() {
    const engine::ComponentType* type = FindClass<Protocol::IInternalAssetsManager>(scriptClassName);
    Owner().SetActive(false);
    if (!type)
        LoggerUtils::Log(Describe("inner XRBehaviourOrbix wrong type {0} obj {1}", scriptClassName, type));
    auto* behaviour = dynamic_cast<InternalXRBehaviour*>(Add(Owner(), type));
    if (!behaviour) {
        LoggerUtils::Log(Describe("inner XRBehaviourOrbix wrong {0} obj {1}", scriptClassName, type));
        throw Core::CoreException("The class is no InternalXRBehaviour");
    }
    behaviour->BaseMono = this;
    Owner().SetActive(true);
}

}  // namespace Internal

}  // namespace Telvo::APPFramework
