#pragma once

#include "client/player/rig/Teleport.h"

namespace Telvo::VR {

/// The ray of one pointer: of the view's middle, a hand, the mouse or a finger.
///
/// So far it only says whose it is and whether it is on; nothing casts or draws it yet.
class LaserPointer : public engine::Component {
public:
    Teleport::GazeType gazeType = Teleport::GazeType::None;

    virtual bool EnableRay() const { return enableRay; }
    virtual void SetEnableRay(bool value) { enableRay = value; }

    BOOST_DESCRIBE_CLASS(LaserPointer, (engine::Component), (gazeType), (enableRay), ())

protected:
    bool enableRay = false;
};

}  // namespace Telvo::VR
