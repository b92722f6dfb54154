#include "engine/assets/AssetFile.h"

#include <condition_variable>
#include <filesystem>
#include <set>
#include <stdexcept>

#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/net/HttpStream.h"

namespace engine {

namespace {

/// Maximum time to wait for the response headers, and then for each piece of the body.
constexpr std::chrono::seconds Timeout(10);

bool IsRemote(const std::string& place) {
    return place.starts_with("http://") || place.starts_with("https://");
}

std::string LocalPath(const std::string& place) {
    return place.starts_with("file://") ? place.substr(7) : place;
}

/// Returns whether `path` is a regular file. Reading anything else, such as a pipe, could block forever.
bool IsFile(const std::string& path) {
    std::error_code absent;
    return std::filesystem::is_regular_file(path, absent);
}

/// A scoped lock for a path in the cache, so that two assets with the same file download it only once.
class CacheLock {
public:
    explicit CacheLock(const std::string& path) : m_path(path) {
        std::unique_lock lock(s_mutex);
        s_free.wait(lock, [&] { return !s_taken.contains(path); });
        s_taken.insert(path);
    }
    ~CacheLock() {
        std::lock_guard lock(s_mutex);
        s_taken.erase(m_path);
        s_free.notify_all();
    }

private:
    inline static std::mutex s_mutex;
    inline static std::condition_variable s_free;
    inline static std::set<std::string> s_taken;
    const std::string m_path;
};

}  // namespace

std::string AssetFile::CacheFolder() { return folders::Cache() + "/assets"; }

std::string AssetFile::CachePath(const std::string& url) const {
    return CacheFolder() + "/" + (m_sha256.empty() ? ToHex(engine::Sha256(url)) : m_sha256);
}

bool AssetFile::IsOnDevice() const {
    for (const std::string& place : m_places) {
        const std::string path = IsRemote(place) ? CachePath(place) : LocalPath(place);
        if (IsFile(path) && (m_size == 0 || files::Size(path) == m_size)) return true;
    }
    return false;
}

void AssetFile::VerifyContent(uint64_t size, const std::string& sha256) const {
    if (m_size != 0 && size != m_size) {
        throw std::runtime_error("its file has " + std::to_string(size) + " bytes instead of " +
                                 std::to_string(m_size));
    }
    if (!m_sha256.empty() && sha256 != m_sha256)
        throw std::runtime_error("its file doesn't match its checksum");
}

std::string AssetFile::ReadChecked(const std::string& path) const {
    std::string bytes = files::Read(path);
    VerifyContent(bytes.size(), m_sha256.empty() ? "" : ToHex(engine::Sha256(bytes)));
    return bytes;
}

std::optional<std::string> AssetFile::Read() const {
    std::string reason = "its file is missing";
    for (const std::string& place : m_places) {
        const bool remote = IsRemote(place);
        const std::string path = remote ? CachePath(place) : LocalPath(place);
        try {
            if (IsFile(path)) return ReadChecked(path);
        } catch (const std::exception& error) {
            reason = error.what();
            if (remote) files::Remove(path);
        }
        if (remote) return std::nullopt;
    }
    throw std::runtime_error(reason);
}

void AssetFile::Download() {
    for (const std::string& place : m_places) {
        if (IsRemote(place)) return void(DownloadToCache(place));
    }
    throw std::runtime_error("its file is missing");
}

std::string AssetFile::DownloadToCache(const std::string& url) {
    const std::string path = CachePath(url);
    const CacheLock lock(path);
    if (!files::Exists(path)) DownloadToFile(url, path);
    return path;
}

void AssetFile::DownloadToFile(const std::string& url, const std::string& path) {
    const auto stream = std::make_shared<HttpStream>(Timeout);
    {
        std::lock_guard lock(m_mutex);
        if (m_aborted) throw std::runtime_error("its download was cancelled");
        m_stream = stream;
    }
    const std::string part = path + ".part";
    try {
        files::Write(part, "");
        stream->Open({.url = url, .secureOnly = true});
        Hasher hasher(Hasher::Kind::Sha256);
        m_received = 0;
        std::string piece(64 << 10, '\0');
        while (const size_t count = stream->Read(piece.data(), piece.size())) {
            const std::string_view bytes(piece.data(), count);
            hasher.Add(bytes);
            files::Append(part, bytes);
            m_received += count;
            if (m_size != 0 && m_received > m_size) break;
        }
        VerifyContent(m_received, ToHex(hasher.Finish()));
        files::Rename(part, path);
    } catch (...) {
        files::Remove(part);
        throw;
    }
}

void AssetFile::Abort() {
    std::lock_guard lock(m_mutex);
    m_aborted = true;
    if (m_stream) m_stream->Abort();
}

void AssetFile::ClearCached() const {
    for (const std::string& place : m_places) {
        if (IsRemote(place)) files::Remove(CachePath(place));
    }
}

}  // namespace engine
