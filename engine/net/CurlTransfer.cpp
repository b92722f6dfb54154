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

/// Returns the seconds since the device last woke up from sleep, or since it was started. The first call
/// after a sleep returns 0, because only this call notices the sleep.
long SecondsAwake() {
    timespec whole{}, awake{};
    clock_gettime(CLOCK_BOOTTIME, &whole);
    clock_gettime(CLOCK_MONOTONIC, &awake);
    static long slept = 0, woke = 0;
    // Ignore a difference of one second, because both times are cut to whole seconds.
    if (whole.tv_sec - awake.tv_sec > slept + 1) {
        slept = whole.tv_sec - awake.tv_sec;
        woke = awake.tv_sec;
    }
    return awake.tv_sec - woke;
}

/// Makes the connection fail if the network is lost for a number of milliseconds, to which `limit` points.
/// This also applies while the client only waits for data, because keepalive probes stay unanswered then.
int LimitSilence(void* limit, curl_socket_t socket, curlsocktype) {
    setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, limit, sizeof(unsigned));
    return CURL_SOCKOPT_OK;
}

}  // namespace

CurlTransfer::CurlTransfer(std::shared_ptr<Transfer> transfer)
    : m_transfer(std::move(transfer)),
      m_easy(curl_easy_init()),
      m_deadline(std::chrono::steady_clock::now() + m_transfer->call.timeout),
      m_method(ToUpper(m_transfer->call.method)),
      m_headers(m_transfer->call.headers) {
    const std::string& url = m_transfer->call.url;
    const bool hasScheme = EqualsIgnoringCase(url.substr(0, 7), "file://");
    m_isFile = hasScheme || url.starts_with('/');
    m_url = m_isFile ? FileAddress(url.substr(hasScheme ? 7 : 0)) : EscapeAddress(url);
    PrepareHandle();
}

CurlTransfer::~CurlTransfer() {
    curl_easy_cleanup(m_easy);
    curl_slist_free_all(m_lines);
}

void CurlTransfer::PrepareHandle() {
    curl_easy_reset(m_easy);
    const auto set = [this](CURLoption option, auto value) { curl_easy_setopt(m_easy, option, value); };
    set(CURLOPT_PRIVATE, this);
    set(CURLOPT_URL, m_url.c_str());
    const auto address = Url::Parse(m_url);
    const bool guarded = m_transfer->call.secureOnly && !(address && address->IsLoopback());
    set(CURLOPT_PROTOCOLS_STR, guarded ? "https" : m_isFile ? "file" : "http,https");
    set(CURLOPT_HEADERFUNCTION, &CurlTransfer::OnHeader);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, &CurlTransfer::OnBody);
    set(CURLOPT_WRITEDATA, this);

    set(CURLOPT_NOSIGNAL, 1L);
    // Don't wait for the host name look-up of a transfer that has ended: it may hang, and would block all
    // other transfers.
    set(CURLOPT_QUICK_EXIT, 1L);
    set(CURLOPT_PROXY, "");
    set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
    // Prefer IPv4. If the host has no IPv4 address, the request is repeated with any kind of address.
    set(CURLOPT_IPRESOLVE, long(m_anyAddress ? CURL_IPRESOLVE_WHATEVER : CURL_IPRESOLVE_V4));
    // Detect a lost network within seconds. Otherwise, a request without a timeout would wait for many
    // minutes.
    set(CURLOPT_TCP_KEEPALIVE, 1L);
    set(CURLOPT_TCP_KEEPIDLE, 5L);
    set(CURLOPT_TCP_KEEPINTVL, 3L);
    // If a connection that was kept from an earlier request is lost, libcurl sends the request again on a new
    // one. So send requests that may change something on connections of their own, or the server could carry
    // them out twice.
    const bool isRepeatable = m_method == "GET" || m_method == "HEAD";
    set(CURLOPT_FRESH_CONNECT, long(!isRepeatable));
    set(CURLOPT_FORBID_REUSE, long(!isRepeatable));
    // Limits for LimitSilence(). After the first one, there is still time to send the request again: some
    // callers wait for 15 seconds only. The second one is longer, because a busy server may let a large body
    // wait before it reads it.
    static unsigned repeatable = 12'000, others = 30'000;
    set(CURLOPT_SOCKOPTFUNCTION, &LimitSilence);
    set(CURLOPT_SOCKOPTDATA, isRepeatable ? &repeatable : &others);
    // Don't reuse connections from before the device slept: the servers have dropped them, or the device is
    // in another network now. libcurl doesn't notice how old they are, because its clock stops during sleep.
    set(CURLOPT_MAXLIFETIME_CONN, std::max(1L, SecondsAwake()));
    if (m_transfer->call.timeout.count() > 0) {
        using namespace std::chrono;
        const auto left = duration_cast<milliseconds>(m_deadline - steady_clock::now());
        set(CURLOPT_TIMEOUT_MS, std::max(1L, long(left.count())));
    }

    // Switch libcurl's own certificate authorities off. TrustAuthorities() sets the ones to use.
    set(CURLOPT_CAINFO, nullptr);
    set(CURLOPT_CAPATH, nullptr);
    set(CURLOPT_CA_CACHE_TIMEOUT, 0L);
    set(
        CURLOPT_SSL_CTX_FUNCTION, +[](CURL*, void* context, void*) {
            TrustAuthorities(static_cast<ssl_ctx_st*>(context));
            return CURLE_OK;
        });
    if (!m_isFile) PrepareRequest();
}

void CurlTransfer::PrepareRequest() {
    const std::string& body = m_transfer->call.body;
    const bool announcesBody = m_method == "POST" || m_method == "PUT" || m_method == "PATCH";
    if (m_method == "HEAD") {
        curl_easy_setopt(m_easy, CURLOPT_NOBODY, 1L);
    } else if (m_withBody && (announcesBody || !body.empty())) {
        curl_easy_setopt(m_easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(body.size()));
        curl_easy_setopt(m_easy, CURLOPT_POSTFIELDS, body.c_str());
    }
    curl_easy_setopt(m_easy, CURLOPT_CUSTOMREQUEST, m_method.c_str());
    // Let libcurl decompress files, because some servers compress them even if the request doesn't ask for
    // it. Requests with a range are an exception: libcurl can't decompress a part of a file.
    m_unpacks = m_unpacks && m_method == "GET" && !m_headers.Find("Range");
    if (m_unpacks) curl_easy_setopt(m_easy, CURLOPT_ACCEPT_ENCODING, "");

    curl_slist_free_all(std::exchange(m_lines, nullptr));
    const auto add = [this](const std::string& line) { m_lines = curl_slist_append(m_lines, line.c_str()); };
    for (const auto& [name, value] : m_headers) add(value.empty() ? name + ";" : name + ": " + value);
    // A header line without a value keeps libcurl from adding that header by itself.
    add("Expect:");
    if (!m_headers.Find("Content-Type")) add("Content-Type:");
    if (!m_headers.Find("Accept-Encoding")) add("Accept-Encoding:");
    curl_easy_setopt(m_easy, CURLOPT_HTTPHEADER, m_lines);
}

size_t CurlTransfer::OnHeader(char* data, size_t, size_t size, void* self) {
    auto& curlTransfer = *static_cast<CurlTransfer*>(self);
    // An empty line ends the headers. Trailers, which come after the body, are ignored.
    const bool isEnd = Trim({data, size}).empty();
    try {
        if (isEnd && !curlTransfer.m_isFile) curlTransfer.ReadResponseHead();
    } catch (const std::exception&) {
        return 0;
    }
    return size;
}

void CurlTransfer::ReadResponseHead() {
    curl_easy_getinfo(m_easy, CURLINFO_RESPONSE_CODE, &m_status);
    if (m_status < 200) return;

    HttpHeaders headers;
    curl_header* header = nullptr;
    while ((header = curl_easy_nextheader(m_easy, CURLH_HEADER, -1, header))) {
        try {
            headers.Add(Trim(header->name), header->value);
        } catch (const InvalidArgumentError&) {
            // Skip malformed headers: no caller could look them up.
        }
    }

    // Remove the Content-Length of a compressed body: the caller gets the decompressed one.
    if (m_unpacks && headers.Find("Content-Encoding")) headers.Remove("Content-Length");

    constexpr long redirects[] = {301, 302, 303, 307, 308};
    const bool isRedirect =
        std::find(std::begin(redirects), std::end(redirects), m_status) != std::end(redirects);
    m_redirected = isRedirect && !headers["Location"].empty();
    if (!m_redirected) m_transfer->SetResponseHead(m_status, std::move(headers));
}

size_t CurlTransfer::OnBody(char* data, size_t, size_t size, void* self) {
    auto& curlTransfer = *static_cast<CurlTransfer*>(self);
    if (curlTransfer.m_redirected) return size;
    const Transfer& transfer = *curlTransfer.m_transfer;
    curlTransfer.m_received += size;
    curlTransfer.m_tooLarge =
        !curlTransfer.m_isFile && transfer.window == 0 && curlTransfer.m_received > transfer.call.maxBytes;
    if (curlTransfer.m_tooLarge) return 0;
    try {
        return curlTransfer.m_transfer->AppendBody({data, size}) ? size : CURL_WRITEFUNC_PAUSE;
    } catch (const std::exception&) {
        curlTransfer.m_tooLarge = true;
        return 0;
    }
}

bool CurlTransfer::ContinueAfter(int result) {
    if (result == CURLE_COULDNT_RESOLVE_HOST && !m_anyAddress) {
        m_anyAddress = true;
        PrepareHandle();
        return true;
    }
    // Try again without decompressing: some servers declare a compression that doesn't exist, or declare one
    // for files that aren't compressed.
    if (result == CURLE_BAD_CONTENT_ENCODING && m_unpacks && m_received == 0) {
        m_unpacks = false;
        PrepareHandle();
        return true;
    }
    if (result == CURLE_OK && m_redirected) {
        if (FollowRedirect()) return true;
        m_transfer->End(HttpOutcome::NoConnection, "The server redirects too many times");
    } else if (result != CURLE_OK) {
        m_transfer->End(HttpOutcome::NoConnection,
                        m_tooLarge ? "The response is too large" : curl_easy_strerror(CURLcode(result)));
    } else if (m_status >= 400) {
        m_transfer->End(HttpOutcome::HttpError, "The server answered with status " + ToText(m_status));
    } else {
        if (m_isFile) m_transfer->SetResponseHead(200, {});
        m_transfer->End(HttpOutcome::Success, "");
    }
    return false;
}

bool CurlTransfer::FollowRedirect() {
    char* target = nullptr;
    curl_easy_getinfo(m_easy, CURLINFO_REDIRECT_URL, &target);
    if (!target || ++m_redirects > MaxRedirects || !m_transfer->CheckAddress(target)) return false;

    const auto from = Url::Parse(m_url), to = Url::Parse(target);
    if (!from || !to || !SameServer(*from, *to)) {
        const HttpHeaders all = m_headers;
        for (const auto& [name, value] : all) {
            if (IsSecret(name)) m_headers.Remove(name);
        }
    }
    const bool becomesGet = m_status == 303 ? m_method != "HEAD" : m_status < 303 && m_method == "POST";
    if (becomesGet) {
        m_method = "GET";
        m_withBody = false;
        m_headers.Remove("Content-Type");
    }
    m_url = target;
    m_redirected = false;
    m_anyAddress = false;
    PrepareHandle();
    return true;
}

}  // namespace engine
