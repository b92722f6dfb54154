#pragma once

#include <optional>

#include "client/backend/IEnvironmentManager.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::Environment {

/// The one implementation. Made with std::make_shared: a task that reads keeps it.
class EnvironmentManager : public Protocol::IEnvironmentManager,
                           public std::enable_shared_from_this<EnvironmentManager> {
public:
    /// The table's name in cloud control.
    static constexpr const char* config = "envConfig";

    int32_t Environment() const override { return m_environment; }
    void SetEnvironment(int32_t environment) override { m_environment = environment; }
    Protocol::RunVersion Version() const override { return m_version; }
    void SetVersion(Protocol::RunVersion version) override { m_version = version; }
    std::vector<Entry> EnvironmentConfigList() const override;
    Entry CurEnvironmentConfig() const override;
    engine::Task<> InitLocalConfig() override;
    engine::Task<> InitCloudConfig() override;
    std::vector<Entry> ShippedConfigList() const override {
        return m_shipped ? *m_shipped : EnvironmentConfigList();
    }

    /// Puts the text's entries over those of the same ids. A text that can't be read changes nothing.
    void ParseConfig(const std::string& text);

private:
    static engine::Task<> ReadLocal(std::shared_ptr<EnvironmentManager> self);
    static engine::Task<> AskCloud(std::shared_ptr<EnvironmentManager> self);

    int32_t m_environment = 0;
    Protocol::RunVersion m_version = Protocol::RunVersion::NORMAL;
    engine::OrderedMap<int32_t, Entry> m_table;
    /// Once the table may hold more than that.
    std::optional<std::vector<Entry>> m_shipped;
};

}  // namespace Telvo::Zuzi::QEL::Environment
