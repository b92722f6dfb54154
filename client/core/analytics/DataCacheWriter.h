#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <set>
#include <stop_token>
#include <string>
#include <vector>

#include "client/core/analytics/DataSource.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// One record on its way to its source's file.
struct DataPoint {
    DataSource source{};
    /// JSON on one line.
    std::string value;
};

/// The files in which records wait for the next upload: one for each source, one line for each record. From
/// any thread.
class DataCacheWriter {
public:
    void Write(DataPoint point);
    /// Writes what comes, ten lines a second at most.
    void Run(std::stop_token stop);

    static std::string GetCacheFilePath(DataSource source);
    static std::vector<std::string> GetCacheData(DataSource source);
    /// From here on new records wait until DeleteLocalCache().
    void StopWriteCache(DataSource source);
    /// `kept`: the lines that stay after all.
    void DeleteLocalCache(DataSource source, const std::vector<std::string>& kept = {});
    /// Those whose upload was broken off.
    void ContinueAll();

private:
    std::deque<DataPoint>::iterator FindWritable();

    std::mutex m_lock;
    std::condition_variable_any m_changed;
    std::deque<DataPoint> caches;
    std::set<DataSource> m_closed;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
