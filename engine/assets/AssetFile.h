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

/// One file of an asset: wherever it is, only bytes that match the catalog come out. Downloads are kept in
/// the cache. All functions may run on any thread.
class AssetFile {
public:
    AssetFile(std::string name, std::vector<std::string> places, uint64_t size, std::string sha256)
        : m_name(std::move(name)), m_places(std::move(places)), m_size(size), m_sha256(std::move(sha256)) {}

    /// Where its catalog says that it is. One with this name and the same checksum is the same file.
    const std::string& Name() const { return m_name; }

    const std::string& FirstPlace() const { return m_places.front(); }
    const std::string& Sha256() const { return m_sha256; }
    /// 0 when the catalog doesn't say.
    uint64_t Size() const { return m_size; }

    /// Whether nothing has to be downloaded.
    bool OnDevice() const;
    /// The bytes of the first copy that matches; none when it has to be downloaded first. Throws when there
    /// is no such copy anywhere.
    std::optional<std::string> Read() const;
    /// Brings it into the cache. Throws when that fails.
    void Download();
    /// Ends a running download, and lets no other begin.
    void Abort();
    /// Bytes downloaded so far.
    uint64_t Received() const { return m_received; }

    /// Deletes the downloaded copy.
    void ClearCached() const;
    static std::string CacheFolder();

private:
    std::string CachePath(const std::string& url) const;
    /// Brings one address into the cache and returns the path there.
    std::string Fetch(const std::string& url);
    void Stream(const std::string& url, const std::string& path);
    void Check(uint64_t size, const std::string& sha256) const;
    std::string ReadChecked(const std::string& path) const;

    const std::string m_name;
    const std::vector<std::string> m_places;
    const uint64_t m_size;
    const std::string m_sha256;
    std::atomic<uint64_t> m_received{0};
    std::mutex m_mutex;
    std::shared_ptr<HttpStream> m_stream;
    bool m_aborted = false;
};

}  // namespace engine
