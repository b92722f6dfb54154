#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Registers the component types of this folder and its subfolders.
void RegisterEntranceTypes();

/// Returns the list of factories for the services for updates, content packages, loading screens and the
/// sign-in.
APPFramework::Assembly EntranceServices();

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
