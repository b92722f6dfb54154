#include "client/core/analytics/DataCacheWriter.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void DataCacheWriter::Write(DataPoint point) {
    std::lock_guard lock(m_lock);
    m_queue.push_back(std::move(point));
    m_changed.notify_all();
}

/// Returns the oldest record whose source isn't paused, or the end of the queue.
std::deque<DataPoint>::iterator DataCacheWriter::FindWritable() {
    return std::ranges::find_if(m_queue,
                                [this](const DataPoint& point) { return !m_paused.contains(point.source); });
}

void DataCacheWriter::Run(std::stop_token stop) {
    const auto hasWritable = [this] { return FindWritable() != m_queue.end(); };
    std::unique_lock lock(m_lock);
    // wait() returns true as soon as there is a record to write. It only returns false if there is none after
    // a stop request.
    while (m_changed.wait(lock, stop, hasWritable)) {
        const auto next = FindWritable();
        const DataPoint point = std::move(*next);
        m_queue.erase(next);

        // Keep the lock while writing: once StopWriteCache() has returned, the file must not change.
        engine::CatchAndLog("Usage reports", [&] {
            engine::files::Append(GetCacheFilePath(point.source), point.value + "\n");
        });

        // Pause, to write at most ten records per second. Only a stop request ends the pause early.
        const auto neverReady = [] { return false; };
        m_changed.wait_for(lock, stop, std::chrono::milliseconds(100), neverReady);
    }
}

std::string DataCacheWriter::GetCacheFilePath(DataSource source) {
    return engine::Format("{0}/cache/LOGID_{1}.xr", engine::folders::Persistent(), source);
}

std::vector<std::string> DataCacheWriter::GetCacheData(DataSource source) {
    const std::string path = GetCacheFilePath(source);
    if (!engine::files::Exists(path)) return {};
    std::vector<std::string> lines = engine::Split(engine::files::Read(path), "\n");
    // Each record ends with a line break, so there's an empty text after the last one.
    std::erase(lines, "");
    return lines;
}

void DataCacheWriter::StopWriteCache(DataSource source) {
    std::lock_guard lock(m_lock);
    m_paused.insert(source);
}

void DataCacheWriter::DeleteLocalCache(DataSource source, const std::vector<std::string>& kept) {
    std::lock_guard lock(m_lock);
    if (kept.empty())
        engine::files::Remove(GetCacheFilePath(source));
    else
        engine::files::Write(GetCacheFilePath(source), engine::Join(kept, "\n") + "\n");

    // Let Run() write the records that StopWriteCache() has kept in memory.
    m_paused.erase(source);
    m_changed.notify_all();
}

void DataCacheWriter::ResumeWriting() {
    std::lock_guard lock(m_lock);
    m_paused.clear();
    m_changed.notify_all();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
