#pragma once

#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"

// Common code of all host components. A host is a script's placeholder in scene data: it knows the script's
// class name and adds the script to its object.
//
// There are hosts for scripts of the client's own package and hosts for scripts of spaces' packages. Each
// kind exists twice, because there are two sets of base classes for scripts: here (XRBehaviour.h) and in the
// facade for scripts (client/facade/scripts/XRBehaviour.h).

namespace Telvo::APPFramework::Utility {

/// Calls `attach`, which adds a script to the object of `host`. Does nothing if `host` doesn't name the
/// script's class.
///
/// `attach` deactivates the object, adds the script, and activates the object again. If it throws in between,
/// the error is logged and the object stays inactive.
template <typename Host, typename Attach>
void TryAttach(Host& host, Attach attach) {
    if (host.scriptClassName.empty()) return;
    try {
        attach();
    } catch (const std::exception& error) {
        LoggerUtils::LogError(host.scriptClassName + ":" + host.Owner().Name() + ":" + error.what());
    }
}

/// Adds scripts to the object of a host, the component that contains the name of the script's class. Looks up
/// this class in the main module of `Manager`.
template <typename Manager>
class ScriptMaker {
public:
    template <typename Host>
    explicit ScriptMaker(const Host& host) : m_name(host.scriptClassName), m_object(host.Owner()) {
        const engine::ScriptType* script = ServiceManager::Get<Manager>()->GetHotfixType(m_name);
        m_type = script ? script->AsComponentType() : nullptr;
    }
    /// Adds the script and returns it. Returns null if the class doesn't exist or isn't a component.
    engine::Component* Add() const { return m_type ? m_object.AddComponent(*m_type).Get() : nullptr; }
    bool HasClass() const { return m_type != nullptr; }
    /// Returns a log line with the error `what`, the class name from the host, and the name of the class that
    /// was found.
    std::string ErrorText(const char* what) const {
        return engine::Format("{0} {1} obj {2}", what, m_name, m_type ? m_type->Name() : "");
    }

private:
    const std::string& m_name;
    engine::SceneObject& m_object;
    const engine::ComponentType* m_type;
};

/// Adds the script that `host` names to the object of `host`, and stores the script in `GenClass`. For
/// scripts of spaces' packages. `Inner` is the base class of the client's own scripts: if `host` names such a
/// script by mistake, the log says so.
template <typename Behaviour, typename Inner, typename Host>
void AttachSpaceScript(Host& host) {
    // The host's DllClass() may have added the script already, before the object became active.
    if (host.GenClass) return;
    const ScriptMaker<Protocol::IAssetsManager> maker(host);
    // Deactivate the object while the script is added, so that the script's callbacks don't run before it has
    // `BaseMono`, its reference to the host.
    host.Owner().SetActive(false);
    engine::Component* added = maker.Add();
    auto* behaviour = dynamic_cast<Behaviour*>(added);
    if (behaviour)
        behaviour->BaseMono = &host;
    else if (!maker.HasClass())
        LoggerUtils::Log(maker.ErrorText("XRBehaviourOrbix wrong type"));
    else if (dynamic_cast<Inner*>(added))
        LoggerUtils::Log(maker.ErrorText("XRBehaviourOrbix okwrong"));
    else
        LoggerUtils::Log(maker.ErrorText("XRBehaviourOrbix wrong"));
    // After an error, `GenClass` stays null, but the object becomes active all the same.
    host.GenClass = behaviour;
    host.Owner().SetActive(true);
}

/// Returns the host's script. If there is none yet, adds it and calls its Init(). Returns null if that fails.
template <typename Behaviour, typename Host>
Behaviour* GetOrAddSpaceScript(Host& host) {
    if (host.GenClass) return host.GenClass.Get();

    LoggerUtils::LogWarning("get obj from with no class");
    if (host.scriptClassName.empty()) {
        LoggerUtils::LogWarning("script Class Name is Null or Empty");
        return nullptr;
    }

    const ScriptMaker<Protocol::IAssetsManager> maker(host);
    auto* behaviour = dynamic_cast<Behaviour*>(maker.Add());
    if (!behaviour) {
        LoggerUtils::Log(maker.ErrorText("inner XRBehaviourOrbix wrong"));
        return nullptr;
    }

    behaviour->BaseMono = &host;
    host.GenClass = behaviour;
    if (!host.bInit) {
        host.bInit = true;
        behaviour->Init();
    }
    return host.GenClass.Get();
}

/// Adds the script that `host` names to the object of `host`. For scripts of the client's own package.
/// Returns an error text, or an empty text after a success. The object is inactive afterwards, so the caller
/// has to activate it.
template <typename Behaviour, typename Host>
std::string AttachClientScript(Host& host) {
    const ScriptMaker<Protocol::IInternalAssetsManager> maker(host);
    // Deactivate the object, so that the script's callbacks don't run before it has `BaseMono`, its reference
    // to the host.
    host.Owner().SetActive(false);
    auto* behaviour = dynamic_cast<Behaviour*>(maker.Add());
    if (!behaviour) {
        const char* error =
            maker.HasClass() ? "inner XRBehaviourOrbix wrong" : "inner XRBehaviourOrbix wrong type";
        return maker.ErrorText(error);
    }
    behaviour->BaseMono = &host;
    return {};
}

}  // namespace Telvo::APPFramework::Utility
