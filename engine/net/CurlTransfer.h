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
    void SetAddress();
    void SetConnectionOptions();
    void SetTimeouts();
    void SetCertificateAuthorities();
    void SetMethodAndBody();
    void SetHeaders();

    void ReadResponseHead();
    bool PrepareRetry(int result);
    bool FollowRedirect();

    const std::shared_ptr<Transfer> m_transfer;
    void* const m_easy;
    /// The header lines of the current request. libcurl keeps a pointer to them.
    curl_slist* m_headerLines = nullptr;
    /// Time at which the whole transfer has to be over. Unused if the call has no timeout.
    std::chrono::steady_clock::time_point m_deadline;

    /// The members up to `m_receivedBytes` belong to the current request. Each redirect starts a new request.
    std::string m_method, m_url;
    HttpHeaders m_headers;
    /// False after a redirect that has turned the request into a GET request.
    bool m_sendsBody = true;
    long m_status = 0;
    /// Number of body bytes received, not counting the bodies of redirects.
    uint64_t m_receivedBytes = 0;

    /// Whether the transfer reads a local file instead of sending requests.
    bool m_isLocalFile = false;
    /// Whether to connect to IPv6 addresses, too. At first, only IPv4 addresses are tried.
    bool m_allowsIpv6 = false;
    /// Whether libcurl decompresses the body.
    bool m_decompresses = true;
    /// Whether the current response is a redirect, whose body is ignored.
    bool m_isRedirect = false;
    bool m_isTooLarge = false;
    int m_redirectCount = 0;
};

}  // namespace engine
