#pragma once

#include <functional>
#include <string>

#include "engine/base/JsonData.h"

namespace engine {

/// Returns the JSON object in a file, or an empty object if the file doesn't exist. If the file is damaged or
/// this user may not read it, logs that, renames the file to "<name>.damaged" and returns an empty object.
/// `valuesName`: name of the values in the log.
JsonData ReadJsonFile(const std::string& path, const std::string& valuesName);
/// Reads the values in a JSON file and passes them to `change`. Each call reads them anew, because another
/// client may have changed them. If `change` returns true, writes them back to the file, which only its owner
/// can read. Returns the values.
JsonData ChangeJsonFile(const std::string& path, const std::string& valuesName,
                        const std::function<bool(JsonData& values)>& change);

}  // namespace engine
