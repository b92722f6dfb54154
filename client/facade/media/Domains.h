#pragma once

#include "engine/net/Url.h"

namespace Telvo::VR::Vask {

/// What screens in the world may play: shipped files always, the web from the hosts that are now in
/// GlobalData::PlayerWhiteDomains and below them. Without such a list the whole web is allowed.
engine::AddressCheck AllowedToPlay();

}  // namespace Telvo::VR::Vask
