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

/// A record of a usage report that waits to be written to the file for its `source`.
struct DataPoint {
    DataSource source{};
    /// The record as one line of JSON.
    std::string value;
};

/// Stores the records of usage reports in files until the next upload. Each DataSource has its own file, with
/// one line per record. Thread-safe.
class DataCacheWriter {
public:
    /// Queues a record. Run() then writes it to its file.
    void Write(DataPoint point);
    /// Writes the queued records to their files, at most ten per second. Blocks until `stop` is requested,
    /// then writes the remaining records at once and returns.
    void Run(std::stop_token stop);

    static std::string GetCacheFilePath(DataSource source);
    /// Returns the records in the source's file.
    static std::vector<std::string> GetCacheData(DataSource source);
    /// Keeps new records of this source in memory instead of writing them to its file, until
    /// DeleteLocalCache() or ResumeWriting() is called.
    void StopWriteCache(DataSource source);
    /// Deletes the records in the source's file, except for the lines `kept`. Then resumes writing new
    /// records of this source.
    void DeleteLocalCache(DataSource source, const std::vector<std::string>& kept = {});
    /// Ends the effect of StopWriteCache() for all sources. Call this after an upload was interrupted.
    void ResumeWriting();

private:
    std::deque<DataPoint>::iterator FindWritable();

    std::mutex m_lock;
    /// Wakes up Run() when there may be a record to write.
    std::condition_variable_any m_changed;
    /// The records that aren't in a file yet, the oldest one first.
    std::deque<DataPoint> m_queue;
    /// The sources whose records stay in `m_queue`, see StopWriteCache().
    std::set<DataSource> m_paused;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
