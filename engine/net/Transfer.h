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

/// State that the owner of a transfer (an HttpRequest or an HttpStream) shares with the transfer thread.
///
/// The transfer thread writes and the owner reads, both with `mutex` locked. Once `ended` is set, the thread
/// writes no more.
class Transfer {
public:
    /// Value of `maxUnread` for owners that take the whole body at once, after the transfer has ended.
    static constexpr size_t NoLimit = 0;

    /// Receiving pauses while `maxUnread` bytes or more wait for the owner.
    explicit Transfer(size_t maxUnread = NoLimit, AddressCheck check = {})
        : maxUnread(maxUnread), m_check(std::move(check)) {}

    /// Hands the transfer to the transfer thread. Throws an InvalidArgumentError if `call.method` is invalid.
    static void Start(const std::shared_ptr<Transfer>& transfer, HttpCall call);

    /// Ends the transfer with HttpOutcome::NoConnection. Can be called from any thread.
    void Abort();
    /// Removes and returns the bytes that have been received. Call this with `mutex` locked.
    std::string TakeBody();

    const size_t maxUnread;
    /// Set by Start() and never changed after that.
    HttpCall call;

    std::mutex mutex;
    /// Notified when `answered`, `ended` or `answer` changes.
    std::condition_variable changed;
    /// Set to true whenever `changed` is notified. An owner that polls sets it to false again, and doesn't
    /// need to lock `mutex` while it's false.
    std::atomic<bool> hasUpdate{false};
    /// Whether `answer` has its status and headers.
    bool answered = false;
    bool ended = false;
    HttpAnswer answer;

    // --- For the transfer thread

    void SetResponseHead(int64_t status, HttpHeaders headers);
    /// Appends `bytes` to the body. Returns false if too many bytes already wait for the owner: pass the same
    /// bytes again later.
    bool AppendBody(std::string_view bytes);
    void End(HttpOutcome outcome, std::string error);
    /// Returns whether the address check allows `address`. If not, ends the transfer.
    bool CheckAddress(const std::string& address);

    std::atomic<bool> aborted{false};
    /// Set to true when the owner of a paused transfer has taken the waiting bytes. The transfer thread then
    /// resumes the transfer.
    std::atomic<bool> canResume{false};

private:
    void NotifyOwner();

    const AddressCheck m_check;
    /// Whether receiving has paused because the owner hasn't taken the waiting bytes yet.
    bool m_isPaused = false;
};

}  // namespace engine
