#pragma once

#include "client/player/teleport/TeleportSurface.h"

namespace Telvo::APPFramework::InputSDK {

/// A teleport target on which the user can land anywhere, such as a floor.
class TeleportArea : public TeleportSurface {
    BOOST_DESCRIBE_CLASS(TeleportArea, (TeleportSurface), (), (), ())
};

}  // namespace Telvo::APPFramework::InputSDK
