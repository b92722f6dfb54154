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

/// The thread on which all sockets live. It sleeps while there is nothing to do.
class NetworkThread {
public:
    static net::io_context& Context() {
        // Never freed: other threads may still use it while the process ends.
        static NetworkThread& thread = *new NetworkThread;
        static const struct End {
            ~End() { thread.Stop(); }
        } end;
        return thread.m_context;
    }

private:
    NetworkThread() : m_thread([this] { Run(); }) {}

    void Run() {
        while (!m_context.stopped()) Guarded("Sockets", [this] { m_context.run(); });
    }
    void Stop() {
        m_context.stop();
        m_thread.join();
    }

    net::io_context m_context{1};
    net::executor_work_guard<net::io_context::executor_type> m_work{m_context.get_executor()};
    std::thread m_thread;
};

/// A connection's bytes, plain or through TLS, as one stream type: the WebSocket above it is compiled once.
class Wire {
public:
    using executor_type = tcp::socket::executor_type;

    explicit Wire(net::io_context& context) : m_stream(context, m_tls) {}

    tcp::socket& Socket() { return m_stream.next_layer(); }
    executor_type get_executor() { return m_stream.get_executor(); }

    net::awaitable<void> StartTls(const std::string& host) {
        m_secure = true;
        TrustAuthorities(m_tls.native_handle());
        beast::error_code isName;
        net::ip::make_address(host, isName);
        if (isName) SSL_set_tlsext_host_name(m_stream.native_handle(), host.c_str());
        m_stream.set_verify_mode(net::ssl::verify_peer);
        m_stream.set_verify_callback(net::ssl::host_name_verification(host));
        co_await m_stream.async_handshake(net::ssl::stream_base::client, use_awaitable);
    }

    template <class Buffers, class Handler>
    void async_read_some(const Buffers& buffers, Handler&& handler) {
        if (m_secure)
            m_stream.async_read_some(buffers, std::forward<Handler>(handler));
        else
            Socket().async_read_some(buffers, std::forward<Handler>(handler));
    }
    template <class Buffers, class Handler>
    void async_write_some(const Buffers& buffers, Handler&& handler) {
        if (m_secure)
            m_stream.async_write_some(buffers, std::forward<Handler>(handler));
        else
            Socket().async_write_some(buffers, std::forward<Handler>(handler));
    }

    /// The WebSocket above calls these two at its end.
    template <class Handler>
    friend void async_teardown(beast::role_type role, Wire& wire, Handler&& handler) {
        using websocket::async_teardown;
        if (wire.m_secure)
            async_teardown(role, wire.m_stream, std::forward<Handler>(handler));
        else
            async_teardown(role, wire.Socket(), std::forward<Handler>(handler));
    }
    friend void beast_close_socket(Wire& wire) { wire.Close(); }

    void Close() {
        beast::error_code ignored;
        Socket().close(ignored);
    }

private:
    net::ssl::context m_tls{net::ssl::context::tls_client};
    beast::ssl_stream<tcp::socket> m_stream;
    bool m_secure = false;
};

class Connection final : public SocketCore::Connection, public std::enable_shared_from_this<Connection> {
public:
    Connection(std::shared_ptr<SocketCore> core, Url url, HttpHeaders headers,
               std::chrono::milliseconds patience)
        : m_core(std::move(core)),
          m_url(std::move(url)),
          m_headers(std::move(headers)),
          m_patience(patience) {}

    void Start() { Spawn(Run()); }

    void Send(SocketCore::Outgoing outgoing) override {
        Post([this, outgoing = std::move(outgoing)]() mutable {
            m_queue.push_back(std::move(outgoing));
            if (m_queue.size() == 1) Spawn(SendQueued());
        });
    }
    void ReadOn() override {
        Post([this] { m_room.cancel(); });
    }
    void Drop() override {
        Post([this] { Shut(); });
    }

private:
    /// On the network thread, with this object alive.
    template <typename Work>
    void Post(Work work) {
        net::post(m_context, [self = shared_from_this(), work = std::move(work)]() mutable { work(); });
    }
    void Spawn(net::awaitable<void> work) {
        net::co_spawn(m_context, std::move(work), [self = shared_from_this()](std::exception_ptr error) {
            if (error) self->Fail(error);
        });
    }

    net::awaitable<void> Run();
    net::awaitable<void> Connect();
    net::awaitable<void> Upgrade();
    net::awaitable<void> Read();
    net::awaitable<void> SendQueued();

    void Fail(std::exception_ptr error);
    void Shut();

    const std::shared_ptr<SocketCore> m_core;
    const Url m_url;
    const HttpHeaders m_headers;
    const std::chrono::milliseconds m_patience;

    net::io_context& m_context = NetworkThread::Context();
    websocket::stream<Wire> m_stream{m_context};
    net::steady_timer m_deadline{m_context};
    /// Waited for while readers are behind.
    net::steady_timer m_room{m_context};
    std::deque<SocketCore::Outgoing> m_queue;
    bool m_shut = false;
};

net::awaitable<void> Connection::Run() {
    m_deadline.expires_after(m_patience);
    m_deadline.async_wait([self = shared_from_this()](beast::error_code cancelled) {
        if (cancelled) return;
        self->m_core->Ended(SocketState::Aborted, "The server took too long");
        self->Shut();
    });
    co_await Connect();
    if (m_url.scheme == "wss") co_await m_stream.next_layer().StartTls(m_url.host);
    co_await Upgrade();
    m_deadline.cancel();
    m_core->Opened();
    co_await Read();
}

net::awaitable<void> Connection::Connect() {
    tcp::resolver resolver(m_context);
    const auto found = co_await resolver.async_resolve(m_url.host, std::to_string(m_url.port), use_awaitable);
    if (m_shut) throw system_error(net::error::operation_aborted);
    std::vector<tcp::endpoint> places(found.begin(), found.end());
    std::stable_partition(places.begin(), places.end(),
                          [](const auto& place) { return place.address().is_v4(); });
    tcp::socket& socket = m_stream.next_layer().Socket();
    co_await net::async_connect(socket, places, use_awaitable);
    socket.set_option(tcp::no_delay(true));
    // On a network that has gone, nobody would hear for a quarter of an hour that what was sent is lost.
    constexpr unsigned Silence = 15'000;
    setsockopt(socket.native_handle(), IPPROTO_TCP, TCP_USER_TIMEOUT, &Silence, sizeof Silence);
}

net::awaitable<void> Connection::Upgrade() {
    m_stream.set_option(websocket::stream_base::timeout{m_patience, websocket::stream_base::none(), false});
    m_stream.set_option(websocket::stream_base::decorator([this](websocket::request_type& request) {
        for (const auto& [name, value] : m_headers) request.set(name, value);
    }));
    // One frame for each message: not every service joins them.
    m_stream.auto_fragment(false);
    co_await m_stream.async_handshake(m_url.Authority(), m_url.Target(), use_awaitable);
}

net::awaitable<void> Connection::Read() {
    std::vector<char> buffer(8192);
    while (true) {
        const size_t count = co_await m_stream.async_read_some(net::buffer(buffer), use_awaitable);
        const bool last = m_stream.is_message_done();
        if (count == 0 && !last) continue;
        const auto kind = m_stream.got_text() ? SocketPartKind::Text : SocketPartKind::Binary;
        if (m_core->Received({kind, std::string(buffer.data(), count), last})) continue;
        m_room.expires_at(net::steady_timer::time_point::max());
        co_await m_room.async_wait(net::as_tuple(use_awaitable));
    }
}

net::awaitable<void> Connection::SendQueued() {
    while (!m_queue.empty()) {
        const SocketCore::Outgoing& next = m_queue.front();
        if (next.kind == SocketPartKind::Close) {
            const websocket::close_reason reason(websocket::close_code(next.status), next.bytes);
            co_await m_stream.async_close(reason, use_awaitable);
            throw system_error(websocket::error::closed);
        }
        m_stream.text(next.kind == SocketPartKind::Text);
        co_await m_stream.async_write(net::buffer(next.bytes), use_awaitable);
        m_core->Sent();
        m_queue.pop_front();
    }
}

void Connection::Fail(std::exception_ptr error) {
    try {
        std::rethrow_exception(error);
    } catch (const system_error& error) {
        // Many servers cut the line after the closing messages, without TLS's own farewell.
        const bool closed =
            error.code() == websocket::error::closed || m_stream.reason().code != websocket::close_code::none;
        m_core->Ended(closed ? SocketState::Closed : SocketState::Aborted, error.code().message());
    } catch (const std::exception& error) {
        m_core->Ended(SocketState::Aborted, error.what());
    }
    Shut();
}

void Connection::Shut() {
    m_shut = true;
    m_deadline.cancel();
    m_room.cancel();
    m_stream.next_layer().Close();
}

}  // namespace

std::shared_ptr<SocketCore::Connection> ConnectSocket(std::shared_ptr<SocketCore> core, Url url,
                                                      HttpHeaders headers,
                                                      std::chrono::milliseconds patience) {
    const auto connection =
        std::make_shared<Connection>(std::move(core), std::move(url), std::move(headers), patience);
    connection->Start();
    return connection;
}

}  // namespace engine
