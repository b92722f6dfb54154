#pragma once

#include <boost/describe/enum.hpp>
#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>

#include "engine/net/Http.h"
#include "engine/scene/Task.h"

namespace engine {

class SocketCore;

/// Closed means ended by closing messages on both sides, Aborted any other end, a failed opening included.
enum class SocketState { None, Connecting, Open, Closing, Closed, Aborted };
BOOST_DESCRIBE_ENUM(SocketState, None, Connecting, Open, Closing, Closed, Aborted)

enum class SocketPartKind { Text, Binary, Close };
BOOST_DESCRIBE_ENUM(SocketPartKind, Text, Binary, Close)

/// Something that a WebSocket was asked to do. A task awaits it on the main thread; any other thread calls
/// Wait().
class SocketStep : public WaitStep {
public:
    bool KeepWaiting() override;
    /// Throws a NetworkError when it failed, and when `cancel` came first; a cancelled step may be waited for
    /// again.
    void Wait(std::stop_token cancel = {});

    /// Once it's over: why it failed, or the empty text. Never holds the address.
    const std::string& Error() const { return m_error; }

    /// Answers whether it's over, and fills in the error. Runs under the core's lock.
    using Check = std::function<bool(SocketCore& core, std::string& error)>;
    /// Made by WebSocket.
    SocketStep(std::shared_ptr<SocketCore> core, Check isOver)
        : m_core(std::move(core)), m_isOver(std::move(isOver)) {}
    SocketStep(const SocketStep&) = delete;

private:
    const std::shared_ptr<SocketCore> m_core;
    const Check m_isOver;
    uint64_t m_seen = ~uint64_t(0);
    bool m_over = false;
    std::string m_error;
};

/// A piece of a message, once the step is over.
class SocketPart final : public SocketStep {
public:
    SocketPartKind kind = SocketPartKind::Close;
    std::string bytes;
    /// It ends its message.
    bool last = true;

    /// Made by WebSocket.
    SocketPart(std::shared_ptr<SocketCore> core, size_t most);
};

/// One WebSocket connection from its opening to its end. All functions may be called from any thread.
///
///     WebSocket socket;
///     const auto opened = socket.Open("wss://host/path", {{"X-Key", key}});
///     co_await opened;                                    // in a task, or
///     opened->Wait();                                     // on a thread of its own
///     socket.SendText("hello");
///     while (socket.State() == SocketState::Open) {
///         const auto part = socket.Receive(1024);
///         if (part->KeepWaiting()) co_await part;         // costs a frame only when nothing is there
///         message += part->bytes;
///         ...
///     }
///
/// The state follows what its readers have been told: a socket whose other end has closed stays open until
/// Receive() has handed out all that came before. Its own end aborts the connection.
class WebSocket {
public:
    /// How long the other end may take for the opening, and to answer a close.
    explicit WebSocket(std::chrono::milliseconds patience = std::chrono::seconds(30));
    ~WebSocket();
    WebSocket(const WebSocket&) = delete;
    WebSocket& operator=(const WebSocket&) = delete;

    /// Once for each socket. The headers go with the opening request.
    std::shared_ptr<SocketStep> Open(std::string_view url, HttpHeaders headers = {});
    SocketState State() const;

    /// One whole message. Messages leave in the order given, one at a time; the step is over when this one
    /// has left. Fails at once unless the socket is open.
    std::shared_ptr<SocketStep> SendText(std::string text);
    std::shared_ptr<SocketStep> SendBinary(std::string bytes);

    /// The next piece of a message, of at most so many bytes; at the end one of the kind Close. One at a
    /// time.
    std::shared_ptr<SocketPart> Receive(size_t most);

    /// After everything that waits to be sent. The step is over when the other end has closed too. A
    /// description has at most 123 bytes.
    std::shared_ptr<SocketStep> Close(uint16_t status = 1000, std::string description = "");
    /// Ends the connection without a word. Everything that waits fails.
    void Abort();

private:
    const std::shared_ptr<SocketCore> m_core;
    const std::chrono::milliseconds m_patience;
};

}  // namespace engine
