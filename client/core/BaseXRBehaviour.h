#pragma once

#include "client/framework/modules/XRBehaviour.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Base class of windows, panels and start-up behaviours. `ExtralDatas` lists the scene objects that the
/// prefab assigns to the behaviour. Code gets them by index, with Utils::Get().
class BaseXRBehaviour : public engine::Component {
public:
    std::vector<APPFramework::Global::BehaviourParamas> ExtralDatas;
    std::string OtherData;

    BOOST_DESCRIBE_CLASS(BaseXRBehaviour, (engine::Component), (ExtralDatas, OtherData), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
