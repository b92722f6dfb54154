#pragma once

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include <netinet/tcp.h>

#include <memory>

namespace outside {

namespace net = boost::asio;
namespace beast = boost::beast;
using net::ip::tcp;

/// A connection's bytes, plain or through TLS, as one stream type: everything above is compiled once and
/// needn't know.
class Wire {
public:
    using executor_type = tcp::socket::executor_type;

    explicit Wire(tcp::socket socket) : m_plain(std::make_unique<tcp::socket>(std::move(socket))) {}
    Wire(tcp::socket socket, net::ssl::context& tls)
        : m_secure(std::make_unique<Secure>(std::move(socket), tls)) {}

    bool IsSecure() const { return m_secure != nullptr; }
    tcp::socket& Socket() { return m_secure ? m_secure->next_layer() : *m_plain; }
    executor_type get_executor() { return Socket().get_executor(); }

    /// The other end still gets all that was sent before.
    void Close() {
        beast::error_code ignored;
        if (!m_plain && !m_secure) return;  // moved on to a WebSocket
        Socket().shutdown(tcp::socket::shutdown_send, ignored);
        Socket().close(ignored);
    }

    /// Only for a secure one.
    net::awaitable<void> Handshake() {
        return m_secure->async_handshake(net::ssl::stream_base::server, net::use_awaitable);
    }

    /// The other end has closed, also when bytes that it sent before are still unread.
    bool PeerHasGone() {
        tcp_info info{};
        socklen_t size = sizeof info;
        int failed = getsockopt(Socket().native_handle(), IPPROTO_TCP, TCP_INFO, &info, &size);
        return failed || info.tcpi_state != TCP_ESTABLISHED;
    }

    template <class Buffers, class Handler>
    void async_read_some(const Buffers& buffers, Handler&& handler) {
        if (m_secure) return (void)m_secure->async_read_some(buffers, std::forward<Handler>(handler));
        m_plain->async_read_some(buffers, std::forward<Handler>(handler));
    }

    template <class Buffers, class Handler>
    void async_write_some(const Buffers& buffers, Handler&& handler) {
        if (m_secure) return (void)m_secure->async_write_some(buffers, std::forward<Handler>(handler));
        m_plain->async_write_some(buffers, std::forward<Handler>(handler));
    }

    /// Beast calls these two to end a WebSocket.
    template <class Handler>
    friend void async_teardown(beast::role_type role, Wire& wire, Handler&& handler) {
        using beast::websocket::async_teardown;
        if (wire.m_secure) return async_teardown(role, *wire.m_secure, std::forward<Handler>(handler));
        async_teardown(role, *wire.m_plain, std::forward<Handler>(handler));
    }
    friend void beast_close_socket(Wire& wire) { wire.Close(); }

private:
    using Secure = beast::ssl_stream<tcp::socket>;
    std::unique_ptr<tcp::socket> m_plain;
    std::unique_ptr<Secure> m_secure;
};

}  // namespace outside
