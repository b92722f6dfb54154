#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/core/analytics/DataSource.h"
#include "engine/base/JsonData.h"
#include "engine/net/Http.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaCore {

class DataCacheWriter;
class DataConfig;
class DataRecord;
struct DataCommon;

/// Sends usage reports to the analytics server. Recorded reports are uploaded at regular intervals, in one
/// request after the other. Urgent reports are sent immediately. Main thread only.
class DataUploader {
public:
    DataUploader(const DataConfig& config, DataCommon& common, DataCacheWriter& writer,
                 const DataRecord& record)
        : config(config), common(common), writer(writer), record(record) {}

    /// Prepares the uploads: finds out which sources the analytics server wants, and deletes the recorded
    /// reports of all others.
    void InitUploader();
    /// Uploads the recorded reports at regular intervals. Never ends by itself.
    engine::Task<> Run();

    /// Posts JSON, with a timeout of 5 seconds.
    static engine::Task<engine::HttpAnswer> Post(std::string url, std::string body);
    /// Sends a report now. If that fails, the report is lost, and the caller isn't told.
    void UploadImmediately(const engine::JsonData& table, DataSource source);
    void UploadDaily();

    /// Returns a token to hold while a report is being sent: IsIdle() is false as long as a copy of it
    /// exists.
    std::shared_ptr<void> BusyToken() const { return m_busyToken; }
    bool IsIdle() const { return m_busyToken.use_count() == 1; }

private:
    engine::Task<> UploadData();
    engine::Task<> UploadSource(DataSource source);
    void Upload(std::string body);
    static int64_t GetLastUploadTime();
    void RecordUploadTime();

    const DataConfig& config;
    DataCommon& common;
    DataCacheWriter& writer;
    const DataRecord& record;

    std::vector<DataSource> sources;
    /// Time of the last upload, or of the last attempt if that failed, in milliseconds since 1970.
    int64_t lastUploadTime = 0;
    /// Milliseconds from `lastUploadTime` to the next upload: DataConfig::uploadTimeSpace, or five minutes if
    /// there was no network or if the upload ended with an exception.
    int64_t m_uploadInterval = 0;
    const std::shared_ptr<int> m_busyToken = std::make_shared<int>();
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
