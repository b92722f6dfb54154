#pragma once

#include "client/framework/Singleton.h"
#include "client/framework/modules/XRBehaviour.h"

// Base classes for scripts whose code is in a module, a downloaded library. A scene can't contain such a
// script itself. Instead, it contains an XRBehaviourOrbix with the name of the script's class. This component
// adds the script when the object becomes active for the first time. ScriptCallbacks lists the callbacks that
// a script can override.
//
//     class Greeter : public Telvo::VR::Vask::XRBehaviour {
//     public:
//         void OnStarted() override { Wave(BaseMono->OtherData); }
//     };

namespace Telvo::VR::Vask {

using APPFramework::Utility::BehaviourParamas;

class XRBehaviourOrbix;

/// Base class for scripts in the client's own module, which all spaces share.
class XRBehaviour : public APPFramework::Utility::ScriptBehaviour<XRBehaviourOrbix> {
    using Base = APPFramework::Utility::ScriptBehaviour<XRBehaviourOrbix>;
    BOOST_DESCRIBE_CLASS(XRBehaviour, (Base), (), (), ())
};

class XRBehaviourOrbix : public engine::Component {
public:
    std::string scriptClassName;
    // Data from the scene for the script. The script reads the next three fields through `BaseMono`, its
    // reference to this component.
    std::string OtherData;
    std::vector<BehaviourParamas> ExtralDatas;
    bool NeedUpdate = true;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(XRBehaviourOrbix, (engine::Component),
                         (scriptClassName, OtherData, ExtralDatas, NeedUpdate), (), ())
};

/// Runs scripts' tasks that must continue after a scene change: `CoroutineVask::Instance()->StartTask(...)`.
class CoroutineVask : public Singleton2<CoroutineVask> {
public:
    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(CoroutineVask, (Singleton2<CoroutineVask>), (), (), ())
};

}  // namespace Telvo::VR::Vask

namespace Telvo::VR::Vask::DeveloperTool {

using APPFramework::Utility::BehaviourParamas;

class XRBehaviourOrbix;

/// Base class for scripts in the module of a single space.
class XRBehaviour : public APPFramework::Utility::ScriptBehaviour<XRBehaviourOrbix> {
    using Base = APPFramework::Utility::ScriptBehaviour<XRBehaviourOrbix>;
    BOOST_DESCRIBE_CLASS(XRBehaviour, (Base), (), (), ())
};

class XRBehaviourOrbix : public engine::Component {
public:
    std::string scriptClassName;
    // Data from the scene for the script. The script reads the next two fields through `BaseMono`, its
    // reference to this component.
    std::string OtherData;
    std::vector<BehaviourParamas> ExtralDatas;
    bool bInit = false;
    engine::Ref<XRBehaviour> GenClass;

    /// Returns the script. If it doesn't exist yet, adds it and calls its Init(). Returns null if that fails.
    XRBehaviour* DllClass();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(XRBehaviourOrbix, (engine::Component), (scriptClassName, OtherData, ExtralDatas), (),
                         ())
};

class CoroutineVask : public Singleton2<CoroutineVask> {
public:
    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(CoroutineVask, (Singleton2<CoroutineVask>), (), (), ())
};

}  // namespace Telvo::VR::Vask::DeveloperTool
