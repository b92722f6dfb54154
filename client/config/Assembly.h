#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config {

/// Creates an empty table of the class `className`. This is the full name that engine::TypeName() returns and
/// that the index of tables contains. Returns null for an unknown class.
std::shared_ptr<Protocol::ZData> MakeTable(const std::string& className);
/// Returns the full names of all classes that MakeTable() knows.
std::vector<std::string> TableNames();

}  // namespace Telvo::Zuzi::QEL::Config
