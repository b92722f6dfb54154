#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "engine/net/Http.h"

struct curl_slist;

namespace engine {

class Transfer;

/// The libcurl side of a Transfer, used on the transfer thread: sends the request, follows redirects and
/// receives the response.
class CurlTransfer {
public:
    explicit CurlTransfer(std::shared_ptr<Transfer> transfer);
    ~CurlTransfer();

    /// Returns libcurl's easy handle. Its private pointer (CURLINFO_PRIVATE) leads back to this object.
    void* Handle() const { return m_easy; }
    Transfer& SharedState() const { return *m_transfer; }
    /// Handles the end of one request; `result` is its CURLcode. Returns true if the handle is ready for
    /// another request (a redirect or a retry), and false if the transfer has ended.
    bool ContinueAfter(int result);

private:
    static size_t OnHeader(char* data, size_t, size_t size, void* self);
    static size_t OnBody(char* data, size_t, size_t size, void* self);

    void PrepareHandle();
    void PrepareRequest();
    void ReadResponseHead();
    /// Prepares the request to the redirect's target. Returns false if the redirect can't be followed.
    bool FollowRedirect();

    const std::shared_ptr<Transfer> m_transfer;
    void* const m_easy;
    curl_slist* m_lines = nullptr;
    std::chrono::steady_clock::time_point m_deadline;

    /// The members up to `m_received` belong to the current request. Each redirect starts a new request.
    std::string m_method, m_url;
    HttpHeaders m_headers;
    bool m_withBody = true;
    long m_status = 0;
    uint64_t m_received = 0;

    bool m_isFile = false;
    bool m_anyAddress = false;
    bool m_unpacks = true;
    bool m_redirected = false;
    bool m_tooLarge = false;
    int m_redirects = 0;
};

}  // namespace engine
