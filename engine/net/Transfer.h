#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "engine/net/Http.h"
#include "engine/net/Url.h"

namespace engine {

/// One exchange between its owner and the transfer thread: the common core of HttpRequest and HttpStream.
///
/// The thread writes, the owner reads, both under the mutex. Once `ended` is set, the thread writes no more.
class Transfer {
public:
    /// The thread stops receiving while the owner leaves more than `window` bytes waiting; 0: never.
    explicit Transfer(size_t window = 0, AddressCheck check = {})
        : window(window), m_check(std::move(check)) {}

    /// Hands it to the transfer thread. Throws an InvalidArgumentError for a method that is none.
    static void Start(const std::shared_ptr<Transfer>& transfer, HttpCall call);

    /// Ends it as not connected. From any thread.
    void Abort();
    /// Takes the bytes that wait; the caller holds the mutex.
    std::string TakeBody();

    const size_t window;
    /// Fixed once it's started.
    HttpCall call;

    std::mutex mutex;
    /// Something below has changed.
    std::condition_variable changed;
    /// The same for an owner that polls: it clears the flag and needs no lock while nothing has happened.
    std::atomic<bool> news{false};
    /// Status and headers are in the answer.
    bool answered = false;
    bool ended = false;
    HttpAnswer answer;

    // --- For the thread

    void SetHead(int64_t status, HttpHeaders headers);
    /// False when the window is full: the same bytes must come again later.
    bool Receive(std::string_view bytes);
    void End(HttpOutcome outcome, std::string error);
    /// Whether this address may be fetched for it. If not, that has ended it.
    bool Allows(const std::string& address);

    std::atomic<bool> aborted{false};
    /// Receive() answered false, and the owner has taken what waited since.
    std::atomic<bool> hungry{false};

private:
    void Tell();

    const AddressCheck m_check;
    bool m_full = false;
};

}  // namespace engine
