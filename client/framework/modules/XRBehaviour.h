#pragma once

#include <string>
#include <vector>

#include "client/framework/modules/ScriptRelays.h"

namespace Telvo::APPFramework::Utility {

/// Common base class of all base classes for scripts, in this file and in
/// client/facade/scripts/XRBehaviour.h. Scripts override the callbacks of ScriptCallbacks and
/// engine::Component that they need.
template <typename Host>
class ScriptBehaviour : public ScriptCallbacks {
public:
    /// The host component that has added this script. Its fields contain the scene's data for the script. Set
    /// before the first callback. Null if the script was added by other code.
    engine::Ref<Host> BaseMono;

    /// Called after XRBehaviourOrbix::DllClass() has added the script. Not called if the script was added
    /// when its object became active.
    virtual void Init() {}

    /// The class that the engine creates for a script; see ScriptRelays.h.
    template <typename T>
    using Made = relays::WithRelays<T>;

    BOOST_DESCRIBE_CLASS(ScriptBehaviour, (ScriptCallbacks), (BaseMono), (), ())
};

/// A named reference to an object in the scene, for a script.
struct BehaviourParamas {
    engine::Ref<engine::Transform> parama;
    std::string paramaName;
};
BOOST_DESCRIBE_STRUCT(BehaviourParamas, (), (parama, paramaName))

}  // namespace Telvo::APPFramework::Utility

namespace Telvo::APPFramework::Internal {

class InternalXRBehaviourOrbix;

/// Base class for scripts in the client's own content package.
class InternalXRBehaviour : public Utility::ScriptBehaviour<InternalXRBehaviourOrbix> {
    using Base = Utility::ScriptBehaviour<InternalXRBehaviourOrbix>;
    BOOST_DESCRIBE_CLASS(InternalXRBehaviour, (Base), (), (), ())
};

using Utility::BehaviourParamas;

/// Host for a script of the client's own package. A scene can't contain the script itself, because the
/// script's module is loaded later. So the scene contains this component. It has the script's class name, and
/// adds the script when the object becomes active for the first time. If that fails, the object stays
/// inactive.
class InternalXRBehaviourOrbix : public engine::Component {
public:
    std::string scriptClassName;
    // Data from the scene for the script. The script reads the next three fields through `BaseMono`, its
    // reference to this component.
    std::string OtherData;
    std::vector<BehaviourParamas> ExtralDatas;
    bool NeedUpdate = true;
    bool bInit = false;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(InternalXRBehaviourOrbix, (engine::Component),
                         (scriptClassName, OtherData, ExtralDatas, NeedUpdate, bInit), (), ())
};

}  // namespace Telvo::APPFramework::Internal

namespace Telvo::APPFramework::Global {

class XRBehaviourOrbix;

/// Base class for scripts in the content packages of spaces.
class XRBehaviour : public Utility::ScriptBehaviour<XRBehaviourOrbix> {
    using Base = Utility::ScriptBehaviour<XRBehaviourOrbix>;
    BOOST_DESCRIBE_CLASS(XRBehaviour, (Base), (), (), ())
};

using Utility::BehaviourParamas;

/// Placeholder (host) in a scene for a script of the current space's package. Works like
/// InternalXRBehaviourOrbix. But if the script's class is missing or has the wrong base class, the object
/// becomes active without the script.
class XRBehaviourOrbix : public engine::Component {
public:
    std::string scriptClassName;
    // Data from the scene for the script. The script reads the next two fields through `BaseMono`, its
    // reference to this component.
    std::string OtherData;
    std::vector<BehaviourParamas> ExtralDatas;
    /// Whether the script's Init() has been called.
    bool bInit = false;
    engine::Ref<XRBehaviour> GenClass;

    void OnCreated() override;
    /// Returns the attached script. If there is none yet, adds it and calls its Init(). Returns null if that
    /// fails.
    XRBehaviour* DllClass();

    BOOST_DESCRIBE_CLASS(XRBehaviourOrbix, (engine::Component),
                         (scriptClassName, OtherData, ExtralDatas, bInit, GenClass), (), ())
};

}  // namespace Telvo::APPFramework::Global
