#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Login {

/// The sign-in, and the components of its windows.
APPFramework::Assembly LoginServices();
void RegisterLoginWindows();

}  // namespace Telvo::Zuzi::QEL::Login
