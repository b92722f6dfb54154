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

/// How a playlist wants one of its parts to be read.
struct WebPart {
    /// Where in its file it begins.
    int64_t start = 0;
    /// Of AES-128 with chained blocks, as hexadecimal digits; empty when nothing is encrypted.
    std::string key, vector;
};

/// What one film reads from the web, for FFmpeg: by the client's own connections, with their checks of
/// certificates. The addresses may come from a playlist; nothing but the web can be reached.
class WebAccess {
public:
    explicit WebAccess(std::chrono::milliseconds patience, AddressCheck check = {})
        : m_patience(patience), m_check(std::move(check)) {}

    static bool IsWeb(std::string_view address);
    /// Blocks until the server answers. None when it doesn't, or not with a file.
    AVIOContext* Open(const std::string& address, const WebPart& part = {});
    static void Close(AVIOContext* file);

    /// What may be read from here on, and for how long; none is as much as there is. Beyond that it fails.
    void Limit(std::optional<int64_t> bytes, std::optional<std::chrono::seconds> time = {});
    /// Ends what is blocked, and all that comes later. From any thread.
    void End();
    /// A server went silent, or a connection broke, since Forget().
    bool Failed() const { return m_failed; }
    void Forget() { m_failed = false; }

private:
    class File;
    bool Exhausted() const;

    const std::chrono::milliseconds m_patience;
    const AddressCheck m_check;
    std::atomic<bool> m_failed{false};
    /// Of what Limit() has allowed.
    std::optional<int64_t> m_left;
    std::optional<std::chrono::steady_clock::time_point> m_until;
    std::mutex m_mutex;
    bool m_ended = false;
    std::vector<HttpStream*> m_streams;
};

}  // namespace engine
