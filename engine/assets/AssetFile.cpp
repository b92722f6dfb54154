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

bool IsRemote(const std::string& location) {
    return location.starts_with("http://") || location.starts_with("https://");
}

/// Returns the path of a location that isn't on a server.
std::string LocalPath(const std::string& location) {
    constexpr std::string_view FileScheme = "file://";
    return location.starts_with(FileScheme) ? location.substr(FileScheme.size()) : location;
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

/// Returns the path of the copy that was downloaded from `url`, or will be.
std::string AssetFile::CachePath(const std::string& url) const {
    // Files with the same checksum share one copy, whatever their address is.
    const std::string name = m_sha256.empty() ? ToHex(engine::Sha256(url)) : m_sha256;
    return CacheFolder() + "/" + name;
}

bool AssetFile::IsOnDevice() const {
    for (const std::string& location : m_locations) {
        const std::string path = IsRemote(location) ? CachePath(location) : LocalPath(location);
        if (!IsFile(path)) continue;
        const bool hasRightSize = m_size == 0 || files::Size(path) == m_size;
        if (hasRightSize) return true;
    }
    return false;
}

/// Throws if the size or the checksum differs from the one in the catalog.
void AssetFile::VerifyContent(uint64_t size, const std::string& sha256) const {
    if (m_size != 0 && size != m_size) {
        throw std::runtime_error("its file has " + std::to_string(size) + " bytes instead of " +
                                 std::to_string(m_size));
    }
    if (!m_sha256.empty() && sha256 != m_sha256)
        throw std::runtime_error("its file doesn't match its checksum");
}

/// Reads a file. Throws if its size or its checksum is wrong.
std::string AssetFile::ReadChecked(const std::string& path) const {
    std::string bytes = files::Read(path);
    // Don't spend time on the checksum if there is none to compare it with.
    const std::string sha256 = m_sha256.empty() ? "" : ToHex(engine::Sha256(bytes));
    VerifyContent(bytes.size(), sha256);
    return bytes;
}

std::optional<std::string> AssetFile::Read() const {
    std::string reason = "its file is missing";
    for (const std::string& location : m_locations) {
        const bool isRemote = IsRemote(location);
        const std::string path = isRemote ? CachePath(location) : LocalPath(location);
        try {
            if (IsFile(path)) return ReadChecked(path);
        } catch (const std::exception& error) {
            reason = error.what();
            // Remove the damaged copy from the cache, so that the file is downloaded again.
            if (isRemote) files::Remove(path);
        }
        // There is no valid copy yet. Download the file from here, instead of trying later locations.
        if (isRemote) return std::nullopt;
    }
    throw std::runtime_error(reason);
}

void AssetFile::Download() {
    for (const std::string& location : m_locations) {
        if (IsRemote(location)) {
            DownloadIfNotCached(location);
            return;
        }
    }
    throw std::runtime_error("its file is missing");
}

void AssetFile::DownloadIfNotCached(const std::string& url) {
    const std::string path = CachePath(url);
    const CacheLock lock(path);
    if (!files::Exists(path)) DownloadToFile(url, path);
}

/// Downloads `url` to the file `path`. Throws if that fails or the content is wrong; then there is no file.
void AssetFile::DownloadToFile(const std::string& url, const std::string& path) {
    const auto stream = std::make_shared<HttpStream>(Timeout);
    {
        std::lock_guard lock(m_mutex);
        if (m_aborted) throw std::runtime_error("its download was cancelled");
        m_stream = stream;  // for Abort()
    }

    // The file gets its final name only when it's complete and verified.
    const std::string unfinished = path + ".part";
    try {
        // Create the file, or empty one that is left from an interrupted download.
        files::Write(unfinished, "");
        stream->Open({.url = url, .secureOnly = true});
        ReceiveFile(*stream, unfinished);
        files::Rename(unfinished, path);
    } catch (...) {
        files::Remove(unfinished);
        throw;
    }
}

/// Appends the body of `stream` to a file. Throws if its size or checksum is wrong.
void AssetFile::ReceiveFile(HttpStream& stream, const std::string& path) {
    Hasher hasher(Hasher::Kind::Sha256);
    m_received = 0;
    constexpr size_t BufferSize = 64 << 10;
    std::string buffer(BufferSize, '\0');
    while (const size_t count = stream.Read(buffer.data(), buffer.size())) {
        const std::string_view bytes(buffer.data(), count);
        hasher.Add(bytes);
        files::Append(path, bytes);
        m_received += count;

        // Don't receive the rest of a file that is too long. VerifyContent() then throws.
        const bool isTooLong = m_size != 0 && m_received > m_size;
        if (isTooLong) break;
    }
    VerifyContent(m_received, ToHex(hasher.Finish()));
}

void AssetFile::Abort() {
    std::lock_guard lock(m_mutex);
    m_aborted = true;
    if (m_stream) m_stream->Abort();
}

void AssetFile::ClearCached() const {
    for (const std::string& location : m_locations) {
        if (IsRemote(location)) files::Remove(CachePath(location));
    }
}

}  // namespace engine
