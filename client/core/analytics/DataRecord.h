#pragma once

#include <span>
#include <string>

#include "client/core/analytics/DataSource.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::MetaCore {

class DataCacheWriter;
struct DataCommon;

/// How records look in their files, and what the collector gets.
class DataRecord {
public:
    DataRecord(DataCommon& common, DataCacheWriter& writer) : common(common), writer(writer) {}

    void Record(const std::string& key, const engine::JsonData& value, DataSource source) const;
    void Record(const engine::JsonData& value, DataSource source) const;
    // The line for a value; empty for a kind that can't be recorded.
    static std::string Parse(const std::string& key, const engine::JsonData& value);
    static std::string Parse(const engine::JsonData& value);

    // What is posted.
    std::string GetUploadImmediatelyData(const engine::JsonData& table, DataSource source) const;
    std::string GetRecordDailyData() const;
    /// Of lines from the source's file. One that is damaged becomes null.
    std::string GetRecordData(DataSource source, std::span<const std::string> lines) const;

    /// "2.3.1" of "2.3.1.4567".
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
