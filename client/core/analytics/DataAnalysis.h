#pragma once

#include <string>
#include <thread>

#include "client/core/analytics/DataCacheWriter.h"
#include "client/core/analytics/DataCommon.h"
#include "client/core/analytics/DataConfig.h"
#include "client/core/analytics/DataRecord.h"
#include "client/core/analytics/DataUploader.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Records usage reports and sends them to the analytics server, which also tells the client which reports it
/// wants.
///
///     DataAnalysis::Get().Record("001001", "4", DataSource::LOGID_1094135);   // sent with the next upload
///     DataAnalysis::Get().UploadImmediately(table, DataSource::LOGID_1094136);
///
/// A thread writes the records to files, one for each DataSource. The files are uploaded about every half
/// hour. Report.h has the reports that the client itself sends. Main thread only.
class DataAnalysis {
public:
    DataAnalysis();
    ~DataAnalysis() { StopAnalysis(); }
    /// Returns the instance that the client uses.
    static DataAnalysis& Get();

    /// Asks the analytics server which reports it wants, with a timeout of 5 seconds. Then starts to record
    /// and upload reports. Does nothing if recording has started already.
    engine::Task<> StartAnalysis(std::string tenantName);
    void StopAnalysis();
    bool isServiceStart() const { return thread.joinable(); }

    /// Records a value for the next upload. Does nothing if the analytics server doesn't want reports about
    /// `source`. Numbers are stored as text, tables and arrays unchanged.
    void Record(const std::string& key, const engine::JsonData& value, DataSource source);
    void Record(const engine::JsonData& value, DataSource source);
    /// Sends a report now, even if the analytics server doesn't want reports about `source`. The request has
    /// started when this returns, so the report is sent even if the client is paused right afterwards.
    void UploadImmediately(const engine::JsonData& table, DataSource source);
    /// Sends the daily report about the device, if this is the account's first login today.
    void UploadDailyData();
    /// Returns whether this is the account's first login today. Always false if the analytics server doesn't
    /// want the daily report.
    bool CheckFirstLogin() const;

    /// Returns a random id of this run of the client: 32 hexadecimal digits.
    const std::string& UUID() const { return _uuid; }
    /// Returns the current time, in milliseconds since 1970 UTC.
    static int64_t currentTime();

    DataConfig dataConfig;
    DataCommon dataCommon;
    DataCacheWriter cacheWriter;
    DataRecord dataRecord{dataCommon, cacheWriter};
    DataUploader dataUploader{dataConfig, dataCommon, cacheWriter, dataRecord};

    // Downloaded modules that know when the account last logged in can set the next two. The client itself
    // doesn't set them.
    /// Time of the account's last login, counted from 1970: in seconds if it has ten digits, otherwise in
    /// milliseconds.
    std::string last_login_time;
    bool is_first_login = false;

private:
    std::string _uuid;
    std::jthread thread;
    engine::TaskHandle m_uploads;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
