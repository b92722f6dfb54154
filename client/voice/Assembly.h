#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// The services of the four voice rooms, and the wake word's.
APPFramework::Assembly VoiceServices();

/// This folder's component types.
void RegisterVoiceTypes();

}  // namespace Telvo::Zuzi::QEL::Rtc
