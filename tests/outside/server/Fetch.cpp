#include "tests/outside/server/Fetch.h"

namespace outside {

static size_t Append(char* data, size_t size, size_t count, void* text) {
    static_cast<std::string*>(text)->append(data, size * count);
    return size * count;
}

Got Client::Fetch(const std::string& url, const Ask& ask) {
    Got got{};
    curl_slist* headers = nullptr;
    for (const std::string& header : ask.headers) headers = curl_slist_append(headers, header.c_str());
    curl_easy_reset(m_curl);
    curl_easy_setopt(m_curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(m_curl, CURLOPT_PATH_AS_IS, 1L);
    curl_easy_setopt(m_curl, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(m_curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(m_curl, CURLOPT_TIMEOUT_MS, ask.milliseconds);
    curl_easy_setopt(m_curl, CURLOPT_HTTPHEADER, headers);
    if (!ask.range.empty()) curl_easy_setopt(m_curl, CURLOPT_RANGE, ask.range.c_str());
    if (!ask.authority.empty()) curl_easy_setopt(m_curl, CURLOPT_CAINFO, ask.authority.c_str());
    if (!ask.body.empty()) {
        curl_easy_setopt(m_curl, CURLOPT_POSTFIELDSIZE, long(ask.body.size()));
        curl_easy_setopt(m_curl, CURLOPT_POSTFIELDS, ask.body.c_str());
    }
    if (ask.method == "HEAD")
        curl_easy_setopt(m_curl, CURLOPT_NOBODY, 1L);
    else if (!ask.method.empty())
        curl_easy_setopt(m_curl, CURLOPT_CUSTOMREQUEST, ask.method.c_str());
    curl_easy_setopt(m_curl, CURLOPT_WRITEFUNCTION, Append);
    curl_easy_setopt(m_curl, CURLOPT_HEADERFUNCTION, Append);
    curl_easy_setopt(m_curl, CURLOPT_WRITEDATA, &got.body);
    curl_easy_setopt(m_curl, CURLOPT_HEADERDATA, &got.headers);
    got.outcome = curl_easy_perform(m_curl);
    curl_easy_getinfo(m_curl, CURLINFO_RESPONSE_CODE, &got.status);
    curl_easy_getinfo(m_curl, CURLINFO_TOTAL_TIME, &got.seconds);
    curl_easy_getinfo(m_curl, CURLINFO_NUM_CONNECTS, &got.newConnections);
    curl_slist_free_all(headers);
    return got;
}

}  // namespace outside
