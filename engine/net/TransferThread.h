#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace engine {

class CurlTransfer;
class Transfer;

/// The one thread on which all HTTP transfers run, with the connections that they share. It sleeps while
/// there is nothing to do.
class TransferThread {
public:
    /// Returns the thread; the first call starts it. A static destructor stops it when the process exits.
    /// Transfers that are still added after that fail.
    static TransferThread& Get();

    void Add(std::shared_ptr<Transfer> transfer);
    /// Wakes the thread, so that it notices new and aborted transfers, and paused ones that can continue.
    void Wake();

private:
    TransferThread();

    void Run();
    void StartAdded();
    void HandleAbortsAndResumes();
    void ProcessTransfers();
    void Stop();

    /// libcurl's multi handle, which runs all transfers.
    void* const m_multi;
    /// Protects `m_added` and `m_stopped`.
    std::mutex m_mutex;
    /// Transfers that the thread hasn't started yet.
    std::vector<std::shared_ptr<Transfer>> m_added;
    bool m_stopped = false;
    std::list<std::unique_ptr<CurlTransfer>> m_running;
    std::thread m_thread;
};

}  // namespace engine
