#pragma once

#include <memory>
#include <string>

#include "client/config/ZData.h"
#include "engine/base/TypeName.h"

namespace Telvo::Zuzi::QEL::Config::Protocol {

/// The loaded configuration tables, by type. Main thread only.
class IConfigManager {
public:
    virtual ~IConfigManager() = default;

    /// None when there is no such table.
    template <typename T>
    std::shared_ptr<T> GetConfig() {
        return std::dynamic_pointer_cast<T>(FindConfig(engine::TypeName<T>()));
    }

protected:
    /// By the type's full name.
    virtual std::shared_ptr<ZData> FindConfig(const std::string& className) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Config::Protocol
