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

/// Brings records to the collector: now and then those that wait in files, one post after the other, and at
/// once what can't wait. Main thread only.
class DataUploader {
public:
    DataUploader(const DataConfig& config, DataCommon& common, DataCacheWriter& writer,
                 const DataRecord& record)
        : config(config), common(common), writer(writer), record(record) {}

    /// Learns which sources are on, and drops what waits of the others.
    void InitUploader();
    /// Uploads whenever it's time, for good.
    engine::Task<> Run();

    /// Has 5 seconds.
    static engine::Task<engine::HttpAnswer> Post(std::string url, std::string body);
    /// Nobody hears how it went.
    void UploadImmediately(const engine::JsonData& table, DataSource source);
    void UploadDaily();

    /// For as long as somebody holds it, something is on its way.
    std::shared_ptr<void> UnderWay() const { return m_underWay; }
    bool Idle() const { return m_underWay.use_count() == 1; }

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
    /// Milliseconds since 1970.
    int64_t lastUploadTime = 0;
    const std::shared_ptr<int> m_underWay = std::make_shared<int>();
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
