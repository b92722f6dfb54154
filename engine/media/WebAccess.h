#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "engine/net/Url.h"

struct AVIOContext;

namespace engine {

class HttpStream;

/// A segment of a playlist: where it begins in its file, and how to decrypt it.
struct PlaylistSegment {
    /// Offset in bytes at which the segment begins in its file.
    int64_t start = 0;
    /// Key and initialization vector for AES-128-CBC, as hexadecimal digits. Empty if nothing is encrypted.
    std::string key, vector;
};

/// Lets FFmpeg read films from the web over the client's own connections, which check certificates. Opens
/// only http and https addresses, since a playlist may contain any address, even that of a local file.
class WebAccess {
public:
    explicit WebAccess(std::chrono::milliseconds timeout, AddressCheck check = {})
        : m_timeout(timeout), m_check(std::move(check)) {}

    static bool IsWeb(std::string_view address);
    /// Opens an address and blocks until the server responds. Returns null if that fails. Pass the result to
    /// Close().
    AVIOContext* Open(const std::string& address, const PlaylistSegment& segment = {});
    static void Close(AVIOContext* file);

    /// Limits how many bytes may be read from now on, and for how long. `std::nullopt` means no limit. When a
    /// limit is reached, reading fails.
    void LimitReading(std::optional<int64_t> bytes, std::optional<std::chrono::seconds> time = {});
    /// Aborts all blocked reads, and makes later ones fail. Can be called from any thread.
    void Abort();
    /// Returns true if a request or a read has failed since the last call of ResetFailed().
    bool Failed() const { return m_failed; }
    void ResetFailed() { m_failed = false; }

private:
    class File;
    bool IsLimitReached() const;

    const std::chrono::milliseconds m_timeout;
    const AddressCheck m_check;
    std::atomic<bool> m_failed{false};
    /// `m_bytesLeft`: number of bytes that may still be read. `m_deadline`: time at which reading must end.
    /// `std::nullopt` if there is no limit.
    std::optional<int64_t> m_bytesLeft;
    std::optional<std::chrono::steady_clock::time_point> m_deadline;
    std::mutex m_mutex;
    bool m_aborted = false;
    std::vector<HttpStream*> m_streams;
};

}  // namespace engine
