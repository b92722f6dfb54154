#include "client/config/LoadAllConfigOperation.h"

#include <algorithm>

#include "client/config/Rows.h"
#include "client/config/TableText.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::Config {

using APPFramework::Utility::LoggerUtils;

std::shared_ptr<LoadAllConfigOperation> LoadAllConfigOperation::Start(
    const std::string& path, const std::vector<std::string>& delays) {
    const auto self = std::make_shared<LoadAllConfigOperation>();
    // LoadListedTables() creates the operations later, since only the index says which text a class reads.
    for (const std::string& className : delays) self->m_delayed[className] = nullptr;
    APPFramework::Utility::App::Instance()->StartTask(Load(self, path));
    return self;
}

/// Ends when all tables have been loaded, except delayed ones. A table that couldn't be loaded is null.
engine::Task<> LoadAllConfigOperation::Load(std::shared_ptr<LoadAllConfigOperation> self, std::string path) {
    // This isn't an error. It's logged as one so that log filters let it pass.
    LoggerUtils::LogError("configPath:" + path);
    try {
        self->LoadListedTables(co_await LoadText(path));
    } catch (const std::exception& error) {
        LoggerUtils::LogError("Can't read the index of the configuration tables: " +
                              std::string(error.what()));
    }

    // Check in each frame whether all tables have been loaded.
    bool allDone = false;
    while (!allDone) {
        allDone =
            std::ranges::all_of(self->m_loading, [](const auto& entry) { return entry.second->IsDone(); });
        co_await engine::NextFrame();
    }

    for (const auto& [className, load] : self->m_loading) self->m_configs.emplace(className, load->data);
    self->m_loading.clear();
    self->m_isDone = true;
}

/// Starts loading the tables that `index` lists, except delayed tables: DelayLoad() loads these.
void LoadAllConfigOperation::LoadListedTables(const std::string& index) {
    ForEachRow<LoadAllConfigOperation>(engine::JsonData::Parse(index), [this](const engine::JsonData& row) {
        const std::string className = row.GetValue("className", "");
        if (className.empty()) return;
        const auto load = std::make_shared<LoadSingleConfigOperation>(row.GetValue("name", ""), className);
        if (isDelayClass(className)) {
            // DelayLoad() runs this operation when the table is needed.
            m_delayed[className] = load;
            return;
        }

        const bool isNew = m_loading.try_emplace(className, load).second;
        if (isNew) {
            load->AsyncLoad();
        } else {
            LoggerUtils::LogError("The index of the configuration tables lists " + className +
                                  " twice; only the first entry is used");
        }
    });
}

void LoadAllConfigOperation::DelayLoad(const std::string& className) {
    // The operation is null if the index of tables hasn't been read yet or doesn't list the class.
    const auto delayed = m_delayed.find(className);
    const bool isListed = delayed != m_delayed.end() && delayed->second;
    if (!isListed) return;

    // Copy the pointer to the operation: while the table reads its text, it may request other delayed tables,
    // which changes `m_delayed`.
    const std::shared_ptr<LoadSingleConfigOperation> load = delayed->second;
    load->SyncLoad();
    const auto table = load->data;
    // Keep the operation if it has failed, so that the next call tries again.
    if (!table) return;
    m_delayed.erase(className);
    m_configs[className] = table;
}

}  // namespace Telvo::Zuzi::QEL::Config
