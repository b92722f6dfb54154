#pragma once

#include <optional>

#include "client/backend/IEnvironmentManager.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::Environment {

/// Implementation of IEnvironmentManager. Create it with std::make_shared: its tasks keep it alive.
class EnvironmentManager : public Protocol::IEnvironmentManager,
                           public std::enable_shared_from_this<EnvironmentManager> {
public:
    /// Name of the text with which cloud control, the remote configuration, changes the table of
    /// environments.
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
        return m_shippedCopy ? *m_shippedCopy : EnvironmentConfigList();
    }

    /// Adds the environments in a JSON text to the table, replacing those with the same ids. If the text is
    /// invalid, logs an error and changes nothing.
    void ParseConfig(const std::string& text);

private:
    static engine::Task<> LoadLocalConfig(std::shared_ptr<EnvironmentManager> self);
    static engine::Task<> RequestCloudConfig(std::shared_ptr<EnvironmentManager> self);

    int32_t m_environment = 0;
    Protocol::RunVersion m_version = Protocol::RunVersion::NORMAL;
    engine::OrderedMap<int32_t, Entry> m_table;
    /// Copy of the shipped table of environments, made when cloud control, the remote configuration, first
    /// changes the table. std::nullopt until then.
    std::optional<std::vector<Entry>> m_shippedCopy;
};

}  // namespace Telvo::Zuzi::QEL::Environment
