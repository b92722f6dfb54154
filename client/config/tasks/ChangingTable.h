#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/config/ZData.h"
#include "engine/base/JsonData.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Config::Define::Task {

class PollingNetConfig;

/// A table whose rows the servers change while the client runs. Each change is a file with whole rows, which
/// replace those of the same ids; none is ever removed.
///
/// Made with std::make_shared. Reading its text starts the poller, which lives as long as the table.
class ChangingTable : public Protocol::ZData, public std::enable_shared_from_this<ChangingTable> {
public:
    /// How one kind of table is asked for and speaks.
    struct Kind {
        struct Line {
            const char *text, *tag;
        };
        /// Of the question what has changed.
        std::string (*address)();
        /// Where an answer names a file.
        const char* urlKey;
        /// Posted without payload when changes are in the table.
        std::string topic;
        Line badAnswer, noAnswer, badFile;
    };

    /// The last change that was asked for.
    int32_t targetVersion = 0;
    std::shared_ptr<PollingNetConfig> polling;

    void ParseJson(const std::string& jsonStr) override;
    /// Fetches the files from the last to the first, after those that are still on their way. One that fails
    /// is fetched again with the next poll, unless it has gone.
    void MergeNetTask(const std::vector<std::string>& urls, int32_t recordId);

protected:
    /// `kind` lives as long as the table.
    explicit ChangingTable(const Kind& kind) : m_kind(kind) {}

    virtual void TakeRow(uint64_t id, const engine::JsonData& row) = 0;
    virtual void OnDownloaded(const engine::JsonData& /*row*/) {}

private:
    friend class PollingNetConfig;

    struct File {
        std::string url;
        /// A file with a lower number is older.
        uint64_t number;
    };
    struct Files {
        std::vector<File> list;
        bool again = false;
    };

    void RetryFailed();
    void Fetch(Files files);
    static engine::Task<> Download(std::shared_ptr<ChangingTable> self);
    void TakeFile(const File& file, const std::string& body);

    const Kind& m_kind;
    std::vector<Files> m_waiting;
    std::vector<File> m_failed;
    engine::TaskHandle m_download;
    uint64_t m_lastNumber = 0;
    /// From which file a row came, so that an old one that arrives late can't win.
    std::unordered_map<uint64_t, uint64_t> m_sources;
};

/// Asks the business servers which rows of its table have changed.
class PollingNetConfig : public std::enable_shared_from_this<PollingNetConfig> {
public:
    /// `wait` in seconds between two questions.
    PollingNetConfig(ChangingTable& table, double wait);

    /// At once, and then for as long as this object lives.
    void StartPolling();
    /// Asks beside the usual times, unless that was done within the last 20 seconds.
    void SyncConfig();

private:
    static engine::Task<> Poll(std::weak_ptr<PollingNetConfig> self, double wait);
    void Ask() const;
    static void TakeAnswer(ChangingTable& table, const std::string& text);

    std::weak_ptr<ChangingTable> m_table;
    double m_wait;
    /// Of the last question by SyncConfig().
    double m_LastSyncTime;
};

using PollingNetTaskConfig = PollingNetConfig;
using PollingNetActivityConfig = PollingNetConfig;

}  // namespace Telvo::Zuzi::QEL::Config::Define::Task
