#pragma once

#include "client/player/teleport/TeleportSurface.h"

namespace Telvo::APPFramework::InputSDK {

/// A floor on which one can land anywhere.
class TeleportArea : public TeleportSurface {
    BOOST_DESCRIBE_CLASS(TeleportArea, (TeleportSurface), (), (), ())
};

}  // namespace Telvo::APPFramework::InputSDK
