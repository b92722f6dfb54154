#pragma once

#include <functional>
#include <string>

#include "engine/base/JsonData.h"

namespace engine {

/// The object in a file of ours, empty when there is no file. A damaged one, or one that only somebody else
/// may read, is reported as `what` and kept beside.
JsonData ReadKeptValues(const std::string& path, const std::string& what);
/// Changes them as the file has them now, since another client may have written it, and answers them.
/// `change` answers whether there is anything to write. Only the file's owner can read it.
JsonData ChangeKeptValues(const std::string& path, const std::string& what,
                          const std::function<bool(JsonData& values)>& change);

}  // namespace engine
