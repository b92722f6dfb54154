#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config {

/// A new table by the class's full name, as the index and other tables give it; none for an unknown class.
std::shared_ptr<Protocol::ZData> MakeTable(const std::string& className);
/// The full names of all classes that read a text.
std::vector<std::string> TableNames();

}  // namespace Telvo::Zuzi::QEL::Config
