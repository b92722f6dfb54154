#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace engine {

class Exchange;
class Transfer;

/// The one thread on which all HTTP transfers run, with the connections that they share. It sleeps while
/// there is nothing to do.
class TransferThread {
public:
    /// Starts it at first use. It lives to the end of the process; transfers given to it later than that
    /// fail.
    static TransferThread& Get();

    void Add(std::shared_ptr<Transfer> transfer);
    /// Look at the transfers' flags.
    void Wake();

private:
    TransferThread();

    void Run();
    void Adopt();
    void HeedOwners();
    void Advance();
    void Stop();

    void* const m_multi;
    std::mutex m_mutex;
    std::vector<std::shared_ptr<Transfer>> m_added;
    bool m_stopped = false;
    std::list<std::unique_ptr<Exchange>> m_running;
    std::thread m_thread;
};

}  // namespace engine
