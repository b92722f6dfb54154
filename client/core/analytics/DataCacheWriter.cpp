#include "client/core/analytics/DataCacheWriter.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void DataCacheWriter::Write(DataPoint point) {
    std::lock_guard lock(m_lock);
    caches.push_back(std::move(point));
    m_changed.notify_all();
}

std::deque<DataPoint>::iterator DataCacheWriter::FindWritable() {
    return std::ranges::find_if(caches,
                                [this](const DataPoint& point) { return !m_paused.contains(point.source); });
}

void DataCacheWriter::Run(std::stop_token stop) {
    std::unique_lock lock(m_lock);
    while (m_changed.wait(lock, stop, [this] { return FindWritable() != caches.end(); })) {
        const auto next = FindWritable();
        const DataPoint point = std::move(*next);
        caches.erase(next);
        engine::CatchAndLog("Usage reports", [&] {
            engine::files::Append(GetCacheFilePath(point.source), point.value + "\n");
        });
        m_changed.wait_for(lock, stop, std::chrono::milliseconds(100), [] { return false; });
    }
}

std::string DataCacheWriter::GetCacheFilePath(DataSource source) {
    return engine::Format("{0}/cache/LOGID_{1}.xr", engine::folders::Persistent(), source);
}

std::vector<std::string> DataCacheWriter::GetCacheData(DataSource source) {
    const std::string path = GetCacheFilePath(source);
    if (!engine::files::Exists(path)) return {};
    std::vector<std::string> lines = engine::Split(engine::files::Read(path), "\n");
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
    m_paused.erase(source);
    m_changed.notify_all();
}

void DataCacheWriter::ResumeWriting() {
    std::lock_guard lock(m_lock);
    m_paused.clear();
    m_changed.notify_all();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
