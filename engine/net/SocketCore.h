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

/// What the users of a WebSocket and its connection share.
///
/// Users read and change it under the mutex; the connection, on the network thread, reports through the
/// functions below "For the connection". It is kept alive by both.
class SocketCore {
public:
    /// A piece of a message as it came.
    struct Part {
        SocketPartKind kind;
        std::string bytes;
        bool last;
    };
    /// A whole message, or the closing one.
    struct Outgoing {
        SocketPartKind kind;
        std::string bytes;
        uint16_t status = 0;
    };
    /// The connection's side: all of these only hand the work over to its thread.
    class Connection {
    public:
        virtual ~Connection() = default;
        virtual void Send(Outgoing outgoing) = 0;
        /// There is room for more parts.
        virtual void ReadOn() = 0;
        virtual void Drop() = 0;
    };

    std::mutex mutex;
    std::condition_variable_any changed;
    /// Grows with each change, so that polling needs no lock while nothing has happened.
    std::atomic<uint64_t> changes{0};
    std::atomic<SocketState> state{SocketState::None};

    std::weak_ptr<Connection> connection;
    /// Messages given to the connection, and those that have left.
    uint64_t queued = 0, sent = 0;
    std::deque<Part> received;
    /// The connection is over; `end` becomes the state once readers know.
    bool ended = false;
    SocketState end = SocketState::None;
    std::string error;

    // --- For users, under the mutex

    void Tell();
    /// Ends it for both sides at once.
    void Break(std::string reason);
    /// At most `most` bytes of the next piece; there must be one.
    Part Take(size_t most);
    /// Makes the end known, if nothing that came before it is left.
    void AdmitEnd();

    // --- For the connection

    void Opened();
    void Sent();
    /// False when readers are far behind: ReadOn() tells when to go on.
    bool Received(Part part);
    void Ended(SocketState how, std::string reason);

private:
    size_t m_waiting = 0;
    bool m_full = false;
};

/// Starts to connect, on the network thread that all sockets share.
std::shared_ptr<SocketCore::Connection> ConnectSocket(std::shared_ptr<SocketCore> core, Url url,
                                                      HttpHeaders headers,
                                                      std::chrono::milliseconds patience);

}  // namespace engine
