#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// The services of the four voice rooms.
APPFramework::Assembly VoiceServices();

}  // namespace Telvo::Zuzi::QEL::Rtc
