#include "client/config/ConfigManager.h"

#include "client/config/LoadAllConfigOperation.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::Config {

const Protocol::TableMap& ConfigManager::Configs() const {
    static const Protocol::TableMap none;
    return configsOperation ? configsOperation->Configs() : none;
}

std::shared_ptr<LoadAllConfigOperation> ConfigManager::LoadAllConfig(const std::string& path,
                                                                     const std::vector<std::string>& delays) {
    configsOperation = LoadAllConfigOperation::Start(path, delays);
    return configsOperation;
}

/// Returns null if the table couldn't be loaded. Also returns null, and logs an error, if the index doesn't
/// list the table or it's still loading.
std::shared_ptr<Protocol::ZData> ConfigManager::FindConfig(const std::string& className) {
    // Delayed tables are loaded now, when they are first needed. This blocks until the table is there.
    if (configsOperation && !Configs().contains(className)) configsOperation->DelayLoad(className);

    const auto found = Configs().find(className);
    if (found != Configs().end()) return found->second;
    APPFramework::Utility::LoggerUtils::LogError("试图获取未定义类型的配置文件" + className);
    return nullptr;
}

}  // namespace Telvo::Zuzi::QEL::Config
