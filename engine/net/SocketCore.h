#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "engine/net/Http.h"
#include "engine/net/Url.h"
#include "engine/net/WebSocket.h"

namespace engine {

/// State that a WebSocket and its steps share with the connection on the network thread. A step is an
/// operation for which callers can wait, such as sending a message; see SocketStep.
///
/// The WebSocket and its steps read and change this state with `mutex` locked. The connection reports through
/// the functions in the section "For the connection". Both sides keep this object alive.
class SocketCore {
public:
    /// A received part of a message.
    struct Part {
        SocketPartKind kind;
        std::string bytes;
        /// Whether this is the last part of its message.
        bool last;
    };
    /// A whole message to send, or the close message, which also has a status.
    struct Outgoing {
        SocketPartKind kind;
        std::string bytes;
        uint16_t status = 0;
    };
    /// Interface to the connection. All functions return at once; the network thread does the work.
    class Connection {
    public:
        virtual ~Connection() = default;
        virtual void Send(Outgoing outgoing) = 0;
        /// Resumes reading, which was paused because too many received bytes were unread.
        virtual void ResumeReading() = 0;
        /// Closes the connection at once, without a close message.
        virtual void Drop() = 0;
    };

    std::mutex mutex;
    std::condition_variable_any changed;
    /// Incremented by NotifyWaitingCallers(). SocketStep::KeepWaiting() locks `mutex` only if this number has
    /// changed since the last call.
    std::atomic<uint64_t> changes{0};
    std::atomic<SocketState> state{SocketState::None};

    std::weak_ptr<Connection> connection;
    /// `queued`: number of messages passed to the connection. `sent`: how many of them have been sent.
    uint64_t queued = 0, sent = 0;
    std::deque<Part> received;
    /// Whether the connection is over. The `state` of an open socket changes to `finalState` only after
    /// everything received has been read.
    bool ended = false;
    /// How the connection ended: Closed or Aborted. None while it hasn't ended.
    SocketState finalState = SocketState::None;
    std::string error;

    // --- For the WebSocket and its steps, with `mutex` locked

    /// Makes the steps for which callers wait check again whether they are over.
    void NotifyWaitingCallers();
    /// Ends the connection at once with the state Aborted. Discards everything that hasn't been read, so that
    /// pending calls of WebSocket::Receive() fail.
    void Abort(std::string reason);
    /// Removes and returns at most `maxBytes` of the next received part. `received` must not be empty.
    Part TakePart(size_t maxBytes);
    /// Sets `state` to `finalState` if the connection is over and everything received has been read. Not
    /// before, because callers read only while the socket is open.
    void SetFinalStateIfAllRead();

    // --- For the connection

    void OnOpened();
    void OnSent();
    /// Adds a received part. Returns false if too much is unread: the connection must then stop reading until
    /// ResumeReading() is called.
    bool OnReceived(Part part);
    /// `how`: Closed or Aborted.
    void OnEnded(SocketState how, std::string reason);

private:
    /// Number of bytes in `received`.
    size_t m_unreadBytes = 0;
    /// Whether the connection has stopped reading because too much is unread.
    bool m_isReadingPaused = false;
};

/// Starts to connect to `url`, on the network thread that all sockets share.
std::shared_ptr<SocketCore::Connection> ConnectSocket(std::shared_ptr<SocketCore> core, Url url,
                                                      HttpHeaders headers, std::chrono::milliseconds timeout);

}  // namespace engine
