#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

/// The registry of media players.
APPFramework::Assembly MediaServices();

/// This folder's component types, and the players that the registry knows.
void RegisterMediaTypes();

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
