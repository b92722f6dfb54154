#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/config/IConfigManager.h"
#include "client/config/LoadSingleConfigOperation.h"

namespace Telvo::Zuzi::QEL::Config {

/// Loads the configuration tables that an index file lists, concurrently. Tables of the classes in `delays`
/// are left out: DelayLoad() loads them when they are needed. Configs() gets the other tables all at once,
/// when the last one has been loaded. Before that, it contains only tables from DelayLoad().
class LoadAllConfigOperation final : public APPFramework::Utility::CheckProcedure {
public:
    /// Starts loading the tables that the index lists. `path`: catalog key of the index. `delays`: classes
    /// whose tables are loaded only when DelayLoad() asks for them.
    static std::shared_ptr<LoadAllConfigOperation> Start(const std::string& path,
                                                         const std::vector<std::string>& delays);

    const Protocol::TableMap& Configs() const { return m_configs; }
    bool isDelayClass(const std::string& className) const { return m_delayed.contains(className); }
    /// Loads the table of a class that Start() got in `delays`, and blocks until that's done. If loading
    /// fails, the next call tries again. Does nothing for any other class, or before the index has been read.
    void DelayLoad(const std::string& className);

private:
    static engine::Task<> Load(std::shared_ptr<LoadAllConfigOperation> self, std::string path);
    void LoadListedTables(const std::string& index);

    /// Delayed tables that haven't been loaded yet, by class name. An entry is null until the index has been
    /// read, and stays null if the index doesn't list the class.
    std::unordered_map<std::string, std::shared_ptr<LoadSingleConfigOperation>> m_delayed;
    std::unordered_map<std::string, std::shared_ptr<LoadSingleConfigOperation>> m_loading;
    Protocol::TableMap m_configs;
};

}  // namespace Telvo::Zuzi::QEL::Config
