#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::AIChat {

APPFramework::Assembly AIChatServices();

/// The component types of the assistant: what listens, and the face that speaks.
void RegisterAIChatTypes();

}  // namespace Telvo::Zuzi::QEL::AIChat
