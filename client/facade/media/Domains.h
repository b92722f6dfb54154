#pragma once

#include <string>

namespace Telvo::VR::Vask {

/// Whether screens in the world may play this: shipped files always, the web from the hosts in
/// GlobalData::PlayerWhiteDomains and below them. Without such a list the whole web is allowed.
bool IsAllowedToPlay(const std::string& url);

}  // namespace Telvo::VR::Vask
