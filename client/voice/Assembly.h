#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// The four voice rooms, and the wake word.
APPFramework::Assembly RoomServices();
/// These and the assistant's.
APPFramework::Assembly VoiceServices();

/// The component types of voices and of the assistant.
void RegisterVoiceTypes();

}  // namespace Telvo::Zuzi::QEL::Rtc
