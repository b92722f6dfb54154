#pragma once

#include "client/framework/modules/XRBehaviour.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// The base of windows, panels and start-up behaviours. Their templates say by position what they work with.
class BaseXRBehaviour : public engine::Component {
public:
    std::vector<APPFramework::Global::BehaviourParamas> ExtralDatas;
    std::string OtherData;

    BOOST_DESCRIBE_CLASS(BaseXRBehaviour, (engine::Component), (ExtralDatas, OtherData), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
