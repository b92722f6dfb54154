#pragma once

#include <string>
#include <vector>

#include "client/framework/modules/ScriptRelays.h"

namespace Telvo::APPFramework::Utility {

/// What the behaviours of all families have in common. Scripts override what they need of ScriptNotices and
/// engine::Component.
template <typename Host>
class ScriptBehaviour : public ScriptNotices {
public:
    /// What attached it, with data from the scene; set before the first callback. None when it was added by
    /// code.
    engine::Ref<Host> BaseMono;

    /// Called once by XRBehaviourOrbix::DllClass().
    virtual void Init() {}

    /// What the engine makes of a script; see ScriptRelays.h.
    template <typename T>
    using Made = relays::ConnectedTo<T>;

    BOOST_DESCRIBE_CLASS(ScriptBehaviour, (ScriptNotices), (BaseMono), (), ())
};

/// Something in the scene that a script refers to.
struct BehaviourParamas {
    engine::Ref<engine::Transform> parama;
    std::string paramaName;
};
BOOST_DESCRIBE_STRUCT(BehaviourParamas, (), (parama, paramaName))

}  // namespace Telvo::APPFramework::Utility

namespace Telvo::APPFramework::Internal {

class InternalXRBehaviourOrbix;

/// The base of the scripts in the client's own package.
class InternalXRBehaviour : public Utility::ScriptBehaviour<InternalXRBehaviourOrbix> {
    using Base = Utility::ScriptBehaviour<InternalXRBehaviourOrbix>;
    BOOST_DESCRIBE_CLASS(InternalXRBehaviour, (Base), (), (), ())
};

using Utility::BehaviourParamas;

/// Stands in scene data for a script of the client's own package, which didn't exist when the scene was made:
/// attaches it by its class name when the object wakes up. When that fails, the object stays switched off.
class InternalXRBehaviourOrbix : public engine::Component {
public:
    std::string scriptClassName;
    // For the script.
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

/// The base of the scripts in the packages of worlds.
class XRBehaviour : public Utility::ScriptBehaviour<XRBehaviourOrbix> {
    using Base = Utility::ScriptBehaviour<XRBehaviourOrbix>;
    BOOST_DESCRIBE_CLASS(XRBehaviour, (Base), (), (), ())
};

using Utility::BehaviourParamas;

/// The same for a script of the current world's package.
class XRBehaviourOrbix : public engine::Component {
public:
    std::string scriptClassName;
    // For the script.
    std::string OtherData;
    std::vector<BehaviourParamas> ExtralDatas;
    /// Init() of the behaviour has been called.
    bool bInit = false;
    engine::Ref<XRBehaviour> GenClass;

    void OnCreated() override;
    /// The attached behaviour. One that isn't there yet is added and gets its Init(); none when that can't
    /// be.
    XRBehaviour* DllClass();

    BOOST_DESCRIBE_CLASS(XRBehaviourOrbix, (engine::Component),
                         (scriptClassName, OtherData, ExtralDatas, bInit, GenClass), (), ())
};

}  // namespace Telvo::APPFramework::Global
