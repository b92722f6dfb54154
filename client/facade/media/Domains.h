#pragma once

#include "engine/net/Url.h"

namespace Telvo::VR::Vask {

/// Returns a function that tells whether a video screen in the world may play an address. It allows shipped
/// files, file:// addresses, and the web hosts in GlobalData::PlayerWhiteDomains with their subdomains. If
/// that list is empty, it allows all web hosts. Later changes of the list don't affect the returned function.
engine::AddressCheck ScreenAddressCheck();

}  // namespace Telvo::VR::Vask
