#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/config/ZData.h"
#include "engine/base/JsonData.h"
#include "engine/scene/Task.h"

namespace engine {
class HttpRequest;
}

namespace Telvo::Zuzi::QEL::Config::Define::Task {

class PollingNetConfig;

/// A table whose rows the servers can change while the client runs. Each change is a file of complete rows,
/// which replace the rows with the same ids. Rows are never removed.
///
/// Create tables with std::make_shared. ParseJson() starts polling for changes, which ends when the table is
/// destroyed.
class ChangingTable : public Protocol::ZData, public std::enable_shared_from_this<ChangingTable> {
public:
    /// Settings of one kind of table, such as tasks or activities: the request for changes, the topic and the
    /// log lines.
    struct Kind {
        /// A log line. `tag` names its source; empty for none.
        struct Line {
            const char *text, *tag;
        };
        /// Returns the URL of the request that asks for changes.
        std::string (*address)();
        /// JSON key under which the response has the URL of each file of changes.
        const char* urlKey;
        /// Message bus topic that is posted, without payload, after changes have been processed.
        std::string topic;
        /// Logged, with the error's text at the end, if the response can't be read or the request has failed.
        Line badAnswer, noAnswer;
        /// Logged if a file of changes can't be downloaded or read.
        Line badFile;
    };

    /// Record id of the last change that the server has reported. The next poll asks only for later changes.
    int32_t targetVersion = 0;
    std::shared_ptr<PollingNetConfig> polling;

    void ParseJson(const std::string& jsonStr) override;
    /// Downloads the files in `urls` and merges their rows into the table. Begins with the last file, which
    /// is the oldest. Waits until the files of earlier calls have been downloaded. If a download fails, the
    /// next poll repeats it, unless the server has refused the request. `recordId`: record id of the newest
    /// change in these files.
    void MergeNetTask(const std::vector<std::string>& urls, int32_t recordId);

protected:
    /// `kind` must be a static object, since callbacks use it even after the table has been destroyed.
    explicit ChangingTable(const Kind& kind) : m_kind(kind) {}

    /// Adds a row, or replaces the one with the same id.
    virtual void SetRow(uint64_t id, const engine::JsonData& row) = 0;
    /// Logs a row from a file of changes before SetRow() gets it. By default, rows aren't logged.
    virtual void LogDownloadedRow(const engine::JsonData& /*row*/) {}

private:
    friend class PollingNetConfig;

    struct File {
        std::string url;
        /// A file with a lower number is older.
        uint64_t number;
    };
    /// Files to download in one go, from the oldest to the newest.
    struct Batch {
        std::vector<File> files;
        /// Whether the files have been tried before, but their download has failed.
        bool isRetry = false;
    };

    void RetryFailed();
    void QueueDownload(Batch batch);
    static engine::Task<> Download(std::shared_ptr<ChangingTable> self);
    bool MergeDownload(const File& file, const engine::HttpRequest* request);
    bool TryMerge(const File& file, const std::string& body);
    void MergeFile(const File& file, const std::string& body);

    const Kind& m_kind;
    /// What Download() still has to download.
    std::vector<Batch> m_batches;
    /// Files for RetryFailed().
    std::vector<File> m_failedFiles;
    engine::TaskHandle m_download;
    uint64_t m_lastFileNumber = 0;
    /// The number of the file that each row came from, by row id. Prevents an older file that arrives late
    /// from replacing newer rows.
    std::unordered_map<uint64_t, uint64_t> m_fileNumbers;
};

/// Polls the back end for rows of a table that have changed.
class PollingNetConfig : public std::enable_shared_from_this<PollingNetConfig> {
public:
    PollingNetConfig(ChangingTable& table, double secondsBetweenRequests);

    /// Requests the latest changes to the table now, and then at regular intervals until this object is
    /// destroyed.
    void StartPolling();
    /// Requests the latest changes to the table now, in addition to the regular requests. Does nothing if the
    /// previous SyncConfig() request was sent less than 20 seconds ago.
    void SyncConfig();

private:
    static engine::Task<> Poll(std::weak_ptr<PollingNetConfig> self, double secondsBetweenRequests);
    static bool PollOnce(const std::weak_ptr<PollingNetConfig>& self);
    void RequestChanges() const;
    static void HandleResponse(ChangingTable& table, const std::string& text);

    std::weak_ptr<ChangingTable> m_table;
    double m_secondsBetweenRequests;
    /// Game time of the last request by SyncConfig(), in seconds.
    double m_LastSyncTime;
};

using PollingNetTaskConfig = PollingNetConfig;
using PollingNetActivityConfig = PollingNetConfig;

}  // namespace Telvo::Zuzi::QEL::Config::Define::Task
