#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// The component types of everything between the first frame and the first space.
void RegisterEntranceTypes();

/// Updates, sign-in, loading pages, and where packages come from.
APPFramework::Assembly EntranceServices();

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
