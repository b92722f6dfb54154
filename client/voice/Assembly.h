#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// Returns the list of factories for the services of the four kinds of voice rooms and of the wake word.
APPFramework::Assembly RoomServices();
/// Returns the list from RoomServices(), with the factory for the AI chat service added.
APPFramework::Assembly VoiceServices();

/// Registers the component types for voice rooms and for the assistant.
void RegisterVoiceTypes();

}  // namespace Telvo::Zuzi::QEL::Rtc
