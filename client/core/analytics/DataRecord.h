#pragma once

#include <span>
#include <string>

#include "client/core/analytics/DataSource.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::MetaCore {

class DataCacheWriter;
struct DataCommon;

/// Converts usage reports to JSON: to lines for DataCacheWriter's files, and to request bodies for the
/// analytics server.
class DataRecord {
public:
    DataRecord(DataCommon& common, DataCacheWriter& writer) : common(common), writer(writer) {}

    void Record(const std::string& key, const engine::JsonData& value, DataSource source) const;
    void Record(const engine::JsonData& value, DataSource source) const;
    // The next two return the line that stores `value` in a file. They return an empty text if a value of
    // this type can't be recorded.
    static std::string Parse(const std::string& key, const engine::JsonData& value);
    static std::string Parse(const engine::JsonData& value);

    // The next three return the body of a request to the analytics server.
    /// `table`: the only record in the request.
    std::string GetUploadImmediatelyData(const engine::JsonData& table, DataSource source) const;
    std::string GetRecordDailyData() const;
    /// `lines`: lines from the file for `source`. Damaged lines are replaced by null.
    std::string GetRecordData(DataSource source, std::span<const std::string> lines) const;

    /// Returns the first three parts of the application's version: "2.3.1" for "2.3.1.4567".
    static std::string GetThreeDigitsAppVersion();

private:
    void WriteData(std::string json, DataSource source) const;
    std::string Body(DataSource source, engine::JsonData records) const;
    engine::JsonData RecordHeader() const;
    engine::JsonData RecordDaily() const;

    DataCommon& common;
    DataCacheWriter& writer;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
