#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

/// Returns a list with the factory for this folder's service, IMediaPlayerManager.
APPFramework::Assembly MediaServices();

/// Registers this folder's component types and its providers of media players.
void RegisterMediaTypes();

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
