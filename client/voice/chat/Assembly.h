#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::AIChat {

APPFramework::Assembly AIChatServices();

/// Registers the assistant's component types: ASRHelper for speech input, and VoiceExpression for a speaking
/// face.
void RegisterAIChatTypes();

}  // namespace Telvo::Zuzi::QEL::AIChat
