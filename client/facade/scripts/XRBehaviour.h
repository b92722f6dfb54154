#pragma once

#include "client/framework/Singleton.h"
#include "client/framework/modules/XRBehaviour.h"

// Scripts whose classes come with a module. A scene names the class in a placeholder, which attaches it when
// the object wakes up. See ScriptNotices for what a script may override.
//
//     class Greeter : public Telvo::VR::Vask::XRBehaviour {
//     public:
//         void OnStarted() override { Wave(BaseMono->OtherData); }
//     };

namespace Telvo::VR::Vask {

using APPFramework::Utility::BehaviourParamas;

class XRBehaviourOrbix;

/// The base of scripts in the client's own module.
class XRBehaviour : public APPFramework::Utility::ScriptBehaviour<XRBehaviourOrbix> {
    using Base = APPFramework::Utility::ScriptBehaviour<XRBehaviourOrbix>;
    BOOST_DESCRIBE_CLASS(XRBehaviour, (Base), (), (), ())
};

class XRBehaviourOrbix : public engine::Component {
public:
    std::string scriptClassName;
    // For the script.
    std::string OtherData;
    std::vector<BehaviourParamas> ExtralDatas;
    bool NeedUpdate = true;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(XRBehaviourOrbix, (engine::Component),
                         (scriptClassName, OtherData, ExtralDatas, NeedUpdate), (), ())
};

/// Runs the tasks of scripts that go on when the scene changes.
class CoroutineVask : public Singleton2<CoroutineVask> {
public:
    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(CoroutineVask, (Singleton2<CoroutineVask>), (), (), ())
};

}  // namespace Telvo::VR::Vask

namespace Telvo::VR::Vask::DeveloperTool {

using APPFramework::Utility::BehaviourParamas;

class XRBehaviourOrbix;

/// The base of scripts in the modules of worlds.
class XRBehaviour : public APPFramework::Utility::ScriptBehaviour<XRBehaviourOrbix> {
    using Base = APPFramework::Utility::ScriptBehaviour<XRBehaviourOrbix>;
    BOOST_DESCRIBE_CLASS(XRBehaviour, (Base), (), (), ())
};

class XRBehaviourOrbix : public engine::Component {
public:
    std::string scriptClassName;
    // For the script.
    std::string OtherData;
    std::vector<BehaviourParamas> ExtralDatas;
    bool bInit = false;
    engine::Ref<XRBehaviour> GenClass;

    /// What is attached. One that isn't there yet is added and gets its Init(); none when that can't be.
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
