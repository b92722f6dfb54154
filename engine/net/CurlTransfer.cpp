#include "engine/net/CurlTransfer.h"

#include <curl/curl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <ctime>
#include <filesystem>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/net/Transfer.h"
#include "engine/net/Trust.h"
#include "engine/net/Url.h"

namespace engine {

namespace {

constexpr int MaxRedirects = 20;

/// Returns the "file" address of `path`, percent-encoded because libcurl decodes it.
std::string FileAddress(std::string path) {
    // Read only regular files: a pipe or a device could block all other transfers, or never end.
    // For others, name a file that can't exist, so that the transfer fails.
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error)) path = "/dev/null/no-file";
    return "file://" + EscapePath(path);
}

/// Returns whether headers with secrets may be sent again after a redirect from `from` to `to`. Only the same
/// server may get them, but it may change from HTTP to HTTPS.
bool SameServer(const Url& from, const Url& to) {
    if (from.host != to.host) return false;
    if (from.scheme == to.scheme) return from.port == to.port;
    return from.scheme == "http" && from.port == 80 && to.scheme == "https" && to.port == 443;
}

bool IsSecret(std::string_view headerName) {
    const std::string name = ToLower(headerName);
    constexpr std::string_view words[] = {"cookie", "auth", "signature", "token"};
    return std::any_of(std::begin(words), std::end(words),
                       [&](auto word) { return name.find(word) != name.npos; });
}

void RemoveSecrets(HttpHeaders& headers) {
    // Loop over a copy, because Remove() changes the list.
    const HttpHeaders all = headers;
    for (const auto& [name, value] : all) {
        if (IsSecret(name)) headers.Remove(name);
    }
}

/// Returns whether the request to a redirect's target is a GET request without a body, instead of repeating
/// the `method`. `status`: the status of the redirect.
bool BecomesGet(long status, const std::string& method) {
    constexpr long SeeOther = 303;
    if (status == SeeOther) return method != "HEAD";
    // Of the other redirects, 301 and 302 turn a POST request into a GET request; 307 and 308 don't.
    return status < SeeOther && method == "POST";
}

/// Returns the headers of the last response, without trailers.
HttpHeaders ReceivedHeaders(CURL* easy) {
    constexpr int LastRequest = -1;
    HttpHeaders headers;
    curl_header* header = nullptr;
    while ((header = curl_easy_nextheader(easy, CURLH_HEADER, LastRequest, header))) {
        try {
            headers.Add(Trim(header->name), header->value);
        } catch (const InvalidArgumentError&) {
            // Skip malformed headers: no caller could look them up.
        }
    }
    return headers;
}

/// Returns the seconds since the device last woke up from sleep, or since it was started. The first call
/// after a sleep returns 0, because only this call notices the sleep.
long SecondsAwake() {
    // The first clock also runs while the device sleeps, the second one doesn't.
    timespec withSleep{}, withoutSleep{};
    clock_gettime(CLOCK_BOOTTIME, &withSleep);
    clock_gettime(CLOCK_MONOTONIC, &withoutSleep);
    const long sleptNow = withSleep.tv_sec - withoutSleep.tv_sec;

    // `knownSleep`: seconds that the device had slept at the last call. `wokeAt`: when it last woke up, on
    // the second clock.
    static long knownSleep = 0, wokeAt = 0;
    // Ignore a difference of one second, because both times are cut to whole seconds.
    const bool hasSleptAgain = sleptNow > knownSleep + 1;
    if (hasSleptAgain) {
        knownSleep = sleptNow;
        wokeAt = withoutSleep.tv_sec;
    }
    return withoutSleep.tv_sec - wokeAt;
}

/// Makes the connection fail if the network is lost for a number of milliseconds, to which `limit` points.
/// This also applies while the client only waits for data, because keepalive probes stay unanswered then.
int LimitNetworkLoss(void* limit, curl_socket_t socket, curlsocktype) {
    setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, limit, sizeof(unsigned));
    return CURL_SOCKOPT_OK;
}

CURLcode OnTlsContext(CURL*, void* context, void*) {
    TrustAuthorities(static_cast<ssl_ctx_st*>(context));
    return CURLE_OK;
}

}  // namespace

CurlTransfer::CurlTransfer(std::shared_ptr<Transfer> transfer)
    : m_transfer(std::move(transfer)),
      m_easy(curl_easy_init()),
      // SetTimeouts() uses this only if the call has a timeout.
      m_deadline(std::chrono::steady_clock::now() + m_transfer->call.timeout),
      m_method(ToUpper(m_transfer->call.method)),
      m_headers(m_transfer->call.headers) {
    const std::string& url = m_transfer->call.url;
    // Local files have a "file" address or a plain absolute path.
    constexpr std::string_view FileScheme = "file://";
    const bool hasFileScheme = EqualsIgnoringCase(url.substr(0, FileScheme.size()), FileScheme);
    m_isLocalFile = hasFileScheme || url.starts_with('/');
    if (m_isLocalFile)
        m_url = FileAddress(hasFileScheme ? url.substr(FileScheme.size()) : url);
    else
        m_url = EscapeAddress(url);
    PrepareHandle();
}

CurlTransfer::~CurlTransfer() {
    curl_easy_cleanup(m_easy);
    curl_slist_free_all(m_headerLines);
}

/// Sets all of libcurl's options for the current request.
void CurlTransfer::PrepareHandle() {
    curl_easy_reset(m_easy);
    curl_easy_setopt(m_easy, CURLOPT_PRIVATE, this);
    curl_easy_setopt(m_easy, CURLOPT_HEADERFUNCTION, &CurlTransfer::OnHeader);
    curl_easy_setopt(m_easy, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(m_easy, CURLOPT_WRITEFUNCTION, &CurlTransfer::OnBody);
    curl_easy_setopt(m_easy, CURLOPT_WRITEDATA, this);

    SetAddress();
    SetConnectionOptions();
    SetTimeouts();
    SetCertificateAuthorities();
    if (!m_isLocalFile) {
        SetMethodAndBody();
        SetHeaders();
    }
}

void CurlTransfer::SetAddress() {
    curl_easy_setopt(m_easy, CURLOPT_URL, m_url.c_str());

    const auto url = Url::Parse(m_url);
    const bool isLoopback = url && url->IsLoopback();
    const char* protocols = m_isLocalFile ? "file" : "http,https";
    // `secureOnly` forbids files, and unencrypted connections to other devices.
    if (m_transfer->call.secureOnly && !isLoopback) protocols = "https";
    curl_easy_setopt(m_easy, CURLOPT_PROTOCOLS_STR, protocols);
}

void CurlTransfer::SetConnectionOptions() {
    // Keep libcurl from using signals, which would disturb the process's other threads.
    curl_easy_setopt(m_easy, CURLOPT_NOSIGNAL, 1L);
    // Don't wait for the host name look-up of a transfer that has ended: it may hang, and would block all
    // other transfers.
    curl_easy_setopt(m_easy, CURLOPT_QUICK_EXIT, 1L);
    // An empty name switches proxies off, even those that environment variables name.
    curl_easy_setopt(m_easy, CURLOPT_PROXY, "");
    curl_easy_setopt(m_easy, CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
    // Prefer IPv4. If the host has no IPv4 address, the request is repeated with any kind of address.
    curl_easy_setopt(m_easy, CURLOPT_IPRESOLVE,
                     long(m_allowsIpv6 ? CURL_IPRESOLVE_WHATEVER : CURL_IPRESOLVE_V4));

    // If a connection that was kept from an earlier request is lost, libcurl sends the request again on a new
    // one. So send requests that may change something on connections of their own, or the server could carry
    // them out twice.
    const bool isRepeatable = m_method == "GET" || m_method == "HEAD";
    curl_easy_setopt(m_easy, CURLOPT_FRESH_CONNECT, long(!isRepeatable));
    curl_easy_setopt(m_easy, CURLOPT_FORBID_REUSE, long(!isRepeatable));

    // Detect a lost network within seconds. Otherwise, a request without a timeout would wait for many
    // minutes.
    curl_easy_setopt(m_easy, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(m_easy, CURLOPT_TCP_KEEPIDLE, 5L);
    curl_easy_setopt(m_easy, CURLOPT_TCP_KEEPINTVL, 3L);
    // Limits for LimitNetworkLoss(), in milliseconds. They are static because libcurl keeps a pointer to
    // them. Some callers wait for 15 seconds only: `repeatableLimit` leaves time to send their request again.
    // `otherLimit` is longer, because a busy server may let a large body wait before it reads it.
    static unsigned repeatableLimit = 12'000, otherLimit = 30'000;
    curl_easy_setopt(m_easy, CURLOPT_SOCKOPTFUNCTION, &LimitNetworkLoss);
    curl_easy_setopt(m_easy, CURLOPT_SOCKOPTDATA, isRepeatable ? &repeatableLimit : &otherLimit);
}

void CurlTransfer::SetTimeouts() {
    // To libcurl, 0 means no limit for both options.
    constexpr long Shortest = 1;

    // Don't reuse connections from before the device slept: the servers have dropped them, or the device is
    // in another network now. libcurl doesn't notice how old they are, because its clock stops during sleep.
    curl_easy_setopt(m_easy, CURLOPT_MAXLIFETIME_CONN, std::max(Shortest, SecondsAwake()));

    const bool hasTimeout = m_transfer->call.timeout.count() > 0;
    if (hasTimeout) {
        using namespace std::chrono;
        const auto remaining = duration_cast<milliseconds>(m_deadline - steady_clock::now());
        curl_easy_setopt(m_easy, CURLOPT_TIMEOUT_MS, std::max(Shortest, long(remaining.count())));
    }
}

void CurlTransfer::SetCertificateAuthorities() {
    // OnTlsContext() sets the certificate authorities: the system's, and the one in Settings::authority. So
    // switch libcurl's own ones off, and its cache for them.
    curl_easy_setopt(m_easy, CURLOPT_CAINFO, nullptr);
    curl_easy_setopt(m_easy, CURLOPT_CAPATH, nullptr);
    curl_easy_setopt(m_easy, CURLOPT_CA_CACHE_TIMEOUT, 0L);
    curl_easy_setopt(m_easy, CURLOPT_SSL_CTX_FUNCTION, &OnTlsContext);
}

void CurlTransfer::SetMethodAndBody() {
    const std::string& body = m_transfer->call.body;
    // Requests with these methods say how long their body is, even if it's empty. `m_sendsBody` is false
    // after a redirect that has removed the body.
    const bool announcesBody = m_method == "POST" || m_method == "PUT" || m_method == "PATCH";
    if (m_method == "HEAD") {
        curl_easy_setopt(m_easy, CURLOPT_NOBODY, 1L);
    } else if (m_sendsBody && (announcesBody || !body.empty())) {
        curl_easy_setopt(m_easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(body.size()));
        curl_easy_setopt(m_easy, CURLOPT_POSTFIELDS, body.c_str());
    }
    // The options above also choose a method. Replace it with the requested one.
    curl_easy_setopt(m_easy, CURLOPT_CUSTOMREQUEST, m_method.c_str());
}

void CurlTransfer::SetHeaders() {
    // Let libcurl decompress files, because some servers compress them even if the request doesn't ask for
    // it. Requests with a range are an exception: libcurl can't decompress a part of a file. If the server
    // has compressed a file wrongly, PrepareRetry() has already set `m_decompresses` to false.
    m_decompresses = m_decompresses && m_method == "GET" && !m_headers.Find("Range");
    if (m_decompresses) curl_easy_setopt(m_easy, CURLOPT_ACCEPT_ENCODING, "");

    curl_slist_free_all(std::exchange(m_headerLines, nullptr));
    const auto addLine = [this](const std::string& line) {
        m_headerLines = curl_slist_append(m_headerLines, line.c_str());
    };
    for (const auto& [name, value] : m_headers) {
        // libcurl sends a header without a value only if its line ends in a semicolon.
        addLine(value.empty() ? name + ";" : name + ": " + value);
    }
    // Only the caller's headers are sent, plus basic ones such as Host. A line without a value keeps libcurl
    // from adding that header by itself.
    addLine("Expect:");
    if (!m_headers.Find("Content-Type")) addLine("Content-Type:");
    if (!m_headers.Find("Accept-Encoding")) addLine("Accept-Encoding:");
    curl_easy_setopt(m_easy, CURLOPT_HTTPHEADER, m_headerLines);
}

/// libcurl calls this for each header line. The second argument is always 1.
size_t CurlTransfer::OnHeader(char* data, size_t, size_t size, void* self) {
    auto& curlTransfer = *static_cast<CurlTransfer*>(self);
    // An empty line ends the headers. For local files, ContinueAfter() sets the response head. Trailers,
    // which come after the body, are ignored.
    const bool isEndOfHeaders = Trim({data, size}).empty();
    try {
        if (isEndOfHeaders && !curlTransfer.m_isLocalFile) curlTransfer.ReadResponseHead();
    } catch (const std::exception&) {
        // Any result other than `size` makes libcurl end the request with an error.
        return 0;
    }
    return size;
}

void CurlTransfer::ReadResponseHead() {
    curl_easy_getinfo(m_easy, CURLINFO_RESPONSE_CODE, &m_status);
    // Skip interim responses, such as "100 Continue". The final response follows them.
    const bool isInterim = m_status < 200;
    if (isInterim) return;

    HttpHeaders headers = ReceivedHeaders(m_easy);
    // Remove the Content-Length of a compressed body: the caller gets the decompressed one.
    if (m_decompresses && headers.Find("Content-Encoding")) headers.Remove("Content-Length");

    constexpr long redirects[] = {301, 302, 303, 307, 308};
    const bool isRedirectStatus =
        std::find(std::begin(redirects), std::end(redirects), m_status) != std::end(redirects);
    m_isRedirect = isRedirectStatus && !headers["Location"].empty();

    // The caller gets only the response at the end of all redirects.
    if (!m_isRedirect) m_transfer->SetResponseHead(m_status, std::move(headers));
}

/// libcurl calls this for each piece of the body. The second argument is always 1.
size_t CurlTransfer::OnBody(char* data, size_t, size_t size, void* self) {
    auto& curlTransfer = *static_cast<CurlTransfer*>(self);
    if (curlTransfer.m_isRedirect) return size;

    // Any result other than `size` and CURL_WRITEFUNC_PAUSE makes libcurl end the request with an error.
    constexpr size_t Fail = 0;

    // Only a body that is collected in memory as a whole has a maximum size. If the number of unread bytes is
    // limited, the owner takes the body in pieces.
    Transfer& transfer = *curlTransfer.m_transfer;
    const bool isCollected = transfer.maxUnread == Transfer::NoLimit;
    const bool hasMaximum = !curlTransfer.m_isLocalFile && isCollected;
    curlTransfer.m_receivedBytes += size;
    curlTransfer.m_isTooLarge = hasMaximum && curlTransfer.m_receivedBytes > transfer.call.maxBytes;
    if (curlTransfer.m_isTooLarge) return Fail;

    try {
        const bool isAccepted = transfer.AppendBody({data, size});
        return isAccepted ? size : CURL_WRITEFUNC_PAUSE;
    } catch (const std::exception&) {
        // There isn't enough memory for the body.
        curlTransfer.m_isTooLarge = true;
        return Fail;
    }
}

bool CurlTransfer::ContinueAfter(int result) {
    if (PrepareRetry(result)) return true;

    if (result != CURLE_OK) {
        const char* reason =
            m_isTooLarge ? "The response is too large" : curl_easy_strerror(CURLcode(result));
        m_transfer->End(HttpOutcome::NoConnection, reason);
        return false;
    }

    if (m_isRedirect) {
        if (FollowRedirect()) return true;
        // If the address check has refused the target, the transfer has already ended, and keeps that error.
        m_transfer->End(HttpOutcome::NoConnection, "The server redirects too many times");
        return false;
    }

    if (m_status >= 400) {
        m_transfer->End(HttpOutcome::HttpError, "The server answered with status " + ToText(m_status));
        return false;
    }

    // A local file has no response head of its own. Report it like a successful download.
    if (m_isLocalFile) m_transfer->SetResponseHead(200, {});
    m_transfer->End(HttpOutcome::Success, "");
    return false;
}

/// If a request that ended with `result` can succeed in another way, prepares it again and returns true.
bool CurlTransfer::PrepareRetry(int result) {
    // The host may have IPv6 addresses only.
    const bool mayNeedIpv6 = result == CURLE_COULDNT_RESOLVE_HOST && !m_allowsIpv6;
    if (mayNeedIpv6) {
        m_allowsIpv6 = true;
        PrepareHandle();
        return true;
    }

    // Try again without decompressing: some servers declare a compression that doesn't exist, or declare one
    // for files that aren't compressed. That's too late if the owner has already received a part of the body.
    const bool hasWrongEncoding =
        result == CURLE_BAD_CONTENT_ENCODING && m_decompresses && m_receivedBytes == 0;
    if (hasWrongEncoding) {
        m_decompresses = false;
        PrepareHandle();
        return true;
    }
    return false;
}

/// Prepares the request to the redirect's target. Returns false if the redirect can't be followed.
bool CurlTransfer::FollowRedirect() {
    char* target = nullptr;
    curl_easy_getinfo(m_easy, CURLINFO_REDIRECT_URL, &target);
    if (!target) return false;

    ++m_redirectCount;
    if (m_redirectCount > MaxRedirects || !m_transfer->CheckAddress(target)) return false;

    const auto from = Url::Parse(m_url), to = Url::Parse(target);
    const bool maySendSecrets = from && to && SameServer(*from, *to);
    if (!maySendSecrets) RemoveSecrets(m_headers);

    if (BecomesGet(m_status, m_method)) {
        m_method = "GET";
        m_sendsBody = false;
        m_headers.Remove("Content-Type");
    }

    m_url = target;
    m_isRedirect = false;
    // Prefer IPv4 at the new address, too, even if the old host had only IPv6 addresses.
    m_allowsIpv6 = false;
    PrepareHandle();
    return true;
}

}  // namespace engine
