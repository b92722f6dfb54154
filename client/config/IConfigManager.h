#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/config/ZData.h"
#include "engine/base/TypeName.h"

namespace Telvo::Zuzi::QEL::Config {
class LoadAllConfigOperation;
}

namespace Telvo::Zuzi::QEL::Config::Protocol {

/// Tables by the full name of their class; see engine::TypeName(). Null for a table that couldn't be loaded.
using TableMap = std::map<std::string, std::shared_ptr<ZData>>;

/// Loads the configuration tables. Each table has a class of its own, by which GetConfig() finds the table.
/// ConfigManagerFactory creates an instance of this interface. Main thread only.
class IConfigManager {
public:
    virtual ~IConfigManager() = default;

    /// Returns the tables that have been loaded.
    virtual const TableMap& Configs() const = 0;
    /// Starts loading the tables that an index file lists, and drops the tables of an earlier call. Await the
    /// returned operation. `path`: catalog key of the index file. `delays`: full names of classes whose
    /// tables are loaded only when GetConfig() first asks for them.
    virtual std::shared_ptr<LoadAllConfigOperation> LoadAllConfig(const std::string& path,
                                                                  const std::vector<std::string>& delays) = 0;
    /// Returns the table of class T, or null if it couldn't be loaded. Also returns null, and logs an error,
    /// if the index file doesn't list the table or it's still loading. If LoadAllConfig() has delayed the
    /// table, the first call loads it and blocks until that's done.
    template <typename T>
    std::shared_ptr<T> GetConfig() {
        return std::dynamic_pointer_cast<T>(FindConfig(engine::TypeName<T>()));
    }

protected:
    /// Returns the table of the class with that full name, as GetConfig() does.
    virtual std::shared_ptr<ZData> FindConfig(const std::string& className) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Config::Protocol
