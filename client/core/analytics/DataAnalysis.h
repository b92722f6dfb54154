#pragma once

#include <string>
#include <thread>

#include "client/core/analytics/DataCacheWriter.h"
#include "client/core/analytics/DataCommon.h"
#include "client/core/analytics/DataConfig.h"
#include "client/core/analytics/DataRecord.h"
#include "client/core/analytics/DataUploader.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Usage reports: who wants which, and their way to the collector.
///
///     DataAnalysis::Get().Record("001001", "4", DataSource::LOGID_1094135);   // with the next upload
///     DataAnalysis::Get().UploadImmediately(table, DataSource::LOGID_1094136);
///
/// Records wait in files, one for each source, that a thread writes and the uploader sends every half hour or
/// so. The fixed reports of the client are in Report.h. Main thread only.
class DataAnalysis {
public:
    DataAnalysis();
    ~DataAnalysis() { StopAnalysis(); }
    /// The client's one.
    static DataAnalysis& Get();

    /// Asks the collector what it wants, for 5 seconds at most, and begins. Nothing when it's running.
    engine::Task<> StartAnalysis(std::string tenantName);
    void StopAnalysis();
    bool isServiceStart() const { return thread.joinable(); }

    /// Dropped while the source's switch is off. Numbers are kept as text, tables and arrays as they are.
    void Record(const std::string& key, const engine::JsonData& value, DataSource source);
    void Record(const engine::JsonData& value, DataSource source);
    /// Whatever the switch says; on its way when the call returns, so that it leaves a paused client too.
    void UploadImmediately(const engine::JsonData& table, DataSource source);
    /// The facts of the device, unless they were sent today.
    void UploadDailyData();
    bool CheckFirstLogin() const;

    /// Of this run: 32 hexadecimal digits.
    const std::string& UUID() const { return _uuid; }
    /// Milliseconds since 1970 in UTC.
    static int64_t currentTime();

    DataConfig dataConfig;
    DataCommon dataCommon;
    DataCacheWriter cacheWriter;
    DataRecord dataRecord{dataCommon, cacheWriter};
    DataUploader dataUploader{dataConfig, dataCommon, cacheWriter, dataRecord};

    // For session modules, which know when the account was last here.
    /// In seconds or, with more than ten digits, in milliseconds.
    std::string last_login_time;
    bool is_first_login = false;

private:
    std::string _uuid;
    std::jthread thread;
    engine::TaskHandle m_uploads;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
