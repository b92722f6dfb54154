#include "engine/net/TransferThread.h"

#include <curl/curl.h>

#include <csignal>

#include "engine/base/Log.h"
#include "engine/net/CurlTransfer.h"
#include "engine/net/Transfer.h"

namespace engine {

namespace {

constexpr long ConnectionsPerHost = 100;

/// Error of all transfers that can't run because the process is exiting.
constexpr const char* ApplicationIsEnding = "The application is ending";

CURLM* CreateMultiHandle() {
    curl_global_init(CURL_GLOBAL_ALL);
    return curl_multi_init();
}

}  // namespace

TransferThread& TransferThread::Get() {
    // Never freed: other threads may still use it while the process ends.
    static TransferThread& thread = *new TransferThread;
    // Stops the thread when the process exits, before the libraries that libcurl uses clean up.
    static const struct End {
        ~End() { thread.Stop(); }
    } end;
    return thread;
}

TransferThread::TransferThread() : m_multi(CreateMultiHandle()) {
    curl_multi_setopt(m_multi, CURLMOPT_MAX_HOST_CONNECTIONS, ConnectionsPerHost);
    m_thread = std::thread([this] { Run(); });
}

void TransferThread::Add(std::shared_ptr<Transfer> transfer) {
    std::unique_lock lock(m_mutex);
    if (m_stopped) {
        lock.unlock();
        transfer->End(HttpOutcome::NoConnection, ApplicationIsEnding);
        return;
    }

    m_added.push_back(std::move(transfer));
    Wake();
}

void TransferThread::Wake() { curl_multi_wakeup(m_multi); }

void TransferThread::Stop() {
    {
        std::lock_guard lock(m_mutex);
        m_stopped = true;
    }
    Wake();
    m_thread.join();

    // End the remaining transfers, so that nobody waits for them forever. This needs no lock, because the
    // lists don't change any more.
    for (const auto& transfer : m_added) transfer->End(HttpOutcome::NoConnection, ApplicationIsEnding);
    for (const auto& curlTransfer : m_running)
        curlTransfer->SharedState().End(HttpOutcome::NoConnection, ApplicationIsEnding);
}

void TransferThread::Run() {
    // Block SIGPIPE. Otherwise, writing to a connection that the other end has closed would end the process.
    sigset_t blockedSignals;
    sigemptyset(&blockedSignals);
    sigaddset(&blockedSignals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &blockedSignals, nullptr);

    while (true) {
        {
            std::lock_guard lock(m_mutex);
            if (m_stopped) return;
        }
        CatchAndLog("Transfers", [this] {
            StartAdded();
            HandleAbortsAndResumes();
            ProcessTransfers();
        });

        // Sleep until a connection or a timeout of libcurl needs attention, or until Wake() is called.
        constexpr int MaxSleepMilliseconds = 600'000;
        curl_multi_poll(m_multi, /*extra_fds=*/nullptr, /*extra_nfds=*/0, MaxSleepMilliseconds,
                        /*numfds=*/nullptr);
    }
}

void TransferThread::StartAdded() {
    std::vector<std::shared_ptr<Transfer>> added;
    {
        std::lock_guard lock(m_mutex);
        added.swap(m_added);
    }
    for (auto& transfer : added) {
        m_running.push_back(std::make_unique<CurlTransfer>(std::move(transfer)));
        curl_multi_add_handle(m_multi, m_running.back()->Handle());
    }
}

/// Removes the transfers that their owners have aborted, and resumes paused ones that can continue.
void TransferThread::HandleAbortsAndResumes() {
    for (auto i = m_running.begin(); i != m_running.end();) {
        CurlTransfer& curlTransfer = **i;
        if (curlTransfer.SharedState().aborted) {
            curl_multi_remove_handle(m_multi, curlTransfer.Handle());
            i = m_running.erase(i);
            continue;
        }

        const bool canResume = curlTransfer.SharedState().canResume.exchange(false);
        if (canResume) curl_easy_pause(curlTransfer.Handle(), CURLPAUSE_CONT);
        ++i;
    }
}

/// Sends and receives what is possible without waiting, and handles the requests that have ended.
void TransferThread::ProcessTransfers() {
    int ignoredCount = 0;
    curl_multi_perform(m_multi, &ignoredCount);

    // Each message reports the end of one request.
    while (const CURLMsg* message = curl_multi_info_read(m_multi, &ignoredCount)) {
        if (message->msg != CURLMSG_DONE) continue;

        // Copy what is needed from the message: removing the handle frees it.
        CURL* const handle = message->easy_handle;
        const CURLcode result = message->data.result;
        CurlTransfer* curlTransfer = nullptr;
        curl_easy_getinfo(handle, CURLINFO_PRIVATE, &curlTransfer);
        curl_multi_remove_handle(m_multi, handle);

        const bool hasNextRequest = curlTransfer->ContinueAfter(result);
        if (hasNextRequest)
            curl_multi_add_handle(m_multi, handle);
        else
            m_running.remove_if([&](const auto& running) { return running.get() == curlTransfer; });
    }
}

}  // namespace engine
