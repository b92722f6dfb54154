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

/// By the class's full name. None stands for a table that couldn't be read.
using TableMap = std::map<std::string, std::shared_ptr<ZData>>;

/// The configuration tables, by type. ConfigManagerFactory makes one. Main thread only.
class IConfigManager {
public:
    virtual ~IConfigManager() = default;

    /// Those that are loaded.
    virtual const TableMap& Configs() const = 0;
    /// Loads the index with the catalog key `path` and all tables that it lists, and lets go of earlier ones.
    /// The caller awaits the operation. Classes in `delays`, by full name, load when they are first asked
    /// for.
    virtual std::shared_ptr<LoadAllConfigOperation> LoadAllConfig(const std::string& path,
                                                                  const std::vector<std::string>& delays) = 0;
    /// None when there is no such table, which is logged, or when it couldn't be read.
    template <typename T>
    std::shared_ptr<T> GetConfig() {
        return std::dynamic_pointer_cast<T>(FindConfig(engine::TypeName<T>()));
    }

protected:
    /// By the type's full name.
    virtual std::shared_ptr<ZData> FindConfig(const std::string& className) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Config::Protocol
