#include "tests/outside/server/Fetch.h"

namespace outside {

static size_t Append(char* data, size_t size, size_t count, void* text) {
    static_cast<std::string*>(text)->append(data, size * count);
    return size * count;
}

Response Client::Fetch(const std::string& url, const FetchOptions& options) {
    Response response{};
    curl_slist* headers = nullptr;
    for (const std::string& header : options.headers) headers = curl_slist_append(headers, header.c_str());
    curl_easy_reset(m_curl);
    curl_easy_setopt(m_curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(m_curl, CURLOPT_PATH_AS_IS, 1L);
    curl_easy_setopt(m_curl, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(m_curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(m_curl, CURLOPT_TIMEOUT_MS, options.milliseconds);
    curl_easy_setopt(m_curl, CURLOPT_HTTPHEADER, headers);
    if (!options.range.empty()) curl_easy_setopt(m_curl, CURLOPT_RANGE, options.range.c_str());
    if (!options.authority.empty()) curl_easy_setopt(m_curl, CURLOPT_CAINFO, options.authority.c_str());
    if (!options.body.empty()) {
        curl_easy_setopt(m_curl, CURLOPT_POSTFIELDSIZE, long(options.body.size()));
        curl_easy_setopt(m_curl, CURLOPT_POSTFIELDS, options.body.c_str());
    }
    if (options.method == "HEAD")
        curl_easy_setopt(m_curl, CURLOPT_NOBODY, 1L);
    else if (!options.method.empty())
        curl_easy_setopt(m_curl, CURLOPT_CUSTOMREQUEST, options.method.c_str());
    curl_easy_setopt(m_curl, CURLOPT_WRITEFUNCTION, Append);
    curl_easy_setopt(m_curl, CURLOPT_HEADERFUNCTION, Append);
    curl_easy_setopt(m_curl, CURLOPT_WRITEDATA, &response.body);
    curl_easy_setopt(m_curl, CURLOPT_HEADERDATA, &response.headers);
    response.outcome = curl_easy_perform(m_curl);
    curl_easy_getinfo(m_curl, CURLINFO_RESPONSE_CODE, &response.status);
    curl_easy_getinfo(m_curl, CURLINFO_TOTAL_TIME, &response.seconds);
    curl_easy_getinfo(m_curl, CURLINFO_NUM_CONNECTS, &response.newConnections);
    curl_slist_free_all(headers);
    return response;
}

}  // namespace outside
