#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/config/IConfigManager.h"
#include "client/config/LoadSingleConfigOperation.h"

namespace Telvo::Zuzi::QEL::Config {

/// Loads all tables of an index side by side, except the delayed ones. Until it's done there are no others
/// than those.
class LoadAllConfigOperation final : public APPFramework::Utility::CheckProcedure {
public:
    static std::shared_ptr<LoadAllConfigOperation> Start(const std::string& path,
                                                         const std::vector<std::string>& delays);

    const Protocol::TableMap& Configs() const { return m_configs; }
    bool isDelayClass(const std::string& className) const { return delayOperation.contains(className); }
    /// Loads a delayed class and blocks meanwhile. One that fails is tried again next time; for any other
    /// class nothing happens.
    void DelayLoad(const std::string& className);

private:
    static engine::Task<> Load(std::shared_ptr<LoadAllConfigOperation> self, std::string path);
    /// Starts what the index lists.
    void Take(const std::string& index);

    /// None until the index was read.
    std::unordered_map<std::string, std::shared_ptr<LoadSingleConfigOperation>> delayOperation;
    std::unordered_map<std::string, std::shared_ptr<LoadSingleConfigOperation>> m_loading;
    Protocol::TableMap m_configs;
};

}  // namespace Telvo::Zuzi::QEL::Config
