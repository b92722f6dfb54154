#pragma once

namespace Telvo::VR::Vask {

void RegisterFacadeTypes();

}  // namespace Telvo::VR::Vask
