#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Login {

/// Returns a list with the factory for the login service, ILoginService.
APPFramework::Assembly LoginServices();
/// Registers the components of the login windows.
void RegisterLoginWindows();

}  // namespace Telvo::Zuzi::QEL::Login
