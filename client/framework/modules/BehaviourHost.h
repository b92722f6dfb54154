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
    /// None when there is no such class or it's no component.
    engine::Component* Add() const { return m_type ? m_object.AddComponent(*m_type).Get() : nullptr; }
    bool Knows() const { return m_type != nullptr; }
    /// For the log: what is wrong, with the class's name and its type's.
    std::string Fault(const char* what) const {
        return engine::Format("{0} {1} obj {2}", what, m_name, m_type ? m_type->Name() : "");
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
    // Somebody asked for it before the object woke up.
    if (host.GenClass) return;
    const ScriptMaker<Protocol::IAssetsManager> maker(host);
    // The script wakes up only after it knows its host.
    host.Owner().SetActive(false);
    engine::Component* added = maker.Add();
    auto* behaviour = dynamic_cast<Behaviour*>(added);
    if (behaviour)
        behaviour->BaseMono = &host;
    else
        LoggerUtils::Log(maker.Fault(!maker.Knows()                ? "XRBehaviourOrbix wrong type"
                                     : dynamic_cast<Inner*>(added) ? "XRBehaviourOrbix okwrong"
                                                                   : "XRBehaviourOrbix wrong"));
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
        LoggerUtils::Log(maker.Fault("inner XRBehaviourOrbix wrong"));
        return nullptr;
    }
    behaviour->BaseMono = &host;
    host.GenClass = behaviour;
    if (!std::exchange(host.bInit, true)) behaviour->Init();
    return host.GenClass.Get();
}

/// Of a host for the client's own package. Answers what is wrong, or nothing; the object is still off.
template <typename Behaviour, typename Host>
std::string AttachInner(Host& host) {
    const ScriptMaker<Protocol::IInternalAssetsManager> maker(host);
    host.Owner().SetActive(false);
    auto* behaviour = dynamic_cast<Behaviour*>(maker.Add());
    if (!behaviour)
        return maker.Fault(maker.Knows() ? "inner XRBehaviourOrbix wrong"
                                         : "inner XRBehaviourOrbix wrong type");
    behaviour->BaseMono = &host;
    return {};
}

}  // namespace Telvo::APPFramework::Utility
