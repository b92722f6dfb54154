#pragma once

#include "client/config/IConfigManager.h"

namespace Telvo::Zuzi::QEL::Config {

class ConfigManager final : public Protocol::IConfigManager {
public:
    const Protocol::TableMap& Configs() const override;
    std::shared_ptr<LoadAllConfigOperation> LoadAllConfig(const std::string& path,
                                                          const std::vector<std::string>& delays) override;

private:
    std::shared_ptr<Protocol::ZData> FindConfig(const std::string& className) override;

    /// Null until the first LoadAllConfig().
    std::shared_ptr<LoadAllConfigOperation> configsOperation;
};

}  // namespace Telvo::Zuzi::QEL::Config

namespace Telvo::Zuzi::QEL::Config::Protocol {

class ConfigManagerFactory {
public:
    static std::shared_ptr<IConfigManager> Create() { return std::make_shared<ConfigManager>(); }
};

}  // namespace Telvo::Zuzi::QEL::Config::Protocol
