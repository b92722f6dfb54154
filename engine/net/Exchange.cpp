#include "engine/net/Exchange.h"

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

/// libcurl decodes the paths of files, so every character that means something to it goes in encoded.
std::string FileAddress(std::string path) {
    // A pipe or device could hold up all other transfers, or never end.
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error)) path = "/dev/null/no-file";
    return "file://" + EscapePath(path);
}

/// Whoever may read a header meant for `from` may read it at `to`: the same server, or its own way from plain
/// HTTP to TLS.
bool SameParty(const Url& from, const Url& to) {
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

/// For how many seconds the device has been awake.
long SecondsAwake() {
    timespec whole{}, awake{};
    clock_gettime(CLOCK_BOOTTIME, &whole);
    clock_gettime(CLOCK_MONOTONIC, &awake);
    static long slept = 0, woke = 0;
    // Rounding makes up to a second of difference.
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

Exchange::Exchange(std::shared_ptr<Transfer> transfer)
    : m_transfer(std::move(transfer)),
      m_easy(curl_easy_init()),
      m_deadline(std::chrono::steady_clock::now() + m_transfer->call.timeout),
      m_method(ToUpper(m_transfer->call.method)),
      m_headers(m_transfer->call.headers) {
    const std::string& url = m_transfer->call.url;
    const bool hasScheme = EqualsIgnoringCase(url.substr(0, 7), "file://");
    m_isFile = hasScheme || url.starts_with('/');
    m_url = m_isFile ? FileAddress(url.substr(hasScheme ? 7 : 0)) : EscapeAddress(url);
    Prepare();
}

Exchange::~Exchange() {
    curl_easy_cleanup(m_easy);
    curl_slist_free_all(m_lines);
}

void Exchange::Prepare() {
    curl_easy_reset(m_easy);
    const auto set = [this](CURLoption option, auto value) { curl_easy_setopt(m_easy, option, value); };
    set(CURLOPT_PRIVATE, this);
    set(CURLOPT_URL, m_url.c_str());
    const auto address = Url::Parse(m_url);
    const bool guarded = m_transfer->call.secureOnly && !(address && address->IsLoopback());
    set(CURLOPT_PROTOCOLS_STR, guarded ? "https" : m_isFile ? "file" : "http,https");
    set(CURLOPT_HEADERFUNCTION, &Exchange::OnHeader);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, &Exchange::OnBody);
    set(CURLOPT_WRITEDATA, this);

    set(CURLOPT_NOSIGNAL, 1L);
    // A name look-up that hangs must not hold up the thread when its transfer ends.
    set(CURLOPT_QUICK_EXIT, 1L);
    set(CURLOPT_PROXY, "");
    set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
    // Of a host's addresses an IPv4 one is preferred; GoOn() comes back for hosts without one.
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
    // While the device slept, the others have forgotten its connections, or it is in another network by now.
    // libcurl takes them for fresh, since its clock stood still.
    set(CURLOPT_MAXLIFETIME_CONN, std::max(1L, SecondsAwake()));
    if (m_transfer->call.timeout.count() > 0) {
        using namespace std::chrono;
        const auto left = duration_cast<milliseconds>(m_deadline - steady_clock::now());
        set(CURLOPT_TIMEOUT_MS, std::max(1L, long(left.count())));
    }

    // Authorities come from TrustAuthorities() alone.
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

void Exchange::PrepareRequest() {
    const std::string& body = m_transfer->call.body;
    const bool announcesBody = m_method == "POST" || m_method == "PUT" || m_method == "PATCH";
    if (m_method == "HEAD") {
        curl_easy_setopt(m_easy, CURLOPT_NOBODY, 1L);
    } else if (m_withBody && (announcesBody || !body.empty())) {
        curl_easy_setopt(m_easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(body.size()));
        curl_easy_setopt(m_easy, CURLOPT_POSTFIELDS, body.c_str());
    }
    curl_easy_setopt(m_easy, CURLOPT_CUSTOMREQUEST, m_method.c_str());
    // Some stores send files packed whether one asks or not. A part of such a file can't be unpacked.
    m_unpacks = m_unpacks && m_method == "GET" && !m_headers.Find("Range");
    if (m_unpacks) curl_easy_setopt(m_easy, CURLOPT_ACCEPT_ENCODING, "");

    curl_slist_free_all(std::exchange(m_lines, nullptr));
    const auto add = [this](const std::string& line) { m_lines = curl_slist_append(m_lines, line.c_str()); };
    for (const auto& [name, value] : m_headers) add(value.empty() ? name + ";" : name + ": " + value);
    // Lines without a value keep libcurl from adding its own.
    add("Expect:");
    if (!m_headers.Find("Content-Type")) add("Content-Type:");
    if (!m_headers.Find("Accept-Encoding")) add("Accept-Encoding:");
    curl_easy_setopt(m_easy, CURLOPT_HTTPHEADER, m_lines);
}

size_t Exchange::OnHeader(char* data, size_t, size_t size, void* self) {
    auto& exchange = *static_cast<Exchange*>(self);
    // An empty line ends the headers. Those of a trailer come after the body and count for nothing.
    const bool isEnd = Trim({data, size}).empty();
    try {
        if (isEnd && !exchange.m_isFile) exchange.ReadHead();
    } catch (const std::exception&) {
        return 0;
    }
    return size;
}

void Exchange::ReadHead() {
    curl_easy_getinfo(m_easy, CURLINFO_RESPONSE_CODE, &m_status);
    if (m_status < 200) return;

    HttpHeaders headers;
    curl_header* header = nullptr;
    while ((header = curl_easy_nextheader(m_easy, CURLH_HEADER, -1, header))) {
        try {
            headers.Add(Trim(header->name), header->value);
        } catch (const InvalidArgumentError&) {
            // One that no reader could ask for.
        }
    }

    // What comes out has another length.
    if (m_unpacks && headers.Find("Content-Encoding")) headers.Remove("Content-Length");

    constexpr long redirects[] = {301, 302, 303, 307, 308};
    const bool isRedirect =
        std::find(std::begin(redirects), std::end(redirects), m_status) != std::end(redirects);
    m_redirected = isRedirect && !headers["Location"].empty();
    if (!m_redirected) m_transfer->SetHead(m_status, std::move(headers));
}

size_t Exchange::OnBody(char* data, size_t, size_t size, void* self) {
    auto& exchange = *static_cast<Exchange*>(self);
    if (exchange.m_redirected) return size;
    const Transfer& transfer = *exchange.m_transfer;
    exchange.m_received += size;
    exchange.m_tooLarge =
        !exchange.m_isFile && transfer.window == 0 && exchange.m_received > transfer.call.largest;
    if (exchange.m_tooLarge) return 0;
    try {
        return exchange.m_transfer->Receive({data, size}) ? size : CURL_WRITEFUNC_PAUSE;
    } catch (const std::exception&) {
        exchange.m_tooLarge = true;
        return 0;
    }
}

bool Exchange::GoOn(int result) {
    if (result == CURLE_COULDNT_RESOLVE_HOST && !m_anyAddress) {
        m_anyAddress = true;
        Prepare();
        return true;
    }
    // Others say so of files that aren't packed, or name something else there.
    if (result == CURLE_BAD_CONTENT_ENCODING && m_unpacks && m_received == 0) {
        m_unpacks = false;
        Prepare();
        return true;
    }
    if (result == CURLE_OK && m_redirected) {
        if (Follow()) return true;
        m_transfer->End(HttpOutcome::NoConnection, "The server redirects without end");
    } else if (result != CURLE_OK) {
        m_transfer->End(HttpOutcome::NoConnection,
                        m_tooLarge ? "The answer is too large" : curl_easy_strerror(CURLcode(result)));
    } else if (m_status >= 400) {
        m_transfer->End(HttpOutcome::HttpError, "The server answered with status " + ToText(m_status));
    } else {
        if (m_isFile) m_transfer->SetHead(200, {});
        m_transfer->End(HttpOutcome::Success, "");
    }
    return false;
}

bool Exchange::Follow() {
    char* target = nullptr;
    curl_easy_getinfo(m_easy, CURLINFO_REDIRECT_URL, &target);
    if (!target || ++m_redirects > MaxRedirects || !m_transfer->Allows(target)) return false;

    const auto from = Url::Parse(m_url), to = Url::Parse(target);
    if (!from || !to || !SameParty(*from, *to)) {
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
    Prepare();
    return true;
}

}  // namespace engine
