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

/// `Closed`: both sides have sent a close message. `Aborted`: the connection ended in any other way, or
/// couldn't be opened.
enum class SocketState { None, Connecting, Open, Closing, Closed, Aborted };
BOOST_DESCRIBE_ENUM(SocketState, None, Connecting, Open, Closing, Closed, Aborted)

enum class SocketPartKind { Text, Binary, Close };
BOOST_DESCRIBE_ENUM(SocketPartKind, Text, Binary, Close)

/// One operation of a WebSocket, such as opening it or sending a message. Tasks on the main thread `co_await`
/// the step; any other thread calls Wait().
class SocketStep : public WaitStep {
public:
    bool KeepWaiting() override;
    /// Blocks until the operation is over. Throws a NetworkError if the operation fails, or if `cancel` is
    /// requested first; after a cancellation, Wait() can be called again.
    void Wait(std::stop_token cancel = {});

    /// Returns why the operation failed, or an empty string. Valid once the operation is over. The text never
    /// contains the address.
    const std::string& Error() const { return m_error; }

    /// Callback that returns whether the operation is over, and sets `error` if it has failed. It runs with
    /// SocketCore::mutex locked.
    using Check = std::function<bool(SocketCore& core, std::string& error)>;
    /// Only WebSocket creates steps.
    SocketStep(std::shared_ptr<SocketCore> core, Check checkOperation)
        : m_core(std::move(core)), m_checkOperation(std::move(checkOperation)) {}
    SocketStep(const SocketStep&) = delete;

private:
    const std::shared_ptr<SocketCore> m_core;
    const Check m_checkOperation;
    /// The value of SocketCore::changes when KeepWaiting() last checked the operation. The initial value
    /// never occurs there, so the first call always checks.
    uint64_t m_checkedChanges = ~uint64_t(0);
    bool m_isOver = false;
    std::string m_error;
};

/// The step that receives a part of a message. The members are valid once the step is over.
class SocketPart final : public SocketStep {
public:
    SocketPartKind kind = SocketPartKind::Close;
    std::string bytes;
    /// Whether this is the last part of its message.
    bool last = true;

    /// Only WebSocket creates parts, in Receive().
    SocketPart(std::shared_ptr<SocketCore> core, size_t maxBytes);

private:
    bool TryReceive(SocketCore& core, size_t maxBytes, std::string& error);
};

/// One WebSocket connection from its opening to its end. All functions may be called from any thread.
///
///     WebSocket socket;
///     const auto opened = socket.Open("wss://host/path", {{"X-Key", key}});
///     co_await opened;                                    // in a task, or
///     opened->Wait();                                     // on any other thread
///     socket.SendText("hello");
///     while (socket.State() == SocketState::Open) {
///         const auto part = socket.Receive(1024);
///         if (part->KeepWaiting()) co_await part;         // waits a frame only if nothing has arrived
///         message += part->bytes;
///         ...
///     }
///
/// After the other end has closed the connection, State() stays Open until Receive() has returned everything
/// that arrived before, and then a part of the kind Close. The destructor aborts the connection.
class WebSocket {
public:
    /// Sets the timeout for opening the connection, and for the other end's answer to Close().
    explicit WebSocket(std::chrono::milliseconds timeout = std::chrono::seconds(30));
    ~WebSocket();
    WebSocket(const WebSocket&) = delete;
    WebSocket& operator=(const WebSocket&) = delete;

    /// Starts to connect. Call this only once. `headers` are sent with the opening request.
    std::shared_ptr<SocketStep> Open(std::string_view url, HttpHeaders headers = {});
    SocketState State() const;

    /// SendText() and SendBinary() send one whole message. Messages are sent one after another, in the order
    /// of the calls. The returned step is over when its message has been sent, and fails at once if the
    /// socket isn't open.
    std::shared_ptr<SocketStep> SendText(std::string text);
    std::shared_ptr<SocketStep> SendBinary(std::string bytes);

    /// Receives the next part of a message, with at most `maxBytes`. When the connection has ended, the part
    /// is of the kind Close. Wait for each part before asking for the next one.
    std::shared_ptr<SocketPart> Receive(size_t maxBytes);

    /// Closes the connection after all queued messages have been sent. The returned step is over when the
    /// other end has also closed the connection. `description` can have at most 123 bytes.
    std::shared_ptr<SocketStep> Close(uint16_t status = 1000, std::string description = "");
    /// Drops the connection at once, without a close message. All pending steps fail.
    void Abort();

private:
    const std::shared_ptr<SocketCore> m_core;
    const std::chrono::milliseconds m_timeout;
};

}  // namespace engine
