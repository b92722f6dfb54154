#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace engine {

class HttpStream;

/// The file of an asset, on the device or on a server. Read() returns only bytes that match the size and
/// checksum in the catalog. Downloaded files are kept in a cache. Thread-safe.
class AssetFile {
public:
    AssetFile(std::string name, std::vector<std::string> locations, uint64_t size, std::string sha256)
        : m_name(std::move(name)),
          m_locations(std::move(locations)),
          m_size(size),
          m_sha256(std::move(sha256)) {}

    /// Returns a name that identifies the file, usually its location according to the catalog. Files with the
    /// same name and checksum count as the same file.
    const std::string& Name() const { return m_name; }

    const std::string& FirstLocation() const { return m_locations.front(); }
    const std::string& Sha256() const { return m_sha256; }
    /// Returns the file's size in bytes, or 0 if the catalog doesn't give the size.
    uint64_t Size() const { return m_size; }

    /// Returns whether the file can be read without a download. Checks its size, but not its checksum, which
    /// would take longer.
    bool IsOnDevice() const;
    /// Returns the file's content from the first location where its size and checksum are right. Returns
    /// `std::nullopt` if the file has to be downloaded first. Throws if there is no valid copy and no address
    /// to download it from.
    std::optional<std::string> Read() const;
    /// Downloads the file from its first remote location into the cache, unless it's already there. Blocks;
    /// throws if that fails.
    void Download();
    /// Aborts a running download and prevents new ones.
    void Abort();
    /// Returns the number of bytes downloaded so far.
    uint64_t DownloadedSize() const { return m_received; }

    /// Deletes the downloaded copy.
    void ClearCached() const;
    static std::string CacheFolder();

private:
    std::string CachePath(const std::string& url) const;
    void DownloadIfNotCached(const std::string& url);
    void DownloadToFile(const std::string& url, const std::string& path);
    void ReceiveFile(HttpStream& stream, const std::string& path);
    void VerifyContent(uint64_t size, const std::string& sha256) const;
    std::string ReadChecked(const std::string& path) const;

    const std::string m_name;
    const std::vector<std::string> m_locations;
    const uint64_t m_size;
    const std::string m_sha256;
    std::atomic<uint64_t> m_received{0};
    /// Protects `m_stream` and `m_aborted`.
    std::mutex m_mutex;
    /// The last download, for Abort().
    std::shared_ptr<HttpStream> m_stream;
    bool m_aborted = false;
};

}  // namespace engine
