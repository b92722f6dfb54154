#pragma once

#include <string>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::APPFramework::Global {

/// Something of the scene that a behaviour refers to.
struct BehaviourParamas {
    engine::Ref<engine::Transform> parama;
    std::string paramaName;
};
BOOST_DESCRIBE_STRUCT(BehaviourParamas, (), (parama, paramaName))

}  // namespace Telvo::APPFramework::Global

namespace Telvo::Zuzi::QEL::MetaCore {

/// The base of windows, panels and start-up behaviours. Their templates say by position what they work with.
class BaseXRBehaviour : public engine::Component {
public:
    std::vector<APPFramework::Global::BehaviourParamas> ExtralDatas;
    std::string OtherData;

    BOOST_DESCRIBE_CLASS(BaseXRBehaviour, (engine::Component), (ExtralDatas, OtherData), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
