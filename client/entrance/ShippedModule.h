#pragma once

#include <string>

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// The module of that name in the client's own content.
constexpr const char* domainInternalDllName = "TLHotfix.dll";

/// Loads the session module as it came with the application and lets it take over. A module that can't be
/// used is logged.
void StartShippedModule(const std::string& name);

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
