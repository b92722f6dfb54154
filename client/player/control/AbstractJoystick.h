#pragma once

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Base class of joysticks. Has two axes, each from -1 to 1.
class AbstractJoystick : public engine::Component {
public:
    virtual float Horizontal() const = 0;
    virtual float Vertical() const = 0;

    BOOST_DESCRIBE_CLASS(AbstractJoystick, (engine::Component), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
