#include <netinet/tcp.h>

#include <algorithm>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/connect.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>
#include <thread>
#include <vector>

#include "engine/base/Log.h"
#include "engine/net/SocketCore.h"
#include "engine/net/Trust.h"

namespace engine {

namespace {

namespace net = boost::asio;
namespace beast = boost::beast;
namespace websocket = beast::websocket;
using boost::system::system_error;
using net::use_awaitable;
using net::ip::tcp;

/// The thread on which all WebSocket connections run. It sleeps while there is nothing to do.
class NetworkThread {
public:
    static net::io_context& Context() {
        // Never freed: other threads may still use it while the process ends.
        static NetworkThread& thread = *new NetworkThread;
        // Stops the thread when the process exits.
        static const struct End {
            ~End() { thread.Stop(); }
        } end;
        return thread.m_context;
    }

private:
    NetworkThread() : m_thread([this] { Run(); }) {}

    void Run() {
        // run() returns when Stop() is called. An exception ends it too: log that, and continue.
        while (!m_context.stopped()) CatchAndLog("Sockets", [this] { m_context.run(); });
    }
    void Stop() {
        m_context.stop();
        m_thread.join();
    }

    net::io_context m_context{/*concurrency_hint=*/1};
    /// Keeps run() from returning while there is no connection.
    net::executor_work_guard<net::io_context::executor_type> m_work{m_context.get_executor()};
    std::thread m_thread;
};

/// A TCP stream with or without TLS. One type for both, so that the WebSocket code is compiled only once.
class TcpStream {
public:
    using executor_type = tcp::socket::executor_type;

    explicit TcpStream(net::io_context& context) : m_tlsStream(context, m_tlsContext) {}

    /// Returns the TCP socket below the TLS stream.
    tcp::socket& Socket() { return m_tlsStream.next_layer(); }
    executor_type get_executor() { return m_tlsStream.get_executor(); }

    net::awaitable<void> StartTls(const std::string& host) {
        m_usesTls = true;
        TrustAuthorities(m_tlsContext.native_handle());

        // Tell the server the host's name, so that it sends the right certificate. An IP address isn't sent.
        beast::error_code parseError;
        net::ip::make_address(host, parseError);
        const bool isHostName = parseError.failed();
        if (isHostName) SSL_set_tlsext_host_name(m_tlsStream.native_handle(), host.c_str());

        m_tlsStream.set_verify_mode(net::ssl::verify_peer);
        m_tlsStream.set_verify_callback(net::ssl::host_name_verification(host));
        co_await m_tlsStream.async_handshake(net::ssl::stream_base::client, use_awaitable);
    }

    template <class Buffers, class Handler>
    void async_read_some(const Buffers& buffers, Handler&& handler) {
        if (m_usesTls)
            m_tlsStream.async_read_some(buffers, std::forward<Handler>(handler));
        else
            Socket().async_read_some(buffers, std::forward<Handler>(handler));
    }
    template <class Buffers, class Handler>
    void async_write_some(const Buffers& buffers, Handler&& handler) {
        if (m_usesTls)
            m_tlsStream.async_write_some(buffers, std::forward<Handler>(handler));
        else
            Socket().async_write_some(buffers, std::forward<Handler>(handler));
    }

    /// Beast calls async_teardown() and beast_close_socket() when the WebSocket ends.
    template <class Handler>
    friend void async_teardown(beast::role_type role, TcpStream& stream, Handler&& handler) {
        using websocket::async_teardown;
        if (stream.m_usesTls)
            async_teardown(role, stream.m_tlsStream, std::forward<Handler>(handler));
        else
            async_teardown(role, stream.Socket(), std::forward<Handler>(handler));
    }
    friend void beast_close_socket(TcpStream& stream) { stream.Close(); }

    void Close() {
        beast::error_code ignored;
        Socket().close(ignored);
    }

private:
    net::ssl::context m_tlsContext{net::ssl::context::tls_client};
    beast::ssl_stream<tcp::socket> m_tlsStream;
    bool m_usesTls = false;
};

/// A WebSocket connection. All work is done on the network thread; other threads call only Start() and the
/// functions of the interface.
class Connection final : public SocketCore::Connection, public std::enable_shared_from_this<Connection> {
public:
    Connection(std::shared_ptr<SocketCore> core, Url url, HttpHeaders headers,
               std::chrono::milliseconds timeout)
        : m_core(std::move(core)), m_url(std::move(url)), m_headers(std::move(headers)), m_timeout(timeout) {}

    void Start() { Spawn(Run()); }

    void Send(SocketCore::Outgoing outgoing) override {
        Post([this, outgoing = std::move(outgoing)]() mutable {
            m_queue.push_back(std::move(outgoing));
            // A message stays in the queue until it has been sent. So if there was one before, SendQueued()
            // is already running.
            const bool isOnlyMessage = m_queue.size() == 1;
            if (isOnlyMessage) Spawn(SendQueued());
        });
    }
    void ResumeReading() override {
        Post([this] { m_readPause.cancel(); });
    }
    void Drop() override {
        Post([this] { ShutDown(); });
    }

private:
    /// Runs `work` on the network thread, and keeps this object alive until then.
    template <typename Work>
    void Post(Work work) {
        net::post(m_context, [self = shared_from_this(), work = std::move(work)]() mutable { work(); });
    }
    /// Runs a coroutine on the network thread, and keeps this object alive until its end. If the coroutine
    /// throws, the connection ends.
    void Spawn(net::awaitable<void> work) {
        net::co_spawn(m_context, std::move(work), [self = shared_from_this()](std::exception_ptr error) {
            if (error) self->End(error);
        });
    }

    net::awaitable<void> Run();
    net::awaitable<void> Connect();
    net::awaitable<void> Upgrade();
    net::awaitable<void> ReadMessages();
    net::awaitable<void> SendQueued();

    void End(std::exception_ptr reason);
    void ShutDown();

    const std::shared_ptr<SocketCore> m_core;
    const Url m_url;
    const HttpHeaders m_headers;
    const std::chrono::milliseconds m_timeout;

    net::io_context& m_context = NetworkThread::Context();
    websocket::stream<TcpStream> m_stream{m_context};
    /// Expires if the connection isn't open in time.
    net::steady_timer m_deadline{m_context};
    /// ReadMessages() waits for this timer while too much received data is unread. ResumeReading() cancels
    /// the timer.
    net::steady_timer m_readPause{m_context};
    /// Messages to send. The first one may be on its way.
    std::deque<SocketCore::Outgoing> m_queue;
    bool m_isShutDown = false;
};

/// Opens the connection, and reads from it until it ends.
net::awaitable<void> Connection::Run() {
    // The timeout applies only until the connection is open.
    m_deadline.expires_after(m_timeout);
    m_deadline.async_wait([self = shared_from_this()](beast::error_code cancelled) {
        if (cancelled) return;
        self->m_core->OnEnded(SocketState::Aborted, "The server took too long");
        self->ShutDown();
    });

    co_await Connect();
    if (m_url.scheme == "wss") co_await m_stream.next_layer().StartTls(m_url.host);
    co_await Upgrade();
    m_deadline.cancel();
    m_core->OnOpened();

    // This ends only by an exception, which Spawn() passes to End().
    co_await ReadMessages();
}

net::awaitable<void> Connection::Connect() {
    tcp::resolver resolver(m_context);
    const auto found = co_await resolver.async_resolve(m_url.host, std::to_string(m_url.port), use_awaitable);
    // ShutDown() doesn't end the look-up of the host name. So notice here if it was called meanwhile.
    if (m_isShutDown) throw system_error(net::error::operation_aborted);

    // Try the IPv4 addresses first.
    std::vector<tcp::endpoint> endpoints(found.begin(), found.end());
    std::stable_partition(endpoints.begin(), endpoints.end(),
                          [](const tcp::endpoint& endpoint) { return endpoint.address().is_v4(); });
    tcp::socket& socket = m_stream.next_layer().Socket();
    co_await net::async_connect(socket, endpoints, use_awaitable);

    socket.set_option(tcp::no_delay(true));
    // Milliseconds without an acknowledgement from the server after which the connection fails. By default,
    // it would take a quarter of an hour to notice that the network is gone and that sent messages are lost.
    constexpr unsigned LossLimit = 15'000;
    setsockopt(socket.native_handle(), IPPROTO_TCP, TCP_USER_TIMEOUT, &LossLimit, sizeof LossLimit);
}

/// Turns the connection into a WebSocket, with an HTTP request.
net::awaitable<void> Connection::Upgrade() {
    // `handshake_timeout` limits the opening and the closing. In between, the server may be silent as long as
    // it likes.
    m_stream.set_option(websocket::stream_base::timeout{.handshake_timeout = m_timeout,
                                                        .idle_timeout = websocket::stream_base::none(),
                                                        .keep_alive_pings = false});
    m_stream.set_option(websocket::stream_base::decorator([this](websocket::request_type& request) {
        for (const auto& [name, value] : m_headers) request.set(name, value);
    }));
    // Send each message as a single frame, because some servers can't read messages of several frames.
    m_stream.auto_fragment(false);
    co_await m_stream.async_handshake(m_url.Authority(), m_url.Target(), use_awaitable);
}

net::awaitable<void> Connection::ReadMessages() {
    std::vector<char> buffer(8192);
    while (true) {
        const size_t count = co_await m_stream.async_read_some(net::buffer(buffer), use_awaitable);
        const bool last = m_stream.is_message_done();
        // An empty part only matters if it ends its message.
        const bool isNeeded = count > 0 || last;
        if (!isNeeded) continue;

        const auto kind = m_stream.got_text() ? SocketPartKind::Text : SocketPartKind::Binary;
        const bool canReadOn = m_core->OnReceived({kind, std::string(buffer.data(), count), last});
        if (canReadOn) continue;

        // Too much is unread, so wait for ResumeReading(). `as_tuple`: the wait ends by being cancelled,
        // which must not throw.
        m_readPause.expires_at(net::steady_timer::time_point::max());
        co_await m_readPause.async_wait(net::as_tuple(use_awaitable));
    }
}

net::awaitable<void> Connection::SendQueued() {
    while (!m_queue.empty()) {
        const SocketCore::Outgoing& next = m_queue.front();
        if (next.kind == SocketPartKind::Close) {
            const websocket::close_reason reason(websocket::close_code(next.status), next.bytes);
            co_await m_stream.async_close(reason, use_awaitable);
            // Both sides have sent a close message. Let End() report that: Spawn() passes the exception on.
            throw system_error(websocket::error::closed);
        }

        m_stream.text(next.kind == SocketPartKind::Text);
        co_await m_stream.async_write(net::buffer(next.bytes), use_awaitable);
        m_core->OnSent();
        m_queue.pop_front();
    }
}

/// Reports the end of the connection. `reason`: the exception that has ended it, even after a regular close.
void Connection::End(std::exception_ptr reason) {
    try {
        std::rethrow_exception(reason);
    } catch (const system_error& error) {
        // Many servers drop the connection right after their close message, without closing TLS. That still
        // counts as closed.
        const bool hasServerClosed = m_stream.reason().code != websocket::close_code::none;
        const bool isClosed = error.code() == websocket::error::closed || hasServerClosed;
        m_core->OnEnded(isClosed ? SocketState::Closed : SocketState::Aborted, error.code().message());
    } catch (const std::exception& error) {
        m_core->OnEnded(SocketState::Aborted, error.what());
    }
    ShutDown();
}

/// Closes the TCP connection and ends all waiting, so that the running coroutines end, too.
void Connection::ShutDown() {
    m_isShutDown = true;
    m_deadline.cancel();
    m_readPause.cancel();
    m_stream.next_layer().Close();
}

}  // namespace

std::shared_ptr<SocketCore::Connection> ConnectSocket(std::shared_ptr<SocketCore> core, Url url,
                                                      HttpHeaders headers,
                                                      std::chrono::milliseconds timeout) {
    const auto connection =
        std::make_shared<Connection>(std::move(core), std::move(url), std::move(headers), timeout);
    connection->Start();
    return connection;
}

}  // namespace engine
