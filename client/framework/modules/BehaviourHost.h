#pragma once

#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"

// How hosts in scene data attach scripts by their class names. There are two families of scripts for the
// client's own package and for those of worlds, and each has a twin in the scripts' facade; what differs is
// the base class.

namespace Telvo::APPFramework::Utility {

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

/// Finds the class where `Manager` has its modules, and adds such components to the host's object.
template <typename Manager>
class ScriptMaker {
public:
    template <typename Host>
    explicit ScriptMaker(const Host& host) : m_name(host.scriptClassName), m_object(host.Owner()) {
        const engine::ScriptType* script = ServiceManager::Get<Manager>()->GetHotfixType(m_name);
        m_type = script ? script->Component() : nullptr;
    }
    bool Knows() const { return m_type != nullptr; }
    /// None when there is no such class or it's no component.
    engine::Component* Add() const { return m_type ? m_object.AddComponent(*m_type).Get() : nullptr; }
    /// With the class's name, and its type's.
    void Log(const char* format) const {
        LoggerUtils::Log(engine::Format(format, m_name, m_type ? m_type->Name() : ""));
    }

private:
    const std::string& m_name;
    engine::SceneObject& m_object;
    const engine::ComponentType* m_type;
};

/// Of a host that keeps what it attached in GenClass; `Inner` is the other family's base, which is told apart
/// in the log.
template <typename Behaviour, typename Inner, typename Host>
void AttachKept(Host& host) {
    const ScriptMaker<Protocol::IAssetsManager> maker(host);
    // The script wakes up only after it knows its host.
    host.Owner().SetActive(false);
    if (!maker.Knows()) maker.Log("XRBehaviourOrbix wrong type {0} obj {1}");
    engine::Component* added = maker.Add();
    if (!added) added = maker.Add();
    auto* behaviour = dynamic_cast<Behaviour*>(added);
    if (behaviour)
        behaviour->BaseMono = &host;
    else
        maker.Log(dynamic_cast<Inner*>(added) ? "XRBehaviourOrbix okwrong {0} obj {1}"
                                              : "XRBehaviourOrbix wrong {0} obj {1}");
    host.GenClass = behaviour;
    host.Owner().SetActive(true);
}

/// What is attached, or is now, with its Init().
template <typename Behaviour, typename Host>
Behaviour* FetchKept(Host& host) {
    if (host.GenClass) return host.GenClass.Get();
    LoggerUtils::LogWarning("get obj from with no class");
    if (host.scriptClassName.empty()) {
        LoggerUtils::LogWarning("script Class Name is Null or Empty");
        return nullptr;
    }
    const ScriptMaker<Protocol::IAssetsManager> maker(host);
    auto* behaviour = dynamic_cast<Behaviour*>(maker.Add());
    if (!behaviour) {
        maker.Log("inner XRBehaviourOrbix wrong {0} obj {1}");
        return nullptr;
    }
    behaviour->BaseMono = &host;
    host.GenClass = behaviour;
    if (!std::exchange(host.bInit, true)) behaviour->Init();
    return host.GenClass.Get();
}

/// Of a host for the client's own package. False when the class isn't of the family; the object is still off.
template <typename Behaviour, typename Host>
bool AttachInner(Host& host) {
    const ScriptMaker<Protocol::IInternalAssetsManager> maker(host);
    host.Owner().SetActive(false);
    if (!maker.Knows()) maker.Log("inner XRBehaviourOrbix wrong type {0} obj {1}");
    auto* behaviour = dynamic_cast<Behaviour*>(maker.Add());
    if (behaviour)
        behaviour->BaseMono = &host;
    else
        maker.Log("inner XRBehaviourOrbix wrong {0} obj {1}");
    return behaviour != nullptr;
}

}  // namespace Telvo::APPFramework::Utility
