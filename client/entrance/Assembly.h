#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// What the way in needs: updates before the first space, and where packages come from.
APPFramework::Assembly EntranceServices();

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
