#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "engine/net/Http.h"

struct curl_slist;

namespace engine {

class Transfer;

/// A transfer as libcurl carries it out, on the transfer thread: the request that is sent, the redirects that
/// it meets, and what comes back.
class Exchange {
public:
    explicit Exchange(std::shared_ptr<Transfer> transfer);
    ~Exchange();

    /// libcurl's handle, which knows its exchange as its private pointer.
    void* Handle() const { return m_easy; }
    Transfer& Owner() const { return *m_transfer; }
    /// One leg has ended with this CURLcode. True: the handle is ready for another one. False: the transfer
    /// has ended.
    bool GoOn(int result);

private:
    static size_t OnHeader(char* data, size_t, size_t size, void* self);
    static size_t OnBody(char* data, size_t, size_t size, void* self);

    void Prepare();
    void PrepareRequest();
    void ReadHead();
    /// False when the redirect leads nowhere.
    bool Follow();

    const std::shared_ptr<Transfer> m_transfer;
    void* const m_easy;
    curl_slist* m_lines = nullptr;
    std::chrono::steady_clock::time_point m_deadline;

    /// Those of the leg in hand.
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
